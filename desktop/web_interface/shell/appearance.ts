import { remember, remembered } from "./preferences";
import { Store } from "./store";

const KEY = "korvane.appearance";
export const APPEARANCES = ["system", "light", "dark"] as const;
export type Appearance = (typeof APPEARANCES)[number];

export class Theme extends Store<{ appearance: Appearance }> {
  private readonly dark = matchMedia("(prefers-color-scheme: dark)");

  constructor() {
    const stored = remembered(KEY);
    super({ appearance: APPEARANCES.find((appearance) => appearance === stored) ?? "system" });
    this.dark.addEventListener("change", this.apply);
    this.apply();
  }

  choose(appearance: Appearance) {
    remember(KEY, appearance);
    this.set({ appearance });
    this.apply();
  }

  end() {
    this.dark.removeEventListener("change", this.apply);
  }

  private readonly apply = () => {
    const { appearance } = this.state;
    const system = this.dark.matches ? "dark" : "light";
    document.documentElement.dataset.theme = appearance === "system" ? system : appearance;
  };
}
