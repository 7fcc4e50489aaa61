import { application } from "./backend";
import { show } from "./page";

show(document.getElementById("root")!, application);
