#pragma once

#include <string_view>

// Words with which the node's program says why a command has failed. The application recognises
// them in the last line of its output, so both programs use these constants.
namespace korvane::ledger::node_refusals {

inline constexpr std::string_view CHAIN_LOST = "to begin anew, ";
inline constexpr std::string_view KEYS_UNAVAILABLE = "existing versioned identity unavailable";
inline constexpr std::string_view NO_FURTHER_TRY = "preserve data and do not retry";

}  // namespace korvane::ledger::node_refusals
