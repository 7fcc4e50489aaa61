#include "desktop/application/start/permissions.hpp"

#include <algorithm>

namespace korvane::application {
namespace {

constexpr std::string_view GRANTED[] = {
    "about_build",
    "acknowledge_local_message",
    "desktop_update_check",
    "desktop_update_health_ready",
    "desktop_update_install",
    "desktop_update_status",
    "load_page_anew",
    "local_messages",
    "miner_device",
    "miner_network_settings",
    "miner_power_protection",
    "miner_reward_mode",
    "miner_set",
    "miner_status",
    "online_recovery_available",
    "owner_acknowledge_alert",
    "owner_alerts",
    "owner_identifier",
    "owner_prepare",
    "owner_show_recovery",
    "plugin:event|listen",
    "plugin:event|unlisten",
    "releaser_authorize",
    "releaser_set_running",
    "releaser_status",
    "releaser_verify",
    "safe_create",
    "safe_create_controlled",
    "safe_create_directory",
    "safe_export",
    "safe_import",
    "safe_list",
    "safe_lock",
    "safe_manage_controlled",
    "safe_open",
    "safe_recover",
    "safe_rename",
    "safe_unlock",
    "safe_update_decoy",
    "wallet_access",
    "wallet_activity",
    "wallet_address_book",
    "wallet_backup",
    "wallet_backup_restore_available",
    "wallet_check_short_address_publication",
    "wallet_consolidation_fee",
    "wallet_endpoint",
    "wallet_history_page",
    "wallet_lock",
    "wallet_lookup_batch",
    "wallet_lookup_short_address",
    "wallet_mining_stats",
    "wallet_probe_endpoint",
    "wallet_publish_short_address",
    "wallet_refresh",
    "wallet_refresh_directory",
    "wallet_retry_payment",
    "wallet_save_csv",
    "wallet_send",
    "wallet_send_batch",
    "wallet_send_short_address",
    "wallet_set_endpoint",
    "wallet_set_idle",
    "wallet_status",
    "wallet_sync_status",
    "wallet_validate_recipient",
    "wallet_view_phrase",
};
static_assert(std::ranges::is_sorted(GRANTED));

constexpr std::string_view OTHER_VAULTS[] = {
    "owner_acknowledge_alert", "owner_alerts",           "owner_identifier",
    "owner_prepare",           "owner_show_recovery",    "releaser_authorize",
    "releaser_set_running",    "releaser_status",        "releaser_verify",
    "safe_create_controlled",  "safe_manage_controlled", "safe_recover",
    "safe_update_decoy",
};
static_assert(std::ranges::is_sorted(OTHER_VAULTS));

}  // namespace

std::span<const std::string_view> granted_commands() { return GRANTED; }

bool is_granted(std::string_view command) { return std::ranges::binary_search(GRANTED, command); }

bool needs_other_vaults(std::string_view command) {
  return std::ranges::binary_search(OTHER_VAULTS, command);
}

}  // namespace korvane::application
