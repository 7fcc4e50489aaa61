import { remembered } from "./preferences";

export const APPEARANCE_KEY = "korvane.appearance";
export const APPEARANCES = ["system", "light", "dark"] as const;
export type Appearance = (typeof APPEARANCES)[number];

export const systemIsDark = matchMedia("(prefers-color-scheme: dark)");

export function chosenAppearance(): Appearance {
  const stored = remembered(APPEARANCE_KEY);
  return APPEARANCES.find((appearance) => appearance === stored) ?? "system";
}

export function wear(appearance: Appearance) {
  const system = systemIsDark.matches ? "dark" : "light";
  document.documentElement.dataset.theme = appearance === "system" ? system : appearance;
}
