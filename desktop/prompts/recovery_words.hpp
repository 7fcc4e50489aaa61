#pragma once

#include <array>
#include <string_view>

#include "desktop/prompts/prompt.hpp"

// The 24 words that a wallet or an owner can be restored from.
namespace korvane::prompts {

struct Backup {
  std::string title;
  std::array<std::uint8_t, 3> positions;  // from 1 to 24
  SecretBytes words;                      // with white space between them
};
// Shows the words, so that the user writes them down, and then asks for three of them. The answer
// holds these three in the order of the positions, with spaces between them.
Typed confirm_backup(const Screen& screen, Backup backup, const StillCurrent& still_current = {});

// Whether the answer has the right words. `words` have single spaces between them.
bool backup_matches(std::string_view words, const std::array<std::uint8_t, 3>& positions,
                    std::string_view answer);

// The 24 words of a wallet, with single spaces between them. Whether they mean something, the
// caller has to see.
Typed ask_wallet_words(const Screen& screen, const StillCurrent& still_current);

}  // namespace korvane::prompts
