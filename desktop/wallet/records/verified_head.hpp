#pragma once

#include "desktop/wallet/records/sealed_records.hpp"
#include "foundation/values/json/json_record.hpp"

namespace korvane::wallet {

// A block that the wallet has verified.
struct VerifiedHead {
  std::uint64_t height = 0;
  Id tip;

  bool operator==(const VerifiedHead&) const = default;
  static void fields(auto& self, auto&& visit) {
    visit("height", self.height, Field::required);
    visit("tip", self.tip, Field::required);
  }
};

Result<std::optional<VerifiedHead>> load_verified_head(const SealedRecords& records);
Result<> save_verified_head(const SealedRecords& records, const VerifiedHead& head);

}  // namespace korvane::wallet
