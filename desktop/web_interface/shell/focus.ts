export function focusContents(place: HTMLElement) {
  place.querySelector("main")?.focus({ preventScroll: true });
}

// When what had the focus disappears, whoever uses the keyboard goes on in the contents and not at
// the top of the page. Gives what ends this.
export function keepFocus(place: HTMLElement): () => void {
  let last: Node | null = null;
  const note = ({ target }: FocusEvent) => (last = target as Node);
  const watcher = new MutationObserver(() => {
    if (last === null || last.isConnected || document.activeElement !== document.body) return;
    last = null;
    focusContents(place);
  });
  place.addEventListener("focusin", note);
  watcher.observe(place, { childList: true, subtree: true });
  return () => {
    place.removeEventListener("focusin", note);
    watcher.disconnect();
  };
}
