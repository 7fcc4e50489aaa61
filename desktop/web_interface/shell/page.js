import { call } from "/backend.js";

const about = document.getElementById("about");

function row(name, value) {
  about.append(
    Object.assign(document.createElement("dt"), { textContent: name }),
    Object.assign(document.createElement("dd"), { textContent: value }),
  );
}

try {
  const build = await call("about_build");
  row("Version", build.version);
  row("Build date", new Date(build.buildEpoch * 1000).toLocaleDateString());
  row("Network", build.publicTestnet ? "Public testnet" : build.developmentChain ? "Local test network" : "Offline");
} catch {
  row("Version", "Unavailable");
}
