#pragma once

#include <chrono>

namespace korvane::peers {

// The longest time that one body may take from a peer to this node or back, however it travels.
inline constexpr std::chrono::seconds LONGEST_BODY_TIME{180};

}  // namespace korvane::peers
