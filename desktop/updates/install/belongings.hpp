#pragma once

#include "desktop/platform/application_bundle.hpp"

// An update replaces the program's folder as a whole. But users keep their own files in it: vaults,
// notes, or everything in a folder into which they have unpacked the program.
namespace korvane::updates {

// Moves the user's files in the program's folder `from` to the same places in `to`. What cannot be
// moved stays where it is.
void take_along(const platform::ApplicationBundle& bundle, const std::filesystem::path& from,
                const std::filesystem::path& to);

// Removes the folder of a version that is no longer in use, after moving the user's files to the
// version in use. What cannot be moved there stays in a folder beside it, where the user sees it.
// After an interruption, this can be called again.
Result<> remove_version(const platform::ApplicationBundle& bundle,
                        const std::filesystem::path& folder, const std::filesystem::path& in_use);

}  // namespace korvane::updates
