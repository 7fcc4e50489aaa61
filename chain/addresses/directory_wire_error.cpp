#include "chain/addresses/directory_wire_error.hpp"

namespace korvane::addresses {

std::string_view DirectoryWireError::code() const {
  switch (kind) {
    case Kind::invalid_encoding:
      return "DIRECTORY_INVALID_ENCODING";
    case Kind::wrong_chain:
      return "DIRECTORY_WRONG_CHAIN";
    case Kind::untrusted_anchor:
      return "DIRECTORY_UNTRUSTED_ANCHOR";
    case Kind::registration_expired:
      return "DIRECTORY_REGISTRATION_EXPIRED";
    case Kind::fingerprint_mismatch:
      return "DIRECTORY_FINGERPRINT_MISMATCH";
    case Kind::invalid_server_signature:
      return "DIRECTORY_INVALID_SERVER_SIGNATURE";
    case Kind::invalid_work_proof:
      return "DIRECTORY_INVALID_WORK_PROOF";
    case Kind::sequence_mismatch:
      return "DIRECTORY_SEQUENCE_MISMATCH";
    case Kind::duplicate_fingerprint:
      return "DIRECTORY_DUPLICATE_FINGERPRINT";
    case Kind::equivocation:
      return "DIRECTORY_EQUIVOCATION";
  }
  return "";
}

}  // namespace korvane::addresses
