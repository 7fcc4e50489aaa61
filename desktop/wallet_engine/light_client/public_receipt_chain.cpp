#include "desktop/wallet_engine/light_client/public_receipt_chain.hpp"

#include "chain/ledger/headers/light_client.hpp"
#include "chain/ledger/receipts/receipt_block.hpp"

namespace korvane::wallet_engine {

Result<PublicReceiptChain> PublicReceiptChain::create(ByteView genesis, const Id& pinned_id) {
  const ledger::Genesis known = KORVANE_TRY(ledger::wallet_genesis(genesis, pinned_id));
  return PublicReceiptChain(HeaderHistory(known));
}

Result<PublicReceiptChain> PublicReceiptChain::resume(ByteView genesis, const Id& pinned_id,
                                                      std::span<const ledger::Header> headers,
                                                      std::span<const Id> work_hashes) {
  KORVANE_REQUIRE(headers.size() == work_hashes.size(), "each header has a work");
  auto chain = KORVANE_TRY(create(genesis, pinned_id));
  for (std::size_t i = 0; i < headers.size(); ++i) {
    KORVANE_TRY(ledger::verify_header_shape(chain.history_.rules(), chain.tip_, headers[i]));
    KORVANE_TRY(chain.add_verified(headers[i], work_hashes[i]));
  }
  return chain;
}

Result<PublicReceiptChain> PublicReceiptChain::up_to(std::uint64_t height) const {
  KORVANE_REQUIRE(height <= work_hashes_.size(), "the chain ends below that height");
  PublicReceiptChain chain(history_.before_first());
  for (std::size_t i = 0; i < height; ++i) {
    KORVANE_TRY(chain.add_verified(history_.headers()[i], work_hashes_[i]));
  }
  return chain;
}

Result<> PublicReceiptChain::add_verified(const ledger::Header& header, const Id& work_hash) {
  history_.make_room();
  work_hashes_.reserve(history_.headers().capacity());
  KORVANE_TRY(ledger::advance_header(tip_, header));
  history_.add(header);
  work_hashes_.push_back(work_hash);
  return {};
}

Result<> PublicReceiptChain::append(ByteView header, ByteView receipt, std::uint64_t local_time,
                                    const std::optional<Id>& attested_work) {
  const auto next = KORVANE_TRY(history_.check_next(tip_, header, local_time, attested_work));
  KORVANE_TRY(ledger::ReceiptBlock::decode(history_.context(), header, receipt));
  return add_verified(next.header, next.work_hash);
}

Result<> PublicReceiptChain::append_header(ByteView header, std::uint64_t local_time,
                                           const std::optional<Id>& attested_work) {
  const auto next = KORVANE_TRY(history_.check_next(tip_, header, local_time, attested_work));
  return add_verified(next.header, next.work_hash);
}

}  // namespace korvane::wallet_engine
