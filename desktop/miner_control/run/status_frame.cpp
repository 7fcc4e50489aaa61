#include "desktop/miner_control/run/status_frame.hpp"

#include "foundation/system/files/private_file.hpp"
#include "foundation/values/numbers/decimal.hpp"

namespace korvane::miner {

namespace {

constexpr std::uint64_t MOST_BYTES = 131'072;
constexpr std::uint64_t FRESH_MS = 5000;
constexpr std::uint64_t CLOCK_DIFFERENCE_MS = 1000;
constexpr std::string_view RECOVERY = "manual_recovery_required";

template <class Record>
std::optional<Record> read_file(const std::filesystem::path& node_directory, const char* name) {
  const auto directory = system::PrivateDirectory::open(node_directory, system::ANY_FILE);
  if (!directory) return std::nullopt;
  const auto file = system::PrivateFile::open(*directory, name, system::ANY_FILE);
  const auto bytes = file ? file->read_all(MOST_BYTES) : std::unexpected(file.error());
  if (!bytes) return std::nullopt;
  const auto json = parse_json(*bytes, MOST_BYTES);
  auto record = json ? read_record<Record>(*json) : std::unexpected(json.error());
  if (!record) return std::nullopt;
  return *std::move(record);
}

}  // namespace

Result<Frame::HashRate> Frame::HashRate::from_json(const JsonValue& json) {
  if (!json.is_null() && !json.u64()) return fail("invalid hash rate");
  return HashRate{true, json.u64()};
}

std::optional<Frame> Frame::read(const std::filesystem::path& node_directory) {
  return read_file<Frame>(node_directory, "service-status.json");
}

std::optional<FetchFrame> FetchFrame::read(const std::filesystem::path& node_directory) {
  return read_file<FetchFrame>(node_directory, "bootstrap-progress.json");
}

bool Frame::is_fresh(std::uint64_t now_ms) const {
  return now_ms <= updated_unix_ms || now_ms - updated_unix_ms <= FRESH_MS;
}

Phase Frame::display_phase() const {
  if (phase == RECOVERY || reorganization_status == RECOVERY) return Phase::recovery_required;
  if (reorganization_status == "waiting_for_disk_space") return Phase::disk_full;
  if (production_failure_code) return Phase::error;
  if (phase == "mining") return pow_dataset_progress ? Phase::dataset : Phase::mining;
  return phase == "error" ? Phase::error : Phase::preparing;
}

bool Frame::tells_orderly_end() const {
  return phase == "stopped" && !production_failure_code && !error_code;
}

bool Frame::is_well() const { return state_available && !is_fault(display_phase()); }

bool Frame::contradicts(const wallet::AppliedView& verified) const {
  const JsonArray* const ids = newest_blocks.value.array();
  if (ids == nullptr || !height || verified.height > *height) return false;
  const std::uint64_t depth = *height - verified.height;
  return depth < ids->size() && ids->at(depth).text() != to_hex(verified.tip);
}

void Frame::show_blocks(Status& status) const {
  if (!tip || !state_available || reorganization_status.value_or("ready") != "ready") return;
  if (!from_hex<32>(*tip)) return;
  status.node_tip = tip;
  if (!canonical_local_blocks) return;
  const auto& [count, last_unix_ms, last_height] = *canonical_local_blocks;
  const std::uint64_t all = count.voyager + count.holder;
  if (all < count.voyager) return;
  const bool plausible = all == 0
                             ? !last_unix_ms && !last_height
                             : last_unix_ms.value_or(0) != 0 && last_height && height &&
                                   *last_height >= 1 && *last_height <= *height && *height >= all;
  if (!plausible) return;
  status.local_blocks = count;
  status.last_mined_unix_ms = last_unix_ms;
  status.last_mined_height = last_height;
}

std::optional<SyncProgress> Frame::body_progress() const {
  const auto member = [this](std::string_view key) {
    const JsonValue* const value = sync_progress.value.find(key);
    return value == nullptr ? JsonValue() : *value;
  };
  const auto own = member("canonical_height").u64(), candidate = member("candidate_height").u64();
  if (!own || !candidate || !state_available || error_code || height != own || !tip) {
    return std::nullopt;
  }
  if (member("canonical_id").text() != *tip || *candidate <= *own) return std::nullopt;
  if (member("scope").text() != "validated_header_body") return std::nullopt;
  return SyncProgress{"resident_body", own, candidate, {}};
}

void Frame::show_running(Status& status, std::uint64_t now_ms) const {
  status.phase = display_phase();
  if (pow_search_threads) status.threads = *pow_search_threads;
  status.mode = pow_mode;
  status.hash_rate_supported = pow_hashes_per_second.supported;
  if (!is_fault(status.phase)) {
    status.hashes_per_second = pow_hashes_per_second.value;
    status.hashes_per_second_1m = pow_hashes_per_second_1m;
    status.hashes_per_second_10m = pow_hashes_per_second_10m;
    const bool from_future =
        updated_unix_ms > now_ms && updated_unix_ms - now_ms > CLOCK_DIFFERENCE_MS;
    if (!from_future) status.sync_progress = body_progress();
  }
  show_blocks(status);
  if (status.phase != Phase::recovery_required) status.node_height = height;
  status.peer_count = connections;
  status.dataset = pow_dataset_progress;
  if (!mesh_status) return;
  MeshStatus mesh = mesh_status->rest;
  if (mesh_status->policy_sequence)
    mesh.policy_sequence = to_decimal(*mesh_status->policy_sequence);
  status.mesh_status = std::move(mesh);
  if (mesh_status->neighbors) status.peer_count = mesh_status->neighbors;
}

}  // namespace korvane::miner
