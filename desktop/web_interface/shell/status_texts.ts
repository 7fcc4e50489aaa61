import { texts } from "../texts/catalogue";
import { formats } from "../texts/formats";
import { miningTexts } from "../texts/mining_texts";
import { catchingUpText } from "../mining/sync_progress";
import type { MinerStatus } from "../mining/miner";
import type { ServicePosition, ServiceState, SyncStatus, WalletSummary } from "./wallet_service";

const { count, percent, dateTime } = formats;
const ACTIVE = [
  "starting",
  "preparing",
  "dataset",
  "mining",
  "pausing",
  "error",
  "recovery_required",
];
const PAUSED = "Finality paused · Reconnect in Wallet";

// One place of the status bar.
export interface StatusItem {
  name: string;
  full: string;
  short: string; // for a narrow window
  warning: boolean;
}

export interface Known {
  summary: WalletSummary | null;
  service: ServiceState;
  serviceText: string;
  position: ServicePosition | null;
  sync: SyncStatus | null;
  miner: MinerStatus | null;
  inWallet: boolean;
  switchedTo: number | null;
}

const known = (value: number | null | undefined) => (value == null ? "—" : count(value));
const isActive = (miner: MinerStatus | null): miner is MinerStatus =>
  miner !== null && ACTIVE.includes(miner.phase);
const isSynced = ({ summary, service }: Known) =>
  summary?.current === true && service !== "unreachable" && service !== "not-started";

function network(state: Known): StatusItem {
  const { summary, service, miner, inWallet } = state;
  const paused = summary?.finalityPaused === true;
  const height = summary?.height ?? null;
  const checkpoint = known(summary?.checkpoint);
  const takesLocal = isActive(miner) && (service === "unreachable" || height === null);
  const local = service !== "not-started" && takesLocal ? (miner.node_height ?? null) : null;
  const word =
    service === "not-started"
      ? texts.walletNodeStatus["not-started"]
      : paused
        ? PAUSED
        : isSynced(state)
          ? "Synced"
          : service === "unverified"
            ? "Wallet view unavailable"
            : service === "checking"
              ? "Connecting"
              : summary?.scan && summary.scanning
                ? "Syncing"
                : "—";

  const blocks = local === null ? `Block ${known(height)}` : `Block ${count(local)} (local node)`;
  const rest = `${blocks} · Checkpoint ${checkpoint}`;
  const full =
    service === "not-started"
      ? word
      : service === "unreachable" && !paused
        ? rest
        : `${word} · ${rest}`;
  const short =
    service === "not-started"
      ? "Not launched"
      : paused
        ? "Finality paused"
        : local !== null
          ? `Local H${count(local)} CP${checkpoint}`
          : service === "unverified"
            ? "Unavailable"
            : service === "unreachable" || isSynced(state)
              ? `H${known(height)} CP${checkpoint}`
              : word;
  return { name: "Network", full, short, warning: inWallet && paused };
}

function wallet(state: Known): StatusItem {
  const { summary } = state;
  const pending =
    summary?.pending === undefined
      ? "Payments pending: —"
      : `${count(summary.pending)} ${summary.pending === 1 ? "payment" : "payments"} pending`;
  const item = (text: string, short = text, warning = false) => ({
    name: "Wallet",
    full: `${text} · ${pending}`,
    short,
    warning,
  });

  if (summary?.scan) {
    const [done, total] = summary.scan;
    const share = total === 0 ? "—" : percent(Math.min(1, Math.max(0, done / total)));
    const progress = `${count(done)} / ${count(total)} · ${share}`;
    return summary.scanning
      ? item(`Scanning · ${progress}`, `Scan ${share}`)
      : item(`Scan paused · ${progress} · Will retry automatically`, `Paused ${share}`, true);
  }
  if (summary?.scanFailed) {
    const text = "Wallet scan paused. Will retry automatically.";
    return item(text, text, true);
  }
  if (summary?.locked) return item("Wallet locked");
  if (isSynced(state)) return item(`Wallet synced · Block ${known(summary?.height)}`, pending);
  return item("Wallet · —");
}

function lastSync({ sync }: Known): StatusItem | null {
  const { verified_at, verified_height, applied_at, applied_height } = sync ?? {};
  const name = "Last sync";
  if (verified_at && verified_height && verified_at >= (applied_at ?? 0)) {
    const [height, time] = [count(verified_height), dateTime(verified_at)];
    const full = `Chain checked · Block ${height} · ${time}`;
    return { name, full, short: `Chain H${height} · ${time}`, warning: false };
  }
  if (!applied_at || !applied_height) return null;
  const [height, time] = [count(applied_height), dateTime(applied_at)];
  const full = `Wallet synced · Block ${height} · ${time}`;
  return { name, full, short: `Sync H${height} · ${time}`, warning: false };
}

function walletService({ service, serviceText, position, inWallet }: Known): StatusItem {
  const short = position === null ? serviceText : `Service ${count(position.index)}`;
  const warning = inWallet && service === "unreachable";
  return { name: "Wallet service", full: serviceText, short, warning };
}

function node({ miner }: Known): StatusItem | null {
  if (!isActive(miner)) return null;
  const failed = miner.phase === "error" || miner.phase === "recovery_required";
  const stalled = miner.mesh_status?.checkpoint_stalled === true;
  const catchingUp = catchingUpText(miner);
  const phase = catchingUp ?? miningTexts.phase[miner.phase];
  const rate =
    miner.hashes_per_second == null ? "—" : miningTexts.hashRate(miner.hashes_per_second);
  const peers = `${known(miner.peer_count)} peers`;
  const facts = `${phase} · ${rate} · Block ${known(miner.node_height)} · ${peers}`;
  return {
    name: "Node",
    full: failed ? `${phase} · Check Mining` : facts + (stalled ? " · Checkpoint stalled" : ""),
    short: stalled
      ? "Checkpoint stalled"
      : miner.phase === "mining"
        ? `Node: ${peers} · ${rate}`
        : failed
          ? "Mining stopped"
          : catchingUp !== null
            ? miningTexts.catchingUp
            : phase,
    warning: failed || stalled,
  };
}

export function statusItems(state: Known): StatusItem[] {
  const items = [network(state), wallet(state), lastSync(state), walletService(state), node(state)];
  return items.filter((item): item is StatusItem => item !== null);
}

// The first to become short is what the window also says elsewhere, or what matters least.
const SHORTENED = ["Wallet service", "Last sync", "Wallet", "Node", "Network"];

// The items' texts, as many of them in full as fit on one line of that width.
export function fittingTexts(
  items: StatusItem[],
  width: number,
  gap: number,
  widthOf: (text: string) => number,
): string[] {
  const short = new Set<string>();
  const texts = () => items.map((item) => (short.has(item.name) ? item.short : item.full));
  const needed = () => texts().reduce((sum, text) => sum + widthOf(text) + gap, -gap);
  for (const name of SHORTENED) {
    if (needed() <= width) break;
    short.add(name);
  }
  return texts();
}

// What a screen reader says when it changes.
export function announcement({ miner, service, serviceText, summary, switchedTo }: Known): string {
  if (miner?.mesh_status?.checkpoint_stalled) return miningTexts.checkpointStalled;
  if (service === "unreachable") return serviceText;
  if (summary?.finalityPaused) return PAUSED;
  return switchedTo === null ? "" : `Switched to service ${count(switchedTo)}`;
}
