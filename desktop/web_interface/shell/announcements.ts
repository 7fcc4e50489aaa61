const PLACES = "[role=status], [role=alert]";
// Whoever wants to hear it can go there, or it goes on and on.
const UNSAID = "button, textarea, [tabindex], [aria-hidden], [aria-live=off]";
const PAUSE = 200; // milliseconds; what has gone by then needs no word
const SAID_WITHIN = 100;

function textOf(place: Element): string {
  const texts: string[] = [];
  const walker = document.createTreeWalker(place, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const { parentElement, textContent } = walker.currentNode;
    const unsaid = parentElement!.closest(UNSAID);
    if (!unsaid || !place.contains(unsaid)) texts.push(textContent!);
  }
  return texts.join(" ").replace(/\s+/g, " ").trim();
}

// Screen readers hear nothing that changes in this web view. The window has them say what becomes the
// title of the page, which nobody sees. Gives what ends this.
export function announceNews(root: HTMLElement): () => void {
  const known = new WeakMap<Element, string>();
  const news = () => {
    const texts = new Set<string>();
    for (const place of root.querySelectorAll(PLACES)) {
      if (!(place as any).checkVisibility()) continue; // it is folded up
      const text = textOf(place);
      const words = text.replace(/\d+/g, ""); // a number that goes on is no news
      if (words !== known.get(place) && text !== "") texts.add(text);
      known.set(place, words);
    }
    return [...texts].join(" ");
  };
  news(); // what is there from the beginning is none
  const { title } = document;
  let timer = 0;
  let refusal = ""; // of a field that keeps its form from being sent
  const tell = () => {
    timer = 0;
    const text = `${refusal} ${news()}`.trim();
    refusal = "";
    if (text === "") return;
    document.title = text;
    setTimeout(() => (document.title = title), SAID_WITHIN); // at once, nobody would hear of either
  };
  const tellSoon = () => void (timer ||= window.setTimeout(tell, PAUSE));
  const refuse = ({ target }: Event) => {
    refusal ||= (target as HTMLInputElement).validationMessage;
    tellSoon();
  };
  // Whoever tries the same again hears again why it does not go.
  const tryAgain = ({ target }: Event) => {
    const form = (target as Element).closest("form");
    form?.querySelectorAll("[role=alert]").forEach((place) => known.delete(place));
    tellSoon();
  };
  const watcher = new MutationObserver(tellSoon);
  watcher.observe(root, { childList: true, characterData: true, subtree: true });
  root.addEventListener("invalid", refuse, true);
  for (const attempt of ["submit", "paste"]) root.addEventListener(attempt, tryAgain, true);
  return () => {
    watcher.disconnect();
    root.removeEventListener("invalid", refuse, true);
    for (const attempt of ["submit", "paste"]) root.removeEventListener(attempt, tryAgain, true);
    clearTimeout(timer);
    document.title = title;
  };
}
