// The way from the page to the application.

const channel = window.webkit?.messageHandlers?.korvane;

export const inShell = channel !== undefined;

// Resolves to the command's reply. Rejects with an object { code, message }, or with a bare text.
export async function call(command, args = {}) {
  const answer = await channel.postMessage([command, JSON.stringify(args)]);
  if ("error" in answer) throw answer.error;
  return answer.value;
}

// Calls `heard` with the value of each event of this name. Resolves, once events can arrive, to a
// function that ends it.
export async function listen(event, heard) {
  const handler = ({ detail }) => heard(detail);
  addEventListener(`korvane:${event}`, handler);
  await call("plugin:event|listen", { event });
  return () => {
    removeEventListener(`korvane:${event}`, handler);
    return call("plugin:event|unlisten", { event });
  };
}
