#include "node/service_files/run/reward_receipt.hpp"

#include "foundation/system/files/paths.hpp"
#include "foundation/system/files/private_file.hpp"
#include "node/identity/storage.hpp"
#include "node/service_files/run/data_directory.hpp"

namespace korvane::service_files {

Result<> save_reward(const std::string& directory, const Id& receipt, ByteView bytes) {
  constexpr auto unavailable = "engineering directory unavailable";
  const auto facts = KORVANE_TRY(or_text(system::facts_at(directory), unavailable));
  if (facts.kind != system::FileKind::directory) {
    return fail("expected a real engineering directory");
  }
  if (!system::keeps_to(facts, system::FileKind::directory, SERVICE_RULES)) {
    return fail("engineering directory permissions are not private");
  }
  if (bytes.empty() || bytes.size() > MOST_REWARD_RECEIPT_BYTES) {
    return fail("invalid reward receipt size");
  }
  const auto opened = KORVANE_TRY(open_directory(directory));
  const auto writer = KORVANE_TRY(identity::auxiliary_write());
  const auto write = [&]() -> system::FileResult<> {
    const auto temporary = KORVANE_TRY(system::random_temporary_name(".reward-"));
    auto pending = KORVANE_TRY(system::PendingFile::create(opened, {temporary}));
    KORVANE_TRY(pending.write(bytes));
    return pending.publish_new("reward-" + to_hex(receipt) + ".secret");
  };
  const auto written = write();
  if (written) return {};
  const auto step = written.error().step;
  std::string cause = cause_of_write(written.error());
  if (step == system::FileStep::flush_directory) {
    return fail("directory durability failed", std::move(cause));
  }
  if (step == system::FileStep::create || step == system::FileStep::publish) {
    return fail("refusing to overwrite or open private material", std::move(cause));
  }
  return fail("reward receipt durability failed", std::move(cause));
}

}  // namespace korvane::service_files
