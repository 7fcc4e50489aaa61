#include "desktop/wallet_engine/light_client/public_receipt_chain.hpp"

#include "chain/ledger/headers/light_client.hpp"
#include "chain/ledger/receipts/receipt_block.hpp"

namespace korvane::wallet_engine {

Result<PublicReceiptChain> PublicReceiptChain::create(ByteView genesis, const Id& pinned_id) {
  const ledger::Genesis known = KORVANE_TRY(ledger::wallet_genesis(genesis, pinned_id));
  return PublicReceiptChain(known);
}

Result<> PublicReceiptChain::append(ByteView header, ByteView receipt, std::uint64_t local_time,
                                    const std::optional<Id>& attested_work) {
  const auto next = KORVANE_TRY(history_.check_next(tip_, header, local_time, attested_work));
  KORVANE_TRY(ledger::ReceiptBlock::decode(history_.context(), header, receipt));
  history_.make_room();
  work_hashes_.reserve(history_.headers().capacity());
  KORVANE_TRY(ledger::advance_header(tip_, next.header));
  history_.add(next.header);
  work_hashes_.push_back(next.work_hash);
  return {};
}

}  // namespace korvane::wallet_engine
