#include "node/runtime/service/resident.hpp"

namespace korvane::runtime {

std::string_view text(Phase phase) {
  switch (phase) {
    case Phase::networking:
      return "networking";
    case Phase::stopped:
      return "stopped";
    case Phase::error:
      break;
  }
  return "error";
}

}  // namespace korvane::runtime
