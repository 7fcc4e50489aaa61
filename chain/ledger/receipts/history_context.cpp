#include "chain/ledger/receipts/history_context.hpp"

#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::size_t FEE_MODE = 8, PROFILE = 9, RULES = 41;
constexpr std::size_t GOVERNANCE = Genesis::LEAST_BYTES;
constexpr std::string_view GOVERNANCE_MAGIC = "PMG2GOV2";

// Whether a genesis of this version may have these rules.
bool fits(std::string_view version, const Config& rules) {
  if (version == "PME2POW5") return rules.randomx;
  if (version == "PME2POW4") return rules.short_half_life && !rules.randomx;
  return !rules.randomx && (version == "PME2GEN2" || !rules.short_half_life);
}

}  // namespace

Result<Genesis> wallet_genesis(ByteView genesis, const Id& pinned_id) {
  if (genesis.size() < GOVERNANCE + GOVERNANCE_MAGIC.size() ||
      genesis.size() > Genesis::MOST_BYTES || genesis[FEE_MODE] != 0 ||
      !equal(genesis.subspan(PROFILE, Id::size()), proofs::protocol_profile_fingerprint()) ||
      pinned_id == Id()) {
    return fail("wallet genesis encoding, fee mode or native profile rejected");
  }
  const std::string_view version = text_of(genesis.first(FEE_MODE));
  if (version != "PME2GEN2" && version != "PME2POW3" && version != "PME2POW4" &&
      version != "PME2POW5") {
    return fail("wallet genesis version rejected");
  }
  const ByteView encoded = genesis.subspan(RULES, Config::BYTES);
  const Config rules = KORVANE_TRY(Config::decode_rules(encoded));
  if (!fits(version, rules)) return fail("wallet genesis revision and rule commitment differ");
  if (!equal(rules.encode_rules(), encoded)) {
    return fail("wallet genesis configuration is noncanonical");
  }
  const ByteView governance = genesis.subspan(GOVERNANCE);
  if (load_le<std::uint32_t>(genesis.data() + GOVERNANCE - 4) != governance.size() ||
      text_of(governance.first(GOVERNANCE_MAGIC.size())) != GOVERNANCE_MAGIC) {
    return fail("wallet genesis governance framing rejected");
  }
  Genesis decoded = KORVANE_TRY(Genesis::decode(genesis));
  if (decoded.genesis_id() != pinned_id) {
    return fail("wallet genesis differs from independently pinned identifier");
  }
  return decoded;
}

HistoryContext::HistoryContext(const Genesis& genesis)
    : rules(genesis.rules()),
      genesis_id(genesis.genesis_id()),
      rules_digest(genesis.rules_digest()),
      reduced_minimum(genesis.reduced_minimum()) {}

Result<HistoryContext> HistoryContext::from_genesis(ByteView genesis, const Id& pinned_id) {
  const Genesis decoded = KORVANE_TRY(wallet_genesis(genesis, pinned_id));
  return HistoryContext(decoded);
}

FixedBytes<HistoryContext::BINDING_BYTES> HistoryContext::binding() const {
  ByteWriter writer(BINDING_BYTES);
  writer.bytes(rules.network_id).bytes(genesis_id).bytes(rules_digest);
  writer.bytes(proofs::protocol_profile_fingerprint()).u8(0);
  return fixed_bytes<BINDING_BYTES>(writer.view().first<BINDING_BYTES>());
}

}  // namespace korvane::ledger
