import { miningTexts } from "../texts/mining_texts";
import type { MinerStatus } from "./miner";

const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;

// How many blocks the lower height is behind the higher one, if both are known.
export function distance(higher: unknown, lower: unknown): number | null {
  return isCount(higher) && isCount(lower) && higher >= lower ? higher - lower : null;
}

// Nothing unless the node is on its way to the newest block.
export function catchingUpText(
  status: MinerStatus | null,
  networkHeight: number | null = null,
): string | null {
  if (status === null || status.windows_wsl?.stopping) return null;
  if (status.phase !== "starting" && status.phase !== "preparing") return null;
  const { sync_progress: sync, node_height: node } = status;
  if (sync?.phase !== "catching_up" && sync?.phase !== "resident_body") return null;
  const follows = sync.phase === "resident_body" && sync.height === node;
  const blocks = distance(follows ? sync.target_height : networkHeight, node);
  return blocks === null
    ? miningTexts.catchingUp
    : `${miningTexts.catchingUp} · ${miningTexts.blocksBehind(blocks)}`;
}
