import { useSyncExternalStore } from "react";
import { Icon } from "../icons/icon";
import type { Miner } from "../mining/miner";
import { useStore } from "./store";
import { announcement, statusItems } from "./status_texts";
import type { WalletService } from "./wallet_service";

const NARROW = matchMedia("(max-width: 899px)");

function watchWidth(changed: () => void) {
  NARROW.addEventListener("change", changed);
  return () => NARROW.removeEventListener("change", changed);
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
  const narrow = useSyncExternalStore(watchWidth, () => NARROW.matches);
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
  return (
    <footer className="status-bar" aria-label="Desktop status">
      {statusItems(known).map(({ name, full, short, warning }) => (
        <span
          key={name}
          role="group"
          tabIndex={0}
          aria-label={`${name}: ${full}`}
          title={`${name}: ${full}`}
          className={warning ? "warning" : undefined}
        >
          {warning && <Icon name="triangleAlert" />}
          {narrow ? short : full}
        </span>
      ))}
      <span className="announcement" role="status">
        {announcement(known)}
      </span>
    </footer>
  );
}
