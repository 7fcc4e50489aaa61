#include <algorithm>
#include <atomic>

#include "chain/proofs/proving/native_prover.hpp"
#include "chain/proofs/testing/network_cases.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"
#include "foundation/system/machine/machine.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using namespace proofs;

// A verifier that counts the proofs that it checks: all of them, and the most at the same time.
class WatchedVerifier final : public BlockVerifier {
 public:
  WatchedVerifier(const BlockVerifier& inner, WorkerPool& pool)
      : BlockVerifier(pool), inner_(inner) {}

  bool authenticates(const ProofGenesis& genesis) const override {
    return inner_.authenticates(genesis);
  }
  VerificationResult do_verify_transaction(const TransactionProof& proof) const override {
    return watched([&] { return inner_.do_verify_transaction(proof); });
  }
  VerificationResult do_verify_settlement(const SettlementProof& proof) const override {
    return watched([&] { return inner_.do_verify_settlement(proof); });
  }
  VerificationResult do_verify_issuance(const IssuanceDeclaration& declaration,
                                        ByteView proof) const override {
    return watched([&] { return inner_.do_verify_issuance(declaration, proof); });
  }

  mutable std::atomic<unsigned> verified = 0;
  mutable std::atomic<unsigned> most_at_once = 0;

 private:
  template <class Verify>
  VerificationResult watched(Verify&& verify) const {
    const unsigned now = ++at_once_;
    for (unsigned most = most_at_once; now > most;) {
      if (most_at_once.compare_exchange_weak(most, now)) break;
    }
    ++verified;
    VerificationResult result = verify();
    --at_once_;
    return result;
  }

  const BlockVerifier& inner_;
  mutable std::atomic<unsigned> at_once_ = 0;
};

Result<> as_result(const VerificationResult& verification) {
  if (verification) return {};
  return fail(text(verification.error()));
}

// The prover and the verifier of a sample network.
struct Laboratory {
  WorkerPool pool{"proving", system::available_processors()};
  NativeVerifier verifier = timed("a verifier for a new network is ready", [&] {
    return need(NativeVerifier::for_genesis(SAMPLE_GENESIS, pool));
  });
  NativeProver prover = need(NativeProver::for_genesis(SAMPLE_GENESIS, pool));
};

// Proves twice, since what the first proof of a kind prepares is kept for all others.
template <class Prove>
Bytes prove_twice(const Call& call, Prove prove) {
  timed("first proof, with what it prepares for all others", [&] { return need(prove()); });
  Bytes proof = timed("second proof", [&] { return need(prove()); });
  say("{} bytes", proof.size());
  if (call.has("--flip")) {
    const std::uint64_t bit = call.number("--flip", 0) % (8 * proof.size());
    proof[bit / 8] ^= static_cast<std::uint8_t>(1u << bit % 8);
  }
  return proof;
}

Result<> prove_transaction(const Call& call) {
  const Laboratory laboratory;
  const SamplePayment payment;
  const Bytes proof = prove_twice(call, [&] {
    return laboratory.prover.prove_transaction(payment.witness(), payment.transaction,
                                               payment.context);
  });
  return timed("verified", [&] {
    return as_result(laboratory.verifier.do_verify_transaction(payment.with(proof)));
  });
}

Result<> prove_settlement(const Call& call) {
  const Laboratory laboratory;
  const SettlementWitness witness = sample_settlement();
  say("a settlement of {} fee positions", witness.capacity());
  const Bytes proof =
      prove_twice(call, [&] { return laboratory.prover.prove_settlement(witness); });
  const network_proofs::SettlementCommitments commitments(witness);
  return timed("verified", [&] {
    return as_result(laboratory.verifier.do_verify_settlement(commitments.of(witness, proof)));
  });
}

Result<> prove_issuance(const Call& call) {
  Laboratory laboratory;
  const SampleIssuance issuance;
  const auto bound = need(network_proofs::Verifier::create(SAMPLE_GENESIS, laboratory.pool));
  const Bytes proof = prove_twice(call, [&] { return issuance.prove(bound, laboratory.pool); });
  return timed("verified", [&] {
    return as_result(laboratory.verifier.do_verify_issuance(issuance.declaration, proof));
  });
}

// The transactions of a block with their proofs.
struct Block {
  std::vector<SamplePayment> payments;
  std::vector<Bytes> frames;

  std::vector<TransactionProof> proofs() const {
    std::vector<TransactionProof> result;
    for (std::size_t i = 0; i < payments.size(); ++i) {
      result.push_back(payments[i].with(frames[i]));
    }
    return result;
  }
};

// The first wrong proof is well formed, the second one is cut short: their refusals differ.
Result<> spoil_two(Block block, const BlockVerifier& verifier, WorkerPool& pool) {
  const std::size_t first = block.frames.size() / 3, second = block.frames.size() - 1;
  Bytes& proof = block.frames[first];
  proof[proof.size() - 20] ^= 1;  // a byte of the value to which all others are folded
  block.frames[second].pop_back();
  const WatchedVerifier watched(verifier, pool);
  const VerificationResult result = watched.verify_transactions(block.proofs());
  if (result) return fail("a block with two wrong proofs is accepted");
  if (result.error() != VerificationFailure(Rejected{Relation::transaction})) {
    return fail("not the first wrong proof is reported: " + text(result.error()));
  }
  say_refused(fmt::format("with transactions {} and {} spoiled, after {} verifications: {}", first,
                          second, watched.verified.load(), text(result.error())));
  return {};
}

Result<> prove_block(const Call& call) {
  const std::uint64_t slots = call.number("--slots", 64);
  if (slots < 2 || slots > SETTLEMENT_CAPACITY) give_up("a block here has 2 to 576 transactions");
  Laboratory laboratory;
  Block block;
  timed(fmt::format("proved {} transactions", slots), [&] {
    for (std::uint32_t i = 0; i < slots; ++i) {
      const SamplePayment& payment = block.payments.emplace_back(i);
      block.frames.push_back(need(laboratory.prover.prove_transaction(
          payment.witness(), payment.transaction, payment.context)));
    }
  });
  const SettlementWitness witness = sample_settlement(block.payments);
  const network_proofs::SettlementCommitments commitments(witness);
  const Bytes settlement = timed("proved their settlement",
                                 [&] { return need(laboratory.prover.prove_settlement(witness)); });

  const WatchedVerifier watched(laboratory.verifier, laboratory.pool);
  const VerificationResult verified = timed("verified the block", [&] {
    const VerificationResult transactions = watched.verify_transactions(block.proofs());
    return transactions ? watched.verify_settlement(commitments.of(witness, settlement))
                        : transactions;
  });
  KORVANE_TRY(as_result(verified));
  say("{} verifications, at most {} at once", watched.verified.load(), watched.most_at_once.load());
  if (watched.most_at_once > 4) return fail("more than four proofs were verified at once");

  KORVANE_TRY(spoil_two(block, laboratory.verifier, laboratory.pool));

  ProofGenesis other = SAMPLE_GENESIS;
  other.genesis.bytes[31] ^= 1;
  const auto stranger = need(NativeVerifier::for_genesis(other, laboratory.pool));
  const VerificationResult transactions = stranger.verify_transactions(block.proofs());
  const VerificationResult settled =
      stranger.verify_settlement(commitments.of(witness, settlement));
  if (stranger.authenticates(SAMPLE_GENESIS) || transactions || settled) {
    return fail("another genesis accepts the block");
  }
  say_refused("under another genesis: " + text(transactions.error()));
  return {};
}

Result<> prove(const Call& call) {
  const std::pair<std::string_view, Result<> (*)(const Call&)> all[] = {
      {"transaction", prove_transaction},
      {"settlement", prove_settlement},
      {"issuance", prove_issuance},
      {"block", prove_block}};
  if (call.arguments().size() == 1) {
    const bool is_block = call.arguments()[0] == "block";
    if (is_block && call.has("--flip")) give_up("--flip is for single proofs");
    if (!is_block && call.has("--slots")) give_up("--slots is for blocks");
    static_cast<void>(call.number("--flip", 0));  // refuses a bad number before it proves
    for (const auto& [name, run] : all) {
      if (call.arguments()[0] == name) return run(call);
    }
  }
  give_up("prove takes one of: transaction settlement issuance block");
}

const Subcommand PROVE{
    "prove",
    "Proves a payment, a settlement, an issuance or a whole block, and verifies it",
    prove,
    {{"--flip", "BIT", "flips this bit of the proof before it is verified", SPOILS},
     {"--slots", "NUMBER", "with block: how many transactions it has (default 64)"}},
    "transaction|settlement|issuance|block"};

}  // namespace
}  // namespace korvane::lab
