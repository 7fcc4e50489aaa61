// What happens when the application refuses, is slow, or locks while it works.

import { openAll, openVault } from "./scenes";
import { fill, pause, press, see, seeGone, shows, until } from "./visitor";
import type { World } from "./world";

export interface Trial {
  name: string;
  all?: boolean;
  prepare?: (world: World) => unknown;
  run: (world: World) => Promise<unknown>;
}

const GENERIC = "The operation could not be completed. Try again.";

interface Refusal {
  command: string;
  reach: (world: World) => Promise<unknown>; // does what needs the command
  sentence?: string; // what is said then
  code?: string;
  all?: boolean;
}

async function create(type?: string) {
  await press("Create vault");
  if (type) await fill("Vault type", type);
  await fill("Vault name", "Travel");
  await press(type === "controlled" ? "Continue" : "Create vault");
}

async function startDevice() {
  await press("Recovery & release");
  await press("Run as an approval device");
}

const REFUSALS: Refusal[] = [
  { command: "safe_create", reach: () => create() },
  {
    command: "safe_open",
    async reach() {
      await press("Open existing vault");
      await press("Choose vault");
    },
    code: "STATE_UNAVAILABLE",
    sentence: "Restart the application to continue.",
  },
  {
    command: "safe_unlock",
    async reach(world) {
      await openAll(world);
      await press("Photographs Locked");
      await press("Open vault");
    },
    code: "SAFE_NOT_FOUND",
    sentence: "Choose the vault file again.",
  },
  {
    command: "safe_list",
    async reach() {
      await press("Open existing vault");
      await press("Choose vault");
    },
  },
  {
    command: "safe_import",
    async reach(world) {
      await openAll(world);
      await press("Import files");
    },
  },
  {
    command: "safe_export",
    async reach(world) {
      await openAll(world);
      await press("Recipes");
      await press("Export file");
      await press("Choose destination");
    },
  },
  {
    command: "safe_create_directory",
    async reach(world) {
      await openAll(world);
      await press("New folder");
      await fill("Folder name", "Travel");
      await press("Create folder");
    },
  },
  {
    command: "safe_rename",
    async reach(world) {
      await openAll(world);
      await press("Settings for Photographs");
      await fill("Vault name", "Pictures");
      await press("Save name");
    },
  },
  {
    command: "safe_lock",
    async reach(world) {
      await openVault("Family papers", world);
      await press("Lock vault");
    },
  },
  {
    command: "safe_update_decoy",
    async reach() {
      await create("fixed");
      await press("Add or replace decoy file");
    },
    all: true,
  },
  { command: "owner_prepare", reach: () => create("controlled"), all: true },
  { command: "owner_identifier", reach: () => create("controlled"), all: true },
  { command: "safe_recover", reach: () => press("Recover with three words"), all: true },
  { command: "releaser_status", reach: () => press("Recovery & release"), all: true },
  { command: "releaser_set_running", reach: startDevice, all: true },
  {
    command: "releaser_authorize",
    async reach() {
      await startDevice();
      await fill("Owner identifier", "5e1f".repeat(16));
      await press("Allow enrollment");
    },
    all: true,
  },
  {
    command: "safe_manage_controlled",
    async reach() {
      await press("Recovery & release");
      await press("Refill allowance");
    },
    all: true,
  },
  {
    command: "releaser_verify",
    async reach() {
      await press("Recovery & release");
      await fill("Local address", "127.0.0.1:4100");
      await fill("Approval device identifier", "5e1f".repeat(16));
      await press("Verify approval device");
    },
    all: true,
  },
  {
    command: "desktop_update_check",
    async reach() {
      await press("Settings");
      await press("Check for updates");
    },
    sentence: "Could not complete the update.",
  },
  {
    command: "acknowledge_local_message",
    async reach() {
      await press("Messages (2 unread)");
      await press("System");
      await seeGone("No messages");
      document.querySelector<HTMLElement>(".message-list button")!.click();
      await press("Acknowledge");
    },
    sentence: "Could not complete the message action.",
  },
  {
    command: "local_messages",
    async reach() {
      await press("Messages");
      await press("System");
    },
    sentence: "Local messages are unavailable.",
  },
  {
    command: "owner_alerts",
    reach: () => press("Messages (2 unread)"),
    sentence: "The owner inbox is unavailable.",
    all: true,
  },
];

const refused = ({ command, reach, code = "X", sentence = GENERIC, all }: Refusal): Trial => ({
  name: `${command} is refused`,
  all,
  prepare: ({ backend }) =>
    backend.faults.set(command, { refuses: { code, message: "hidden" } }),
  async run(world) {
    await reach(world);
    await see(sentence);
    await seeGone("Working...");
  },
});

// Makes the next calls of a command wait. Gives what lets them go on.
function slow({ backend }: World, command: string): () => void {
  let goOn = () => {};
  backend.faults.set(command, { slow: new Promise<void>((resolve) => (goOn = resolve)) });
  return goOn;
}

const OVERTAKEN: Trial[] = [
  {
    name: "a vault is locked while files are imported",
    async run(world) {
      await openAll(world);
      const goOn = slow(world, "safe_import");
      await press("Import files");
      await see("Working...");
      world.safes.lock();
      goOn();
      await see("This vault is locked. Open it again.");
      await see("Vault locked");
    },
  },
  {
    name: "an event overtakes the first answer about updates",
    async run(world) {
      world.backend.send("desktop-update-status", { state: "available", miningBlocked: false });
      await see("A Korvane update is available.");
    },
  },
  {
    name: "the approval device stops while it is asked about",
    all: true,
    async run(world) {
      await startDevice();
      await see("No enrolled vaults");
      const asked = world.backend.count("releaser_status");
      const goOn = slow(world, "releaser_status");
      await until("the next question", () => world.backend.count("releaser_status") > asked);
      const running = world.owner.device;
      await press("Run as an approval device");
      await seeGone("No enrolled vaults");
      world.owner.device = running;
      goOn();
      await pause(100);
      if (shows("No enrolled vaults")) throw new Error("an old answer is shown");
    },
  },
];

export const TRIALS = [...REFUSALS.map(refused), ...OVERTAKEN];
