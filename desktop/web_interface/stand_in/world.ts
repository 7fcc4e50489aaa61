import { StandIn } from "./backend";
import { Node } from "./node";
import { Owner } from "./owner";
import { Safes } from "./safes";
import { Wallets } from "./wallet";

// A computer on which Korvane has been used for a while. `all`: with what releases hide.
export function makeWorld({ all, delay = 0 }: { all: boolean; delay?: number }) {
  const now = Math.floor(Date.now() / 1000);
  const safes = new Safes();
  const owner = new Owner(now);
  const node = new Node(now, all);
  const wallets = new Wallets(now, all);
  const commands = {
    ...safes.commands(),
    ...owner.commands(),
    ...node.commands(),
    ...wallets.commands(),
  };
  const backend = new StandIn(commands, delay);
  return { backend, safes, owner, node, wallets };
}

export type World = ReturnType<typeof makeWorld>;
