#include "desktop/wallet_engine/testing/payment_network.hpp"

#include <algorithm>

#include "chain/ledger/testing/block_maker.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::wallet_engine {
namespace {

using proofs::digest_from;

constexpr std::uint64_t NOW = 1'000'000'000;
constexpr std::size_t SLOTS = 16;
constexpr std::uint8_t NOBODY = 255;

std::array<ledger::Nullifier, 2> nullifiers_of(const ledger::PublicRecord& record) {
  const auto shown = proofs::PublicTransaction::decode(record.public_).value();
  return {shown.nullifiers[0].to_bytes(), shown.nullifiers[1].to_bytes()};
}

}  // namespace

PaymentNetwork::PaymentNetwork(WorkerPool& pool, ledger::FixtureNetwork network)
    : network_(std::move(network)),
      prover_(network_.genesis.proof_genesis()),
      verifier_(network_.genesis.proof_genesis(), pool),
      observer_(Person::light_state(network_.genesis, NOBODY)) {}

bool PaymentNetwork::is_spent(const ledger::PublicRecord& record) const {
  return std::ranges::any_of(nullifiers_of(record), [&](const ledger::Nullifier& nullifier) {
    return spent_.contains(nullifier);
  });
}

Result<> PaymentNetwork::submit(ByteView packet) {
  const Id& network = genesis().rules().network_id;
  KORVANE_TRY(check_payment_packet(observer_, network, packet, verifier_));
  auto transaction = KORVANE_TRY(ledger::Transaction::decode_envelope(
      packet.first(packet.size() - ledger::Sidecar::BYTES), network));
  if (is_spent(transaction.record)) return fail("already spent");
  if (!std::ranges::count(waiting_, transaction)) waiting_.push_back(std::move(transaction));
  return {};
}

void PaymentNetwork::add_block(const proofs::PaymentAddress& miner, std::uint64_t coins) {
  const Id& network = genesis().rules().network_id;
  const ledger::HeaderTip& tip = observer_.chain().tip;
  std::vector<ledger::Transaction> transactions;
  Block block;
  for (const ledger::Transaction& payment : waiting_) {
    const PaymentAnchor anchor{network, payment.record.anchor_tip, payment.record.anchor_height};
    if (transactions.size() == SLOTS || is_spent(payment.record) ||
        !anchor.check_usable(observer_)) {
      continue;
    }
    for (const ledger::Nullifier& nullifier : nullifiers_of(payment.record)) {
      spent_.insert(nullifier);
      block.nullifiers.push_back(nullifier);
    }
    block.payments.push_back(payment.record.statement_id(network));
    transactions.push_back(payment);
  }
  std::erase_if(waiting_, [&](const auto& payment) { return is_spent(payment.record); });

  const auto next = [&] { return digest_from(++random_); };
  while (transactions.size() < SLOTS) {
    const proofs::PublicTransaction padding{.nullifiers = {next(), next()},
                                            .commitments = {next(), next(), next()},
                                            .payment = {},
                                            .change = {}};
    transactions.push_back({{.fee_commitment = next().to_bytes(),
                             .anchor_tip = tip.id,
                             .anchor_height = tip.height,
                             .public_ = padding.encode()},
                            Bytes(1)});
  }
  std::ranges::sort(transactions, {}, [&](const ledger::Transaction& transaction) {
    return transaction.record.statement_id(network);
  });

  const Bytes settlement(1);
  ledger::BodyParts parts{.network_id = network,
                          .height = tip.height + 1,
                          .reward_mode = proofs::RewardMode::holder,
                          .settlement_proof = settlement};
  for (int i = 0; i < 5; ++i) {
    const proofs::Note note{proofs::DUV_ASSET_ID, miner.owner(), coins, 0, next(), next()};
    parts.rewards.push_back(
        {proofs::Hasher::note_commitment(note).to_bytes(),
         coins == 0 ? proofs::PaymentCiphertext{}
                    : proofs::encrypt_payment_with_opening(miner, note, {network})->ciphertext});
  }
  for (const ledger::Transaction& transaction : transactions) {
    parts.transactions.push_back(transaction.borrow());
  }
  const ledger::Body body = must(ledger::Body::encode(std::move(parts), genesis().body_policy()));
  const ledger::Config& rules = genesis().rules();
  const ledger::WorkTarget target = ledger::asert_target_with_half_life(
      rules.genesis_target, rules.genesis_timestamp, rules.block_spacing, tip.height,
      tip.timestamps.newest(), rules.short_half_life);
  ledger::Header header{.chain_id = network,
                        .height = tip.height + 1,
                        .parent_id = tip.id,
                        .timestamp = tip.timestamps.newest() + seconds_between_blocks,
                        .target = target,
                        .execution_commitment = {},
                        .body_commitment = body.commitment(),
                        .nonce = 0};
  if (!rules.randomx) header = must(ledger::BlockMaker::mine(rules, header));
  block.served = ServedBlock(observer_.history().context(), header, body.bytes());
  const auto attested = rules.randomx ? std::optional(Id{}) : std::nullopt;
  must(observer_.append_receipt(block.served.header, block.served.receipt, NOW, attested));
  blocks_.push_back(std::move(block));
}

void PaymentNetwork::add_blocks(std::size_t count) {
  const proofs::PaymentAddress nobody = observer_.wallet().keys().address();
  for (std::size_t i = 0; i < count; ++i) add_block(nobody, 0);
}

PaymentNetwork::Branch PaymentNetwork::orphan(std::size_t blocks) {
  Branch gone{.parent = height() - blocks, .blocks = {}, .waiting = std::exchange(waiting_, {})};
  const auto first = blocks_.begin() + static_cast<std::ptrdiff_t>(gone.parent);
  gone.blocks.assign(first, blocks_.end());
  blocks_.erase(first, blocks_.end());
  for (const Block& block : gone.blocks) {
    for (const ledger::Nullifier& nullifier : block.nullifiers) spent_.erase(nullifier);
  }
  observer_ = Person::light_state(genesis(), NOBODY);
  for (const Block& block : blocks_) {
    must(observer_.append_receipt(block.served.header, block.served.receipt, NOW));
  }
  return gone;
}

PaymentNetwork::Branch PaymentNetwork::bring_back(const Branch& branch) {
  Branch gone = orphan(height() - branch.parent);
  for (const Block& block : branch.blocks) {
    spent_.insert(block.nullifiers.begin(), block.nullifiers.end());
    must(observer_.append_receipt(block.served.header, block.served.receipt, NOW));
    blocks_.push_back(block);
  }
  waiting_ = branch.waiting;
  return gone;
}

}  // namespace korvane::wallet_engine
