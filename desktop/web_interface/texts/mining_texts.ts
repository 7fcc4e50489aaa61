import { formats } from "./formats";

const { count, percent } = formats;

export const miningTexts = {
  tab: "Mining",
  checkpointStalled: "Checkpoint progress stalled. Recent payments may still be unfinalized.",
  phase: {
    windows_coming_soon: "Mining on Windows is coming soon",
    starting: "Starting",
    preparing: "Preparing block",
    dataset: "Preparing dataset",
    mining: "Mining",
    pausing: "Pausing",
    paused: "Paused",
    error: "Mining stopped with an error",
    failed: "Miner unavailable",
    recovery_required: "Mining stopped: recovery required",
    power_paused:
      "Paused on battery. Mining resumes when plugged in if your wallet is unlocked.",
    power_unknown: "Paused because the power source is unknown.",
    not_started: "Network not yet launched",
  },
  percent,
  hashRate: (rate: number) => `${count(rate)} H/s`,
  blocksBehind: (blocks: number) =>
    `${count(blocks)} ${blocks === 1 ? "block" : "blocks"} behind`,
  catchingUp: "Catching up",
};
