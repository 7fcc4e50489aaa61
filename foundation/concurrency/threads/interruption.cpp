#include "foundation/concurrency/threads/interruption.hpp"

namespace korvane {

thread_local constinit const Cancellation* Interruption::innermost = nullptr;

}  // namespace korvane
