import { controls, isVisible, nameOf } from "./visitor";

const describe = (element: Element) =>
  `<${element.tagName.toLowerCase()} class="${element.className}"> "${nameOf(element).slice(0, 60)}"`;

// A text that is shortened on purpose is whole in its tooltip.
function isCut(element: HTMLElement): boolean {
  const style = getComputedStyle(element);
  const wide = element.scrollWidth > element.clientWidth + 1 && style.overflowX === "hidden";
  const high = element.scrollHeight > element.clientHeight + 1 && style.overflowY === "hidden";
  if (!wide && !high) return false;
  return !(style.textOverflow === "ellipsis" && element.closest("[title]"));
}

function hasText(element: Element): boolean {
  return [...element.childNodes].some(
    (node) => node.nodeType === Node.TEXT_NODE && node.textContent!.trim() !== "",
  );
}

// Whether it lies in something that the user can scroll sideways.
function scrollsSideways(element: Element): boolean {
  for (let outer = element.parentElement; outer; outer = outer.parentElement) {
    const { overflowX } = getComputedStyle(outer);
    if (overflowX === "auto" || overflowX === "scroll") return true;
  }
  return false;
}

// What is wrong with the page as it is now.
export function complaints(): string[] {
  const found: string[] = [];
  const shown = document.querySelectorAll<HTMLElement>("#root *");
  for (const element of shown) {
    if (!isVisible(element) || element.closest(".announcement, .skip, svg")) continue;
    if (isCut(element)) found.push(`text is cut off in ${describe(element)}`);
    if (!hasText(element) || scrollsSideways(element)) continue;
    const { left, right } = element.getBoundingClientRect();
    if (left < -1 || right > innerWidth + 1) {
      found.push(`${describe(element)} reaches out of the window`);
    }
  }
  for (const message of document.querySelectorAll(".message-line")) {
    if (message.scrollHeight > message.clientHeight + 1) {
      found.push(`${describe(message)} does not hold its text`);
    }
  }
  for (const fact of document.querySelectorAll("dt, dd")) {
    if (!fact.closest("dl")) found.push(`${describe(fact)} belongs to no list`);
  }
  for (const control of controls()) {
    if (nameOf(control) === "" && control.tabIndex >= 0) {
      found.push(`${describe(control)} has no name`);
    }
  }
  if (document.documentElement.scrollWidth > innerWidth + 1)
    found.push("the page scrolls sideways");
  return found;
}
