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

Certificates::Highest Certificates::highest(const wallet_engine::LightState& view) const {
  Highest found;
  const auto& governance = view.governance();
  for (const auto& [height, roster, certificate] : certificates_) {
    if (!governance || roster > governance->roster().sequence) {
      found.has_later = true;
      continue;
    }
    // If the signers are in office, this verifies their signatures, too.
    const auto announced = view.preflight_checkpoint(certificate);
    if (!announced || !*announced) continue;  // invalid, or by earlier signers
    found.block = *announced;
    break;
  }
  return found;
}

Certificates::Verdict Certificates::judge(const wallet_engine::LightState& view) const {
  const auto [block, has_later] = highest(view);
  const Standing standing = has_later ? Standing::unknown : Standing::fits;
  if (!block) return {standing, {}};
  const auto& [anchor_height, anchor, head_height, head] = *block;
  const auto& history = view.history();
  const bool holds = history.contains(anchor_height, anchor) &&
                     (head_height > view.height() || history.contains(head_height, head));
  if (!holds) return {Standing::refuted, {}};
  return {standing,
          wallet_engine::VerifiedCheckpoint{history.context().genesis_id, anchor, anchor_height}};
}

}  // namespace korvane::wallet
