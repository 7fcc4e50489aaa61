#include "node/identity/identity_error.hpp"

namespace korvane::identity {

std::string_view text(IdentityError error) {
  switch (error) {
    case IdentityError::storage:
      return "identity storage unavailable";
    case IdentityError::malformed:
      return "malformed identity record";
    case IdentityError::binding:
      return "identity belongs to another network";
    case IdentityError::signature:
      return "identity signature does not verify";
    case IdentityError::wrong_peer:
      return "identity belongs to another peer";
    case IdentityError::entropy:
      return "random bytes unavailable";
  }
  return "unknown identity error";
}

}  // namespace korvane::identity
