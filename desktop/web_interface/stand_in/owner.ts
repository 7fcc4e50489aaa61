import type { DeviceStatus } from "../safes/approval_device";
import type { OwnerAlert } from "../shell/messages";
import { Commands, refuse } from "./backend";

const OWNER = "5e1f".repeat(16);
const DEVICE = "a07c".repeat(16);

// The owner identity and the approval device on this computer.
export class Owner {
  unlocked = false;
  alerts: OwnerAlert[];
  device: DeviceStatus = { address: null, identifier: null, enrolled: false, ledger: null };

  constructor(now: number) {
    this.alerts = [{ id: "91c2".repeat(8), receivedAt: now - 86_400, unread: true }];
  }

  commands(): Commands {
    return {
      online_recovery_available: () => true,
      owner_prepare: () => (this.unlocked = true),
      owner_identifier: () => (this.unlocked ? OWNER : refuse("OWNER_UNAVAILABLE")),
      owner_show_recovery: () => refuse("OWNER_UNAVAILABLE"),
      owner_alerts: () => (this.unlocked ? this.alerts : null),
      owner_acknowledge_alert: ({ id }) => {
        this.alerts = this.alerts.map((alert) =>
          alert.id === id ? { ...alert, unread: false } : alert,
        );
      },
      releaser_status: () => this.device,
      releaser_set_running: ({ enabled }) =>
        (this.device = enabled
          ? { address: "127.0.0.1:41877", identifier: DEVICE, enrolled: false, ledger: null }
          : { address: null, identifier: null, enrolled: false, ledger: null }),
      releaser_authorize: ({ allowance }) => {
        const ledger = { state: "active" as const, remaining: allowance, allowance };
        this.device = { ...this.device, enrolled: true, ledger };
        return true;
      },
      releaser_verify: ({ identifier }) => {
        if (identifier !== DEVICE) refuse("RELEASER_IDENTITY");
      },
    };
  }
}
