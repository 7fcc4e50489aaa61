import type { Backend } from "../shell/backend";
import { show } from "../shell/page";
import { texts } from "../texts/catalogue";
import { sentenceOf } from "../texts/errors";
import { complaints } from "./checks";
import { TRIALS, untried } from "./faults";
import { testFormats } from "./formats_test";
import { testFunctions } from "./views_test";
import { Scene, SCENES } from "./scenes";
import { pause, until } from "./visitor";
import { makeWorld, World } from "./world";

const ANSWERS_AFTER = 10; // milliseconds, so that nothing relies on answers that are there at once
const SIZES = [
  [1000, 680],
  [360, 500],
] as const;

// Goes through every scene, looks at it in each form, and tells the laboratory. It takes the
// pictures and says what is wrong.
export async function walk(
  place: HTMLElement,
  laboratory: Backend,
  { pictures, refusals }: { pictures: boolean; refusals: object[] },
) {
  const errors: string[] = [];
  addEventListener("error", ({ message }) => errors.push(message));
  addEventListener("unhandledrejection", ({ reason }) => errors.push(`unhandled: ${reason}`));
  const logged = console.error;
  console.error = (...words) => {
    errors.push(words.join(" "));
    logged(...words);
  };

  // As newer web views do.
  const scroll = window.scrollTo.bind(window) as (x: number, y: number) => void;
  window.scrollTo = ((x: number, y: number) => Promise.resolve(scroll(x, y))) as never;

  const still = document.head.appendChild(document.createElement("style"));
  still.textContent = "* { transition: none !important }";
  const resize = async ([width, height]: readonly [number, number]) => {
    await laboratory.call("laboratory_resize", { width, height });
    await until("the new size", () => innerWidth === width);
    await pause(20);
  };

  const expect = (what: string, actual: unknown, expected: unknown) => {
    const [is, should] = [actual, expected].map(String);
    if (is === should) return;
    void laboratory.call("laboratory_complaint", { text: `${what} is "${is}", not "${should}"` });
  };
  testFormats(expect);
  testFunctions(expect);
  const unexplained = refusals.filter((refusal) => sentenceOf(refusal) === texts.genericError);
  expect("refusals without a sentence", JSON.stringify(unexplained), "[]");
  expect("what was never refused", untried(makeWorld({ all: true })), "");

  // Shows the page anew and does something with it.
  const attempt = async (
    { name, all = false, prepare, show: showOther }: Omit<Scene, "visit">,
    visit: (world: World, complain: (text: string) => Promise<unknown>) => Promise<unknown>,
  ) => {
    const complain = (text: string) =>
      laboratory.call("laboratory_complaint", { text: `${name}: ${text}` });
    localStorage.clear();
    const world = makeWorld({ all, delay: ANSWERS_AFTER });
    prepare?.(world);
    const leave = showOther ? showOther(place) : show(place, world.backend);
    await visit(world, complain).catch((error) => complain(String(error)));
    leave();
    for (const text of errors.splice(0)) await complain(text);
  };

  for (const trial of TRIALS) await attempt(trial, trial.run);
  for (const scene of SCENES) {
    await resize(SIZES[0]);
    await attempt(scene, async (world, complain) => {
      await scene.visit(world);
      for (const size of SIZES) {
        await resize(size);
        for (const text of complaints()) await complain(`${innerWidth} wide: ${text}`);
        for (const theme of pictures ? ["light", "dark"] : []) {
          document.documentElement.dataset.theme = theme;
          await pause(30); // images of the theme are read
          const wide = size === SIZES[0] ? "" : "-narrow";
          const file = `${scene.name}${wide}-${theme}.png`;
          await laboratory.call("laboratory_picture", { file });
        }
      }
    });
  }
  await laboratory.call("laboratory_end");
}
