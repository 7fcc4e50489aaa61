#include <algorithm>
#include <limits>

#include "chain/ledger/proof_of_work/epoch_key.hpp"
#include "desktop/wallet_engine/light_client/light_state.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet_engine {

Result<FixedBytes<LightState::WORK_BINDING_BYTES>> LightState::local_work_binding() const {
  const ledger::HeaderTip& tip = chain_.tip;
  if (tip.height == std::numeric_limits<std::uint64_t>::max()) {
    return fail("zer2 attested height overflow");
  }
  ByteWriter writer(WORK_BINDING_BYTES);
  writer.u64(tip.height).bytes(tip.id).bytes(tip.work.to_le());
  for (const std::uint64_t at : {std::max<std::uint64_t>(tip.height, 1), tip.height + 1}) {
    std::optional<Id> key = Id{};
    if (history_.rules().randomx) {
      key = ledger::epoch_key_in_run(history_.rules().genesis_id, at, history_.headers());
    }
    if (!key) return fail("zer2 attested epoch ancestor unavailable");
    writer.bytes(*key);
  }
  return fixed_bytes<WORK_BINDING_BYTES>(writer.view().first<WORK_BINDING_BYTES>());
}

Result<LightState> LightState::open_locally_attested_work(LightState fresh, ByteView cache,
                                                          ByteView binding) {
  LightState state = KORVANE_TRY(open_local(std::move(fresh), cache));
  const auto its_binding = KORVANE_TRY(state.local_work_binding());
  if (!equal(binding, its_binding)) return fail("zer2 attested work summary differs");
  return state;
}

}  // namespace korvane::wallet_engine
