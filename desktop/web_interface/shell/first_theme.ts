// Runs before anything is painted, which the page's own script does not.
import { chosenAppearance, wear } from "./theme";

wear(chosenAppearance());
