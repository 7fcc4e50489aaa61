import { measuredText, modeToStart } from "../mining/memory";
import { networkRate, trafficText } from "../mining/statistics";
import { syncView } from "../mining/sync_progress";
import { refusalOfName } from "../safes/vault_dialog";
import { fittingTexts, statusItems } from "../shell/status_texts";
import { formats } from "../texts/formats";
import { isAccount } from "../wallet/closed_wallet";
import { csvOf } from "../wallet/csv";
import { historyCsv } from "../wallet/history_csv";
import {
  badgeOf,
  daysOf,
  Item,
  itemsOf,
  matches,
  pagesAround,
  statusText,
} from "../wallet/history";
import { paymentLink } from "../wallet/address_book_view";
import { Batch, Chain, HistoryRow, rewardModeOf } from "../wallet/records";
import type { Expect } from "./formats_test";
import { makeWorld } from "./world";

const row = (id: string, height: number, change: Partial<HistoryRow> = {}): HistoryRow => ({
  id,
  kind: "mining",
  amount_atoms: "100",
  height,
  timestamp: height * 60,
  checkpoint_covered: true,
  unlock_height: height + 24,
  ...change,
});

function testNames(expect: Expect) {
  const names = ["Papers 2026", "2026/27", "2026\\27", "\u0444".repeat(60), "\u0444".repeat(61)];
  expect(
    "names that no vault can have",
    names.map((name) => refusalOfName(name, 120)),
    ",Choose a name without / and \\.,Choose a name without / and \\.,,Choose a shorter name.",
  );
}

function testHistory(expect: Expect, chain: Chain) {
  const batches: Batch[] = [];
  const base = { batches, submitted: [], chain: { ...chain, payment_batches: [] }, partial: false };
  const tell = ({ id, atoms, outputs }: Item) => `${id}:${atoms}:${outputs.length}`;
  const rows = [
    row("c", 9),
    row("a", 9, { checkpoint_covered: false }),
    row("b", 9),
    row("x", 12, { kind: "received" }),
    row("y", 5, { kind: "allocation" }),
  ];
  const items = itemsOf({ ...base, rows });
  expect("history", items.map(tell), "x:100:1,mining-9:300:3,y:100:1");
  expect("covered", items[1].covered, false);
  expect("annotation key", items[1].annotationKey, "a");
  expect(
    "partial history",
    itemsOf({ ...base, rows, partial: true }).map(tell),
    "x:100:1,mining-9:300:3",
  );
  expect(
    "received",
    items.map((item) => matches(item, "received")),
    "true,false,true",
  );
  expect("days", daysOf(items).length, 1);
  expect(
    "reward modes",
    [1, 5, 3].map((count) => rewardModeOf(Array(count).fill(row("a", 9)))),
    "voyager,holder,",
  );

  const payment = {
    statement_id: "p",
    amount_atoms: "7",
    fee_atoms: "1",
    acknowledged: true,
    prepared_at: 100,
  };
  const paid = itemsOf({ ...base, rows, chain: { ...base.chain, payments: [payment] } });
  expect("what is in no block", tell(paid[0]), "p:-7:0");
  const untimed = { ...base.chain, payment_timestamp: 100 };
  for (const [payments, time] of [
    [{ payments: [{ ...payment, prepared_at: null }] }, null],
    [{ payment: { ...payment, prepared_at: null }, payments: undefined }, 100],
  ]) {
    const [item] = itemsOf({ ...base, rows: [], chain: { ...untimed, ...(payments as object) } });
    expect("time of a payment", item.time, time);
  }

  for (const [current, last, pages] of [
    [5, 10, "1,2,3,4,5,6,,9,10"],
    [6, 10, "1,2,,5,6,7,8,9,10"],
    [3, 10, "1,2,3,4,,9,10"],
    [1, 7, "1,2,3,4,5,6,7"],
    [1, 1, "1"],
  ] as const) {
    expect(`pages around ${current} of ${last}`, pagesAround(current, last), pages);
  }

  const at = (confirmations: number, covered: boolean) => ({
    ...items[0],
    height: chain.height - confirmations + 1,
    covered,
  });
  const paused = { ...chain, finality_paused: true };
  for (const [item, view, badge, status] of [
    [
      at(1, false),
      chain,
      "Confirmed: 1 block (not final)",
      "Pending confirmation · 1 confirmation",
    ],
    [
      at(23, true),
      chain,
      "Confirmed: 23 blocks (not final)",
      "Pending confirmation · 23 confirmations",
    ],
    [at(24, false), chain, "Confirmed: 24 blocks (not final)", "Confirmed: 24 blocks (not final)"],
    [at(24, true), chain, "Finalized", "Finalized"],
    [at(24, true), paused, "Confirmed: 24 blocks (not final)", "Finality paused"],
    [at(0, false), chain, "Pending", "Pending confirmation · 0 confirmations"],
    [
      { ...at(1, false), height: null, acknowledged: true },
      chain,
      "Submitted",
      "Submitted. Waiting for block inclusion.",
    ],
    [
      { ...at(1, false), height: null },
      chain,
      "Pending",
      "Submission uncertain; no verified inclusion",
    ],
    [
      { ...at(1, false), height: null, notIncluded: "Expired" },
      chain,
      "Not included · Expired",
      "Not included · Expired",
    ],
  ] as const) {
    expect("badge", badgeOf(item, view).text, badge);
    expect("status", statusText({ ...item, sent: false }, view, null), status);
  }
}

// Exports a history with a label and a note.
function testExport(expect: Expect, chain: Chain) {
  const rows = [row("a", chain.height - 30), row("b", chain.height - 29, { kind: "received" })];
  const batches = makeWorld({ all: true }).wallets.batches.slice(0, 1);
  const items = itemsOf({ rows, batches, submitted: [], partial: false, chain });
  const context = {
    chain,
    scan: null,
    found: new Map(),
    sentTo: new Map(),
    stale: false,
    annotations: { b: { label: "Rent", note: 'for "May"' } },
    annotate: null,
  };
  const lines = historyCsv(items, context).split("\r\n");
  expect(
    "heading",
    lines[0],
    '"Time","Type","Amount (DUV)","Amount (atom)","Block","Status","Label","Note"',
  );
  const time = new Date((chain.height - 29) * 60_000).toISOString();
  const line = `"${time}","Received",0.000001,100,${chain.height - 29},"Finalized","Rent","for ""May"""`;
  expect("exported row", lines.includes(line) || lines.join("|"), true);
  expect("rows", lines.length, items.length + 2);
}

function testTables(expect: Expect) {
  for (const [cell, written] of [
    ["plain", '"plain"'],
    ['say "so"', '"say ""so"""'],
    ["=1+1", '"\'=1+1"'],
    ["  -x", '"\'  -x"'],
    ["＝1", '"\'＝1"'],
    ["\u200e@x", '"\'\u200e@x"'],
    ["\tx", '"\'\tx"'],
    ["a\nb", '"a\nb"'],
    ["", '""'],
  ]) {
    expect("cell", csvOf(["A"], [[cell]]), `"A"\r\n${written}\r\n`);
  }
  expect("numbers", csvOf(["A", "B"], [["x", { number: "-1.5" }]]), '"A","B"\r\n"x",-1.5\r\n');
  expect("link", paymentLink("pevf1 a", "150000000"), "pelmira:pevf1%20a?amount=1.5");
  expect("link without an amount", paymentLink("pevf1a", null), "pelmira:pevf1a");
  expect(
    "accounts",
    ["0", "4294967295", "4294967296", "", "12345678901"].map(isAccount),
    "true,true,false,false,false",
  );
}

function testMining(expect: Expect) {
  const statistics = {
    as_of_unix_seconds: 0,
    height: 0,
    next_target: `0001${"0".repeat(60)}`,
    target_interval_seconds: 60,
    voyager_blocks: 0,
    holder_blocks: 0,
    holder_pool_atoms: "0",
  };
  expect("network's rate", networkRate(statistics), "1.09 kH/s");
  const sizes = [1023, 1536, 15 * 1024, 2 ** 40, 2 ** 50, -1, null];
  expect(
    "traffic",
    sizes.map(trafficText),
    "1,023 B,1.50 KiB,15.0 KiB,1.00 TiB,1024 TiB,Unavailable,Unavailable",
  );

  const { device } = makeWorld({ all: false }).node;
  const tight = { ...device, platform: "windows" as const, available_bytes: 11.97 * 2 ** 30 };
  expect("short memory", measuredText(tight.available_bytes, "fast"), "<12 GiB");
  expect("mode for short memory", modeToStart(tight, "auto"), "light");
  expect("mode", modeToStart(device, "auto"), "fast");

  const progress = { phase: "headers", height: 50, target_height: 60, percent: 40 };
  const view = (highest: number) => {
    const { step, height, target, percent } = syncView(progress, highest)!;
    return [step, height, target, percent].map(String);
  };
  expect("progress", view(0), "2,50,60,40");
  expect("progress never goes back", view(70), "2,70,null,40");
  expect("unknown progress", syncView({ phase: "toString" }, 0), null);
}

function testStatusBar(expect: Expect) {
  const summary = {
    service: { index: 2, total: 5 },
    open: true,
    busy: false,
    networkPending: false,
    scan: null,
    scanning: false,
    scanFailed: false,
    locked: false,
    height: 1000,
    checkpoint: 976,
    current: true,
    finalityPaused: false,
    pending: 1,
  };
  const known = {
    summary,
    service: "reachable" as const,
    serviceText: "Connected",
    position: { index: 2, total: 5 },
    sync: null,
    miner: null,
    inWallet: true,
    switchedTo: null,
  };
  const texts = (change: object) =>
    statusItems({ ...known, ...change })
      .map(({ full, warning }) => full + (warning ? "!" : ""))
      .join(" | ");
  const unreachable = { service: "unreachable" as const, serviceText: "Nobody answers" };
  const mining = { phase: "mining", hashes_per_second: 5, peer_count: 3 };
  const sync = { verified_at: 1, verified_height: 1000 };
  const time = formats.dateTime(1);
  for (const [change, text] of [
    [{}, "Synced · Block 1,000 · Checkpoint 976 | 1 payment pending"],
    [
      { sync, miner: { ...mining, node_height: 1000 } },
      "Synced · Block 1,000 · Checkpoint 976 | 1 payment pending | " +
        `Chain checked · ${time} | Mining · 5 H/s · 3 peers`,
    ],
    [
      { sync: { applied_at: 1, applied_height: 999 }, miner: { ...mining, node_height: 1001 } },
      "Synced · Block 1,000 · Checkpoint 976 | 1 payment pending | " +
        `Last sync · Block 999 · ${time} | Mining · 5 H/s · Block 1,001 · 3 peers`,
    ],
    [{ summary: null, inWallet: false, sync }, `Chain checked · Block 1,000 · ${time} | Connected`],
    [{ service: "not-started" }, "Network not yet launched | 1 payment pending"],
    [unreachable, "Block 1,000 · Checkpoint 976 | 1 payment pending | Nobody answers!"],
    [
      { ...unreachable, miner: { phase: "mining", node_height: 1003 } },
      "Block 1,003 (local node) · Checkpoint 976 | 1 payment pending | Nobody answers! | Mining",
    ],
    [
      { summary: { ...summary, current: false, finalityPaused: true } },
      "Finality paused · Reconnect in Wallet · Block 1,000 · Checkpoint 976! | 1 payment pending",
    ],
    [
      { summary: { ...summary, current: false, scan: [5, 0], scanning: true } },
      "Block 1,000 · Checkpoint 976 | Scanning · 5 / 0 · — · 1 payment pending",
    ],
    [
      { summary: { ...summary, current: false, scan: [5, 10] } },
      "Block 1,000 · Checkpoint 976 | " +
        "Scan paused · 5 / 10 · 50% · Will retry automatically · 1 payment pending!",
    ],
  ] as const) {
    expect(`status bar for ${JSON.stringify(change)}`, texts(change), text);
  }

  const item = (name: string, full: string, short: string) => ({
    name,
    full,
    short,
    warning: false,
  });
  const items = [item("Network", "12345", "1"), item("Wallet service", "1234567", "12")];
  const shown = (width: number) => fittingTexts(items, width, 2, (text) => text.length).join("|");
  expect("wide status bar", shown(14), "12345|1234567");
  expect("tight status bar", shown(13), "12345|12");
  expect("narrow status bar", shown(3), "1|12");
}

export function testFunctions(expect: Expect) {
  testNames(expect);
  testHistory(expect, makeWorld({ all: false }).wallets.shownChain);
  testExport(expect, makeWorld({ all: false }).wallets.shownChain);
  testTables(expect);
  testMining(expect);
  testStatusBar(expect);
}
