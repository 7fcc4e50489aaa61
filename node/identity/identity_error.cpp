#include "node/identity/identity_error.hpp"

namespace korvane::identity {

std::string_view text(IdentityError error) {
  switch (error) {
    case IdentityError::Storage:
      return "identity storage unavailable";
    case IdentityError::Malformed:
      return "malformed identity record";
    case IdentityError::Binding:
      return "identity belongs to another network";
    case IdentityError::Signature:
      return "identity signature does not verify";
    case IdentityError::WrongPeer:
      return "identity belongs to another peer";
    case IdentityError::Entropy:
      return "random bytes unavailable";
  }
  return "unknown identity error";
}

}  // namespace korvane::identity
