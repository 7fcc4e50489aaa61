// If Enter is released in another window, such as one that it has opened, the web view misses this
// and calls the next press a repetition.
let missesRelease = false;
addEventListener("blur", () => (missesRelease = true));

function isHeldEnter({ key, repeat }: KeyboardEvent): boolean {
  if (key !== "Enter") return false;
  const held = repeat && !missesRelease;
  missesRelease = false;
  return held;
}

// Treats a double click as one click, and a held Enter as one press. Otherwise the second one could
// undo the first, or press what this has brought under the pointer or the focus, such as a button
// of the dialog that it has opened. Pages and new lines are exempt: users want several in a row.
export function ignoreRepetition(event: MouseEvent | KeyboardEvent) {
  const repeats = "key" in event ? isHeldEnter(event) : event.detail > 1;
  if (!repeats || (event.target as Element).closest(".pages, textarea")) return;
  event.preventDefault();
  event.stopPropagation();
}
