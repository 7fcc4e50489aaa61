// Creates a safe, and opens it again after it was loaded anew, while a chooser is open each time.
import { call } from "/backend.js";

export async function run(say) {
  const id = localStorage.getItem("safe");
  const safe = id === null
    ? await call("safe_create", { name: "mine" })
    : await call("safe_unlock", { id, readOnly: false });
  localStorage.setItem("safe", safe.id);
  say(id === null ? "created" : `opened ${safe.name}`);
  call("safe_open", { readOnly: true });
}
