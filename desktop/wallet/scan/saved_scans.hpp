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
//
// A new field becomes a member of the index that may be missing, as "spends" may, and the number
// stays. With another number older programs read the whole chain again; newer ones go on from files
// with a lower number.
Result<SecretBytes> encode_point(const ScanPoint& point);
// `fresh` knows no block yet.
Result<ScanPoint> decode_point(ByteView bytes, wallet_engine::LightState fresh,
                               std::span<const TrackedPayment> tracked,
                               const wallet_engine::LightState::Progress& progress = {},
                               WorkerPool* pool = nullptr);

// The points that scans have saved: the newest one, and two that lie at least 24 blocks apart. When
// blocks are replaced, one of these goes on where the branches part.
//
// Each file holds all that a wallet knows, up to hundreds of megabytes. So none is read before
// somebody asks for it, and the newest one is written again only after some blocks.
class SavedScans {
 public:
  SavedScans(const SealedRecords& records, RoundTiming& timing)
      : records_(records), timing_(timing) {}

  static constexpr std::size_t COUNT = 3;
  // The newest one stands at 0, and behind it the others, the higher one first. Nothing: there is
  // none, or it cannot be read.
  std::optional<VerifiedHead> head_at(std::size_t place);
  Result<ScanPoint> open_at(std::size_t place, wallet_engine::LightState fresh,
                            std::span<const TrackedPayment> tracked, WorkerPool& pool,
                            const wallet_engine::LightState::Progress& progress);

  // Whether the newest one will do for the next operation: it is a few blocks old, and nothing of
  // the wallet's own has changed since.
  bool will_do(const ScanPoint& point);

  // False if the disk is full: then the next scan only takes longer.
  Result<bool> save_newest(const ScanPoint& point);

  // A point to go back to, if the last such one lies deep enough below. It is written once its
  // chain is known to be the right one: no service may push out what others have shown.
  Result<> keep(const ScanPoint& point);
  // The scan has ended at the right chain's newest block. `bytes` are those of the point.
  Result<bool> accept(const ScanPoint& point, ByteView bytes);

 private:
  struct Kept {
    VerifiedHead head;
    SecretBytes bytes;
  };
  // What tells whether a block has changed something of the wallet's own.
  struct Own {
    std::size_t coins = 0;
    std::size_t spent = 0;
    std::map<Id, std::optional<TransactionIndex::Block>> payments;

    static Own of(const ScanPoint& point);
    bool operator==(const Own&) const = default;
  };
  struct File {
    bool was_read = false;
    std::optional<VerifiedHead> head;
  };

  const std::optional<VerifiedHead>& head_of(std::size_t kind);
  std::size_t kind_at(std::size_t place);
  bool is_near(const ScanPoint& point);  // to the newest one, as far as blocks go
  bool is_due(const ScanPoint& point);
  Result<bool> save(std::size_t kind, const VerifiedHead& head, ByteView bytes);

  const SealedRecords& records_;
  RoundTiming& timing_;
  std::array<File, COUNT> files_;                               // by kind; the newest comes first
  std::optional<std::pair<std::size_t, SecretBytes>> content_;  // of the file that was read last
  std::optional<Own> own_;  // in the newest one, if it was opened or written here
  std::vector<Kept> kept_;
};

// What a failed writing means for a scan: false if only the disk is full.
Result<bool> optional_write(const Result<>& written);

}  // namespace korvane::wallet
