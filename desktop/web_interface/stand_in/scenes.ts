import { fill, pause, press, see, seeGone } from "./visitor";
import type { World } from "./world";

export interface Scene {
  name: string;
  all?: boolean; // shows what releases hide
  prepare?: (world: World) => unknown;
  visit: (world: World) => Promise<unknown>;
}

const DEVICE = "a07c".repeat(16);

export async function openVault(name = "Family papers", { safes }: World) {
  safes.chosen.safe = safes.safes.find((safe) => safe.name === name)!;
  await press("Open existing vault");
  await press("Choose vault");
  await see("Lock vault");
  await seeGone("Working...");
}

// As it is after a while: four were opened, one of them is open.
export async function openAll(world: World) {
  const { safes } = world.safes;
  for (const { name } of [...safes].reverse()) await openVault(name, world);
  await see("14 files");
}

const SAFES: Scene[] = [
  { name: "vault-first-use", visit: () => see("No vault selected") },
  {
    name: "vault-open",
    async visit(world) {
      await openAll(world);
      await press("Deed of purchase.pdf");
      await see("DETAILS");
    },
  },
  {
    name: "vault-folder",
    async visit(world) {
      await openAll(world);
      await press("Contracts");
      await see("Telephone.pdf");
    },
  },
  {
    name: "vault-search",
    async visit(world) {
      await openAll(world);
      await fill("Search this folder", "pass");
      await see("2 items");
    },
  },
  {
    name: "vault-empty",
    async visit(world) {
      await openAll(world);
      await press("Tax records Locked");
      await press("Open vault");
      await see("This folder is empty");
    },
  },
  {
    name: "vault-imported",
    async visit(world) {
      await openAll(world);
      await press("Import files");
      await see("3 files imported.");
    },
  },
  {
    name: "vault-refused",
    prepare: ({ backend }) =>
      backend.faults.set("safe_import", { refuses: { code: "SAFE_OPERATION_FAILED" } }),
    async visit(world) {
      await openAll(world);
      await press("Import files");
      await see("The vault operation could not be completed.");
    },
  },
  {
    name: "vault-long-name",
    async visit(world) {
      const name = "Everything that the notary sent about the house in the old town, 1998 to 2026";
      world.safes.safes[0].name = name;
      await openVault(name, world);
    },
  },
  {
    name: "vault-locked",
    async visit(world) {
      await openAll(world);
      await press("Lock vault");
      await see("Vault locked.");
      await press("Dismiss message");
      await pause(500); // the door shuts
    },
  },
  {
    name: "vault-create",
    async visit() {
      await press("Create vault");
      await fill("Vault name", "Travel");
    },
  },
  {
    name: "vault-create-busy",
    prepare: ({ backend }) => backend.faults.set("safe_create", "silent"),
    async visit() {
      await press("Create vault");
      await fill("Vault name", "Travel");
      await press("Create vault");
      await see("Working...");
    },
  },
  {
    name: "vault-create-refused",
    prepare: ({ backend }) =>
      backend.faults.set("safe_create", { refuses: { code: "NATIVE_PASSWORD_UNAVAILABLE" } }),
    async visit() {
      await press("Create vault");
      await fill("Vault name", "Travel");
      await press("Create vault");
      await see("Native password entry is not available.");
    },
  },
  {
    name: "vault-unlock",
    async visit(world) {
      await openAll(world);
      await press("Photographs Locked");
      await see("Open read-only");
    },
  },
  {
    name: "vault-settings",
    async visit(world) {
      await openAll(world);
      await press("Settings for Family papers");
      await see("Save name");
    },
  },
  {
    name: "vault-new-folder",
    async visit(world) {
      await openAll(world);
      await press("New folder");
      await see("Create folder");
    },
  },
  {
    name: "vault-export",
    async visit(world) {
      await openAll(world);
      await press("Deed of purchase.pdf");
      await press("Export selected file");
      await see("The exported copy will be unencrypted.");
    },
  },
];

const OTHER_SAFES: Scene[] = [
  {
    name: "controlled-create",
    all: true,
    async visit() {
      await press("Create vault");
      await fill("Vault type", "controlled");
      await fill("Vault name", "Contracts");
    },
  },
  {
    name: "controlled-device",
    all: true,
    async visit() {
      await press("Create vault");
      await fill("Vault type", "controlled");
      await fill("Vault name", "Contracts");
      await press("Continue");
      await see("Owner identifier:");
    },
  },
  {
    name: "fixed-open",
    all: true,
    async visit() {
      await press("Create vault");
      await fill("Vault type", "fixed");
      await fill("Vault name", "Noise");
      await press("Create vault");
      await see("Add or replace decoy file");
    },
  },
  {
    name: "device-off",
    all: true,
    async visit() {
      await press("Recovery & release");
      await see("Run as an approval device");
    },
  },
  {
    name: "device-running",
    all: true,
    async visit() {
      await press("Recovery & release");
      await press("Run as an approval device");
      await see("No enrolled vaults");
    },
  },
  {
    name: "device-enrolled",
    all: true,
    async visit() {
      await press("Recovery & release");
      await press("Run as an approval device");
      await see("No enrolled vaults");
      await fill("Owner identifier", DEVICE);
      await press("Allow enrollment");
      await see("2 attempts remaining");
    },
  },
];

const FRAME: Scene[] = [
  {
    name: "settings",
    async visit(world) {
      await openAll(world);
      await press("Settings");
      await see("Korvane is up to date.");
    },
  },
  {
    name: "settings-open",
    async visit() {
      await press("Settings");
      await press("Advanced settings");
      await press("Set up router access automatically");
      await see("Restart the local node to apply your changes.");
      await press("About Korvane");
    },
  },
  {
    name: "settings-update",
    prepare: ({ node }) => {
      const notes = "Folders open faster.\nThe miner says why it has paused.";
      const release = { releaseId: "7", version: "0.2.0", sizeBytes: 48_200_113, notes };
      node.update = { state: "available", miningBlocked: true, release };
    },
    async visit() {
      await see("An update is required to mine.");
      await press("Review update");
      await see("Release notes");
    },
  },
  {
    name: "settings-alone",
    prepare: ({ backend }) => {
      for (const command of Object.keys(backend.commands)) {
        backend.faults.set(command, { refuses: `Command ${command} not found` });
      }
    },
    async visit() {
      await press("Settings");
      await see("This app does not install updates.");
    },
  },
  {
    name: "messages",
    prepare: ({ node }) => (node.update = { state: "available", miningBlocked: false }),
    async visit() {
      await press("Messages (2 unread)");
      await press("System");
      await seeGone("No messages");
    },
  },
  {
    name: "messages-detail",
    async visit() {
      await press("Messages (2 unread)");
      await press("System");
      await seeGone("No messages");
      document.querySelector<HTMLElement>(".message-list button")!.click();
      await see("Alert ID");
    },
  },
  {
    name: "messages-owner",
    all: true,
    async visit() {
      await press("Messages (2 unread)");
      await see("Unlock your owner identity to see alerts.");
    },
  },
];

export const SCENES = [...SAFES, ...OTHER_SAFES, ...FRAME];
