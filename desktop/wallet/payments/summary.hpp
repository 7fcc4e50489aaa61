#pragma once

#include "desktop/wallet/channel/channel.hpp"
#include "desktop/wallet/scan/chain_view.hpp"

namespace korvane::wallet {

// Brings a wallet up to date and says what it has. The whole history goes into its pages, and the
// summary is kept for the next opening.
Result<Summary> summarize(const ReleaseChain& chain, const std::filesystem::path& custody_file,
                          const SessionMaterial& material, platform::Keychain& keychain,
                          const std::function<void(const Progress&)>& report);

// What a view of the chain says, without anything that is written down.
Result<Summary> summary_of(const ChainView& view, std::vector<HistoryRow>& whole_history);

}  // namespace korvane::wallet
