#pragma once

#include <array>

#include "desktop/wallet/records/sealed_records.hpp"
#include "desktop/wallet/scan/round_timing.hpp"
#include "desktop/wallet/scan/transaction_index.hpp"

namespace korvane::wallet {

// What a wallet knows up to some block.
struct ScanPoint {
  wallet_engine::LightState state;
  TransactionIndex index;

  VerifiedHead head() const { return {state.height(), state.chain().tip.id}; }
};

// As bytes: "KORVANE-TRANSACTIONS-1" and a zero, the length of the index (u32, little-endian), the
// index as JSON, and the cache of the light client.
Result<SecretBytes> encode_point(const ScanPoint& point);
// `fresh` knows no block yet.
Result<ScanPoint> decode_point(ByteView bytes, wallet_engine::LightState fresh,
                               std::span<const TrackedPayment> tracked,
                               const wallet_engine::LightState::Progress& progress = {});

// The points that scans have saved: the newest one, and two that lie at least 24 blocks apart. When
// blocks are replaced, one of these goes on where the branches part.
class SavedScans {
 public:
  // Looks at what there is.
  explicit SavedScans(const SealedRecords& records);

  struct Saved {
    const RecordKind* kind;
    VerifiedHead head;
  };
  // The highest first.
  std::vector<Saved> saved() const;
  Result<ScanPoint> open(const Saved& saved, wallet_engine::LightState fresh,
                         std::span<const TrackedPayment> tracked, RoundTiming& timing,
                         const wallet_engine::LightState::Progress& progress = {}) const;

  // False if the disk is full: then the next scan only takes longer.
  Result<bool> save_newest(const ScanPoint& point);

  // A point to go back to, if the last such one lies deep enough below. It is written once its
  // chain is known to be the right one: no service may push out what others have shown.
  Result<> keep(const ScanPoint& point);
  // The scan has ended at the right chain's newest block. `bytes` are those of the point.
  Result<bool> accept(const ScanPoint& point, ByteView bytes);

 private:
  static constexpr std::size_t KINDS = 3;  // the newest comes first
  struct Kept {
    VerifiedHead head;
    SecretBytes bytes;
  };

  bool is_due(const ScanPoint& point) const;
  Result<bool> save(std::size_t kind, const VerifiedHead& head, ByteView bytes);

  const SealedRecords& records_;
  std::array<std::optional<VerifiedHead>, KINDS> heads_;
  std::vector<Kept> kept_;
};

// What a failed writing means for a scan: false if only the disk is full.
Result<bool> optional_write(const Result<>& written);

}  // namespace korvane::wallet
