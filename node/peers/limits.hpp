#pragma once

#include <chrono>

namespace korvane::peers {

// The longest time that one body may take from a peer to this node or back, however it travels.
inline constexpr std::chrono::seconds LONGEST_BODY_TIME{180};

// So long a peer may be silent before his next request, or before he ends a turn.
inline constexpr std::chrono::seconds LONGEST_SILENCE{300};

// After which a source that has refused a body may be asked for it again.
inline constexpr std::chrono::seconds REFUSED_PAUSE{60};

}  // namespace korvane::peers
