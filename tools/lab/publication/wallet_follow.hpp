#pragma once

#include "desktop/wallet_engine/keys/wallet_material.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// "history follow" with --words: as the wallet that these words are.
Result<> follow_as_wallet(const Call& call, const Id& genesis_id);

// The wallet with the 24 words in a file. If there is none, the words of a new one are written.
wallet_engine::WalletMaterial wallet_of_words(const std::string& file, const Id& network);

}  // namespace korvane::lab
