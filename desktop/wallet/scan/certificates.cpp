#include "desktop/wallet/scan/certificates.hpp"

#include <algorithm>

#include "chain/ledger/checkpoints/certificate.hpp"

namespace korvane::wallet {

void Certificates::add(ByteView certificate) {
  const auto decoded = ledger::Certificate::decode(certificate, network_);
  if (!decoded) return;
  const auto& statement = decoded->statement;
  certificates_.push_back({statement.anchor_height, statement.roster_sequence,
                           Bytes(certificate.begin(), certificate.end())});
  std::ranges::stable_sort(certificates_, std::greater(), &Shown::anchor_height);
}

std::uint64_t Certificates::highest() const {
  return certificates_.empty() ? 0 : certificates_.front().anchor_height;
}

Certificates::Verdict Certificates::judge(const wallet_engine::LightState& view) const {
  Verdict verdict;
  const auto& governance = view.governance();
  for (const auto& [height, roster, certificate] : certificates_) {
    if (!governance || roster > governance->roster().sequence) {
      verdict.standing = Standing::unknown;
      continue;
    }
    // With these signers in office, this looks at their signatures too.
    const auto announced = view.preflight_checkpoint(certificate);
    if (!announced || !*announced) continue;  // not theirs, or of those who were there before
    const auto& [anchor_height, anchor, head_height, head] = **announced;
    const auto& history = view.history();
    const bool holds = history.contains(anchor_height, anchor) &&
                       (head_height > view.height() || history.contains(head_height, head));
    if (!holds) return {Standing::refuted, {}};
    verdict.checkpoint = {history.context().genesis_id, anchor, anchor_height};
    break;
  }
  return verdict;
}

}  // namespace korvane::wallet
