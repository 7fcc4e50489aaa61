// Puts a file into a safe and takes it out again.
import { call } from "/backend.js";

export async function run(say) {
  const { sessionId } = await call("safe_create", { name: "mine" });
  const { stored } = await call("safe_import", { sessionId });
  say(`imported ${stored}`);
  const [file] = await call("safe_list", { sessionId });
  say(`exported ${await call("safe_export", { sessionId, entryId: file.id })}`);
}
