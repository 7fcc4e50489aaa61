import { useSyncExternalStore } from "react";
import { Icon } from "../icons/icon";
import type { Miner } from "../mining/miner";
import { useStore } from "./store";
import { announcement, fittingTexts, StatusItem, statusItems } from "./status_texts";
import type { WalletService } from "./wallet_service";

const NARROW = 900;
const INSET = 24;
const GAP = 24;
const WARNING_MARK = 17;
const canvas = document.createElement("canvas").getContext("2d")!;

function watchWidth(changed: () => void) {
  addEventListener("resize", changed);
  return () => removeEventListener("resize", changed);
}

function textsFor(items: StatusItem[], width: number): string[] {
  if (width < NARROW) return items.map(({ short }) => short);
  const marks = items.filter(({ warning }) => warning).length * WARNING_MARK;
  canvas.font = `11px ${getComputedStyle(document.body).fontFamily}`;
  const widthOf = (text: string) => canvas.measureText(text).width + 1;
  return fittingTexts(items, width - 2 * INSET - marks, GAP, widthOf);
}

export function StatusBar({
  wallet,
  miner,
  inWallet,
}: {
  wallet: WalletService;
  miner: Miner;
  inWallet: boolean;
}) {
  const { summary, sync, switchedTo } = useStore(wallet);
  useStore(miner);
  const width = useSyncExternalStore(watchWidth, () => innerWidth);
  const known = {
    summary,
    sync,
    switchedTo,
    inWallet,
    service: wallet.service,
    serviceText: wallet.text,
    position: wallet.position,
    miner: miner.current,
  };
  const items = statusItems(known);
  const shown = textsFor(items, width);
  return (
    <footer className="status-bar" aria-label="Desktop status">
      {items.map(({ name, full, warning }, index) => (
        <span
          key={name}
          role="group"
          tabIndex={0}
          aria-label={`${name}: ${full}`}
          title={`${name}: ${full}`}
          className={warning ? "warning" : undefined}
        >
          {warning && <Icon name="triangleAlert" />}
          {shown[index]}
        </span>
      ))}
      <span className="announcement" role="status">
        {announcement(known)}
      </span>
    </footer>
  );
}
