import { useStore } from "../shell/store";
import { formats } from "../texts/formats";
import type { Vaults } from "./vaults";

// The progress of slow work, shown behind "Working...". Screen readers do not read every step
// aloud.
export function ShareDone({ vaults }: { vaults: Vaults }) {
  const { shareDone } = useStore(vaults);
  if (shareDone === null) return null;
  return <span aria-live="off"> {formats.percent(shareDone)}</span>;
}
