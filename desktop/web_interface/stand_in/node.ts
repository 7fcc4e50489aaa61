import type { Device } from "../mining/memory";
import type { MinerStatus } from "../mining/miner";
import type { BuildInformation } from "../shell/build";
import type { LocalMessage } from "../shell/messages";
import type { UpdateStatus } from "../shell/updates";
import type { Commands } from "./backend";

export const HEIGHT = 184_220;

// The node on this computer, updates, and what else the frame asks for.
export class Node {
  about: BuildInformation;
  update: UpdateStatus = { state: "current", miningBlocked: false };
  offered: UpdateStatus = { state: "current", miningBlocked: false };
  messages: LocalMessage[];
  readonly paused: MinerStatus = { phase: "paused", threads: 12 };
  miner = this.paused;
  device: Device = {
    platform: "linux",
    model: "AMD Ryzen 9 7900",
    physical_cores: 12,
    logical_cores: 24,
    available_bytes: 26.2 * 2 ** 30,
    total_bytes: 31.1 * 2 ** 30,
    mining_budget_bytes: 24.9 * 2 ** 30,
    mining_budget_percent: 95,
    light_supported: true,
    recommended_threads: 12,
    recommended_light_threads: 12,
    maximum_threads: 24,
    portable: false,
    power: "no_battery",
  };
  readonly running: MinerStatus = {
    phase: "mining",
    threads: 12,
    mode: "fast",
    active_reward_mode: "voyager",
    reward_mode: "voyager",
    reward_mode_confirmed: true,
    hash_rate_supported: true,
    hashes_per_second: 4812,
    hashes_per_second_1m: 4796,
    hashes_per_second_10m: 4803,
    dataset: { initialized_items: 34_078_719, total_items: 34_078_719 },
    node_height: HEIGHT,
    peer_count: 14,
  };
  network = {
    preferences: { accept_inbound: true, inbound_limit: 48, port_mapping: true },
    fixed_peers_selected: false,
    restart_required: false,
  };

  constructor(now: number, all: boolean) {
    this.about = {
      version: "0.1.4",
      buildEpoch: now - 6 * 86_400,
      publicTestnet: !all,
      launchEdition: false,
      developmentChain: all,
    };
    const ages = [600, 14_000, 240_000, 1_400_000, 3_600_000];
    this.messages = ages.map((age, position) => ({
      id: (position + 10).toString(16).repeat(32),
      kind: "mining_stopped",
      receivedAt: now - age,
      unread: position < 2,
    }));
  }

  commands(): Commands {
    return {
      about_build: () => this.about,
      load_page_anew: () => null,
      desktop_update_health_ready: () => null,
      desktop_update_status: () => this.update,
      desktop_update_check: () => (this.update = this.offered),
      desktop_update_install: () => {
        this.update = { ...this.update, state: "downloading" };
      },
      local_messages: () => this.messages,
      acknowledge_local_message: ({ id }) => {
        this.messages = this.messages.map((message) =>
          message.id === id ? { ...message, unread: false } : message,
        );
      },
      miner_status: () => this.miner,
      miner_device: () => this.device,
      miner_set: ({ threads, useRecommendedThreads, rewardMode }) => {
        const starts = useRecommendedThreads === true || threads !== null;
        const mode = rewardMode ?? this.miner.reward_mode;
        const chosen = { reward_mode: mode, reward_mode_confirmed: true };
        return (this.miner = starts
          ? { ...this.running, ...chosen, active_reward_mode: mode, threads: threads ?? 12 }
          : { ...this.paused, ...chosen });
      },
      miner_reward_mode: ({ rewardMode }) =>
        (this.miner = { ...this.miner, reward_mode: rewardMode, reward_mode_confirmed: true }),
      miner_power_protection: () => null,
      miner_network_settings: ({ preferences, restart, chooseFixedPeers, clearFixedPeers }) => {
        if (preferences) this.network = { ...this.network, preferences, restart_required: true };
        if (restart) this.network = { ...this.network, restart_required: false };
        if (chooseFixedPeers || clearFixedPeers) {
          this.network = { ...this.network, fixed_peers_selected: chooseFixedPeers };
        }
        return this.network;
      },
    };
  }
}
