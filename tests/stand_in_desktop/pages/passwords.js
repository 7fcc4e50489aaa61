// Creates safes, whose passwords the user types.
import { call } from "/backend.js";

export async function run(say) {
  say(`first ${(await call("safe_create", { name: "first" })).name}`);
  say(`second ${await call("safe_create", { name: "second" })}`);
}
