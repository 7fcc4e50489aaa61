// The interface with a stand-in for the application behind it. It runs in the laboratory's window,
// and in any browser: there "?all" in the address also shows what releases hide.

import { application } from "../shell/backend";
import { show } from "../shell/page";
import { walk, Wishes } from "./walk";
import { makeWorld } from "./world";

const wishes: Wishes = application
  ? await application.call("laboratory_wishes")
  : {
      all: location.search === "?all",
      walks: false,
      pictures: false,
      refusals: [],
      phases: [],
      sharedLetters: 0,
    };
const place = document.getElementById("root")!;
if (application !== null && wishes.walks) {
  await walk(place, application, wishes);
} else {
  show(place, makeWorld(wishes).backend);
}
