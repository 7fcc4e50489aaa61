import { StandIn } from "./backend";
import { Node } from "./node";
import { Owner } from "./owner";
import { Safes } from "./safes";

// A computer on which Korvane has been used for a while. `all`: with what releases hide.
export function makeWorld({ all }: { all: boolean }) {
  const now = Math.floor(Date.now() / 1000);
  const safes = new Safes();
  const owner = new Owner(now);
  const node = new Node(now, all);
  const backend = new StandIn({
    ...safes.commands(),
    ...owner.commands(),
    ...node.commands(),
    wallet_endpoint: () => "http://127.0.0.1:8180",
    wallet_probe_endpoint: () => ({ index: 2, total: 5 }),
    wallet_sync_status: () => ({ verified_at: now, verified_height: 184_220 }),
  });
  return { backend, safes, owner, node };
}

export type World = ReturnType<typeof makeWorld>;
