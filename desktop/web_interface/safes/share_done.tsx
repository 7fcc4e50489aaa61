import { useStore } from "../shell/store";
import { formats } from "../texts/formats";
import type { Vaults } from "./vaults";

// Behind the word that something goes on. Screen readers do not read out every step of it.
export function ShareDone({ vaults }: { vaults: Vaults }) {
  const { shareDone } = useStore(vaults);
  if (shareDone === null) return null;
  return <span aria-live="off"> {formats.percent(shareDone)}</span>;
}
