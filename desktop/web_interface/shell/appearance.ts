import { remember } from "./preferences";
import { Store } from "./store";
import { APPEARANCE_KEY, type Appearance, chosenAppearance, systemIsDark, wear } from "./theme";

export class Theme extends Store<{ appearance: Appearance }> {
  constructor() {
    super({ appearance: chosenAppearance() });
    systemIsDark.addEventListener("change", this.apply);
    this.apply();
  }

  choose(appearance: Appearance) {
    remember(APPEARANCE_KEY, appearance);
    this.set({ appearance });
    this.apply();
  }

  end() {
    systemIsDark.removeEventListener("change", this.apply);
  }

  private readonly apply = () => wear(this.state.appearance);
}
