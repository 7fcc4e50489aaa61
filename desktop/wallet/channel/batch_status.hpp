#pragma once

#include <array>

#include "foundation/values/json/json_record.hpp"

namespace korvane::wallet {

// Why the transaction that was sent for a part is not simply sent again.
enum class BatchRetryBlock : std::uint8_t {
  finalized_non_inclusion,  // no block can include it any more, so the part needs a new one
  anchor_expired,
  anchor_unavailable,
  input_unavailable,
};
inline JsonWords json_words(BatchRetryBlock) {
  static constexpr std::array<std::string_view, 4> WORDS{
      "finalized_non_inclusion", "anchor_expired", "anchor_unavailable", "input_unavailable"};
  return {WORDS, true};
}

// One transaction of a payment in several parts.
struct PaymentBatchPartStatus {
  std::optional<std::string> statement_id;  // empty until something was sent
  std::optional<std::uint64_t> height;      // empty until a block includes it
  bool checkpoint_covered = false;
  std::optional<BatchRetryBlock> retry_block;

  bool operator==(const PaymentBatchPartStatus&) const = default;
  static void fields(auto& self, auto&& visit) {
    visit("statement_id", self.statement_id, Field::may_miss);
    visit("height", self.height, Field::may_miss);
    visit("checkpoint_covered", self.checkpoint_covered, Field::required);
    visit("retry_block", self.retry_block, Field::left_out);
  }
};

struct PaymentBatchDisplay {
  std::optional<std::string> recipient;       // full address
  std::optional<std::uint64_t> attempted_at;  // the first time that a part was sent
  std::optional<std::uint64_t> last_included_height;
  std::optional<std::uint64_t> included_at;

  bool operator==(const PaymentBatchDisplay&) const = default;
  static void fields(auto& self, auto&& visit) {
    visit("recipient", self.recipient, Field::may_miss);
    visit("attempted_at", self.attempted_at, Field::may_miss);
    visit("last_included_height", self.last_included_height, Field::may_miss);
    visit("included_at", self.included_at, Field::left_out);
  }
};

// A payment in several parts. Sums are over all parts.
struct PaymentBatchStatus {
  static constexpr std::size_t MOST_PARTS = 25;

  std::string id;  // 64 hex digits
  std::string amount_atoms;
  std::string fee_atoms;
  std::string included_atoms;
  std::string finalized_atoms;
  std::uint64_t part_count = 0;
  std::uint64_t included_count = 0;
  std::optional<PaymentBatchDisplay> display;
  std::vector<PaymentBatchPartStatus> parts;  // the first `MOST_PARTS`

  bool operator==(const PaymentBatchStatus&) const = default;
  static void fields(auto& self, auto&& visit) {
    visit("id", self.id, Field::required);
    visit("amount_atoms", self.amount_atoms, Field::required);
    visit("fee_atoms", self.fee_atoms, Field::required);
    visit("included_atoms", self.included_atoms, Field::required);
    visit("finalized_atoms", self.finalized_atoms, Field::required);
    visit("part_count", self.part_count, Field::required);
    visit("included_count", self.included_count, Field::required);
    visit("display", self.display, Field::left_out);
    visit("parts", self.parts, Field::required);
  }
};

// A payment in several parts that was confirmed and now waits for its turn.
struct QueuedBatch {
  std::string id;
  std::string amount_atoms;
  std::string fee_atoms;
  std::uint64_t part_count = 0;

  bool operator==(const QueuedBatch&) const = default;
  static void fields(auto& self, auto&& visit) {
    visit("id", self.id, Field::required);
    visit("amount_atoms", self.amount_atoms, Field::required);
    visit("fee_atoms", self.fee_atoms, Field::required);
    visit("part_count", self.part_count, Field::required);
  }
};

}  // namespace korvane::wallet
