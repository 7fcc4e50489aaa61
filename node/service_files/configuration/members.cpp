#include "node/service_files/configuration/members.hpp"

#include <algorithm>

#include "foundation/system/sockets/socket_path.hpp"

namespace korvane::service_files {

namespace {

bool is_service(Role role) { return role == Role::bootstrap || role == Role::validator; }

bool knows_only(const JsonObject& object, std::initializer_list<std::string_view> keys) {
  return std::ranges::all_of(object, [&](const JsonMember& member) {
    return std::ranges::find(keys, std::string_view(member.key)) != keys.end();
  });
}

}  // namespace

Result<std::optional<MeshLimits>> mesh_limits(const JsonValue* value, Role role) {
  if (value == nullptr) return std::nullopt;
  if (value->object() == nullptr) return fail("mesh limits require an object");
  if (!knows_only(*value->object(), {"inbound", "inbound_ceiling"})) {
    return fail("unknown mesh limits field");
  }
  const auto limit = [&](std::string_view key) -> Result<std::optional<unsigned>> {
    const auto* member = value->find(key);
    if (member == nullptr) return std::nullopt;
    const auto number = member->u64(512);
    if (!number) return fail("mesh inbound limits must be integers from 0 through 512");
    return static_cast<unsigned>(*number);
  };
  const auto inbound = KORVANE_TRY(limit("inbound"));
  const auto ceiling = KORVANE_TRY(limit("inbound_ceiling"));
  return MeshLimits{inbound.value_or(is_service(role) ? 128 : 16), ceiling};
}

Result<MeshUploadBudget> mesh_upload_budget(const JsonValue* value) {
  MeshUploadBudget budget;
  if (value == nullptr) return budget;
  if (value->object() == nullptr) return fail("mesh upload budget requires an object");
  const struct {
    std::string_view key;
    std::uint64_t& bytes;
  } members[] = {{"total_bytes", budget.total},
                 {"bootstrap_bytes", budget.bootstrap},
                 {"bootstrap_per_peer_bytes", budget.bootstrap_per_peer}};
  if (!knows_only(*value->object(), {members[0].key, members[1].key, members[2].key})) {
    return fail("unknown mesh upload budget field");
  }
  for (const auto& [key, bytes] : members) {
    const auto* member = value->find(key);
    if (member == nullptr) continue;
    const auto number = member->u64();
    if (!number) {
      return fail("mesh upload budget " + std::string(key) + " must be an integer byte count");
    }
    bytes = *number;
  }
  if (budget.bootstrap_per_peer == 0 || budget.bootstrap_per_peer > budget.bootstrap ||
      budget.bootstrap > budget.total) {
    return fail("mesh upload budget limits must satisfy 0 < per-peer <= bootstrap <= total");
  }
  return budget;
}

Result<std::optional<ledger::MiningMode>> randomx_mode(const JsonValue* value, bool mining) {
  using ledger::MiningMode;
  if (value == nullptr) return mining ? std::optional(MiningMode::fast) : std::nullopt;
  const auto name = value->text();
  if (mining && name == "fast") return MiningMode::fast;
  if (mining && name == "light") return MiningMode::light;
  return fail("randomx_mode requires mining and must be fast or light");
}

Result<std::optional<unsigned>> pow_search_threads(const JsonValue* value, bool mining,
                                                   unsigned processors) {
  constexpr unsigned most = 256;
  if (value == nullptr && !mining) return std::nullopt;
  if (value == nullptr) return std::clamp(processors, 3U, most + 2) - 2;  // two for the node itself
  if (!mining) return fail("PoW search threads require enabled mining");
  const auto threads = value->u64(most);
  if (!threads || *threads == 0) {
    return fail("PoW search threads must be an integer from 1 through 256");
  }
  return static_cast<unsigned>(*threads);
}

Result<std::optional<ProofRetention>> proof_retention(const JsonValue* value, Role role) {
  constexpr std::uint64_t default_blocks = 96;
  constexpr std::uint64_t least_blocks = 24;
  if (value == nullptr || value->is_null()) return std::nullopt;
  if (value->object() == nullptr) return fail("proof retention requires an object or null");
  const auto* enabled = value->find("enabled");
  if (enabled == nullptr || enabled->boolean() != true) {
    return fail("proof retention requires explicit enabled=true");
  }
  const std::size_t members = value->object()->size();
  if (is_service(role)) {
    if (members != 1) return fail("service proof retention has fixed time and block floors");
    return ProofRetention{};
  }
  if (role == Role::ordinary) {
    if (members != 1) return fail("ordinary proof retention uses the fixed default window");
    return ProofRetention{default_blocks};
  }
  const auto* blocks = value->find("miner_blocks");
  if (members != (blocks == nullptr ? 1 : 2)) return fail("unknown miner proof retention field");
  if (blocks == nullptr) return ProofRetention{default_blocks};
  const auto count = blocks->u64();
  if (!count) return fail("miner proof retention requires an unsigned block count");
  if (*count < least_blocks) return fail("miner proof retention requires at least 24 blocks");
  return ProofRetention{*count};
}

Result<std::optional<std::uint64_t>> checkpoint_worker_budget(const JsonValue* value) {
  if (value == nullptr) return std::nullopt;
  const auto bytes = value->u64();
  if (!bytes || *bytes == 0) return fail("checkpoint worker budget must be positive bytes");
  return bytes;
}

Result<std::optional<std::string>> directory_lookup_socket(const JsonValue* value, bool anchor) {
  if (value == nullptr) return std::nullopt;
  if (!anchor) return fail("directory lookup socket requires an explicit directory anchor");
  const auto path = value->text();
  if (!path || path->find('\0') != std::string_view::npos || path->ends_with('/')) {
    return fail("directory lookup socket requires an absolute filesystem path");
  }
  std::string checked(*path);
  KORVANE_TRY(system::validate_socket_path(checked));
  return checked;
}

Result<bool> checkpoint_reference(const JsonValue& peer) {
  const auto* value = peer.find("checkpoint_reference");
  if (value == nullptr) return true;
  if (!value->boolean()) return fail("peer checkpoint reference selection requires a boolean");
  return *value->boolean();
}

Result<bool> fixed_relay_role(const JsonValue& peer, Role role, bool proof_of_work) {
  const auto* value = peer.find("fixed_relay_role");
  if (value == nullptr) return false;
  const auto partner = value->text();
  if (is_service(role) && partner == "miner") return true;
  if (is_service(role) && partner == "service" && proof_of_work) return true;
  if (role == Role::miner && partner == "service") return true;
  return fail("fixed relay role is not permitted by the local role and genesis profile");
}

Result<> require_three_direct_push_targets(const JsonValue* value, const PushTargets& targets) {
  if (value == nullptr || value->boolean() == false) return {};
  if (!value->boolean()) return fail("require_three_direct_push_targets requires a boolean");
  if (!targets.mining || !targets.proof_of_work || targets.relays != 3 ||
      targets.dialled_relays != 3 || targets.dialled > 8) {
    return fail(
        "three direct push targets require streaming mining, exactly three dialable pinned "
        "services and capacity for every configured dial");
  }
  return {};
}

Result<> read_hex(const JsonValue* value, std::span<std::uint8_t> out) {
  const auto text = value == nullptr ? std::nullopt : value->text();
  if (!text) return fail("missing hexadecimal public configuration field");
  if (text->size() != 2 * out.size()) return fail("public configuration field width differs");
  if (!hex_into(*text, out)) return fail("public bytes must use lowercase hexadecimal");
  return {};
}

}  // namespace korvane::service_files
