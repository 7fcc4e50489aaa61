import { call } from "/backend.js";

const [page, value] = await call("local_messages");
const { run } = await import(`/${page}.js`);
const say = (text) => call("acknowledge_local_message", { id: text });
try {
  await run(say, value);
} catch (error) {
  say(`broken: ${error?.code ?? error}`);
}
