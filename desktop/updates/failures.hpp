#pragma once

namespace korvane::updates {

// What the web interface is told when something fails: a word, for which it has its own text.
inline constexpr const char* FAILED = "failed";
inline constexpr const char* BUSY = "busy";
inline constexpr const char* VAULT_BUSY = "vault_busy";
inline constexpr const char* MANIFEST_INVALID = "manifest_invalid";
inline constexpr const char* PACKAGE_INVALID = "package_invalid";
inline constexpr const char* OFFER_CHANGED = "offer_changed";
inline constexpr const char* ROLLED_BACK = "rolled_back";

}  // namespace korvane::updates
