#include "desktop/wallet/scan/finality.hpp"

namespace korvane::wallet {
namespace {

using wallet_engine::VerifiedCheckpoint;
using EncodedCheckpoint = FixedBytes<VerifiedCheckpoint::BYTES>;

const Finality PAUSED{{}, true};

std::uint64_t height_of(const EncodedCheckpoint& record) {
  return load_le<std::uint64_t>(record.data() + 32);
}

}  // namespace

Result<Finality> settle_finality(const SealedRecords& records,
                                 const wallet_engine::LightState& state,
                                 const std::optional<VerifiedCheckpoint>& shown,
                                 const std::optional<EncodedCheckpoint>& attested,
                                 const std::optional<VerifiedHead>& seen) {
  auto stored = records.load(CHECKPOINT_RECORD);
  if (!stored) {
    // The unreadable checkpoint may be higher than that of the services. So payments pause unless
    // one of these replaces it: its copy in the keychain, which is made right after it is saved, or
    // a checkpoint of the services that is at least as high as the wallet's last head, above which
    // no block was final. A wallet without a last head must trust the services like a new wallet,
    // or it would wait for ever.
    const bool surpassed = shown && (!seen || shown->height >= seen->height);
    if (!attested && !surpassed) return PAUSED;
    stored = std::nullopt;
  }
  std::optional<EncodedCheckpoint> known;
  if (*stored) {
    // The record of a checkpoint that the wallet's chain has contradicted is one byte longer.
    if ((*stored)->size() != EncodedCheckpoint::size()) return PAUSED;
    known = fixed_bytes(ByteView(**stored).first<EncodedCheckpoint::size()>());
  }
  if (known && attested && *known != *attested) {
    if (height_of(*known) == height_of(*attested)) return PAUSED;
    const bool attested_is_higher = height_of(*attested) > height_of(*known);
    if (!state.restore_local_checkpoint(attested_is_higher ? *known : *attested)) return PAUSED;
    if (attested_is_higher) known = attested;
  } else if (!known) {
    known = attested;
  }

  std::optional<VerifiedCheckpoint> restored;
  if (known) {
    const auto checkpoint = state.restore_local_checkpoint(*known);
    if (!checkpoint) {
      if (shown && shown->height >= height_of(*known)) {
        KORVANE_TRY(records.save(CHECKPOINT_RECORD, {*known, Bytes{1}}));
      }
      return PAUSED;
    }
    restored = *checkpoint;
  }
  if (!shown || (restored && restored->height >= shown->height)) return Finality{restored, false};
  KORVANE_TRY(records.save(CHECKPOINT_RECORD, {shown->local_record()}));
  return Finality{shown, false};
}

}  // namespace korvane::wallet
