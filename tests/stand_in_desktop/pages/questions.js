// Asks the same question three times.
import { call } from "/backend.js";

export async function run(say) {
  for (let i = 0; i < 3; ++i) say(`answer ${await call("wallet_send")}`);
  await call("wallet_lock");
  say(`answer ${await call("wallet_send")}`);
}
