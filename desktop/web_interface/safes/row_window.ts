import { RefObject, useLayoutEffect, useRef, useState } from "react";

export const ROW_HEIGHT = 28;
const BEYOND = 30; // rows that are there before they are seen, also for the keyboard
const STEP = 10;

interface RowWindow {
  body: RefObject<HTMLTableSectionElement>;
  first: number;
  last: number; // the first one that is not there any more
}

// Which rows of a long table are near enough to be drawn.
export function useRowWindow(count: number): RowWindow {
  const body = useRef<HTMLTableSectionElement>(null);
  const [{ first, last }, setSpan] = useState({ first: 0, last: 2 * BEYOND });
  useLayoutEffect(() => {
    const look = () => {
      const { top } = body.current!.getBoundingClientRect();
      const first = Math.max(0, STEP * Math.floor((-top / ROW_HEIGHT - BEYOND) / STEP));
      const last = STEP * Math.ceil(((innerHeight - top) / ROW_HEIGHT + BEYOND) / STEP);
      setSpan((span) => (span.first === first && span.last === last ? span : { first, last }));
    };
    look();
    addEventListener("scroll", look, true); // of whatever scrolls around it
    addEventListener("resize", look);
    return () => {
      removeEventListener("scroll", look, true);
      removeEventListener("resize", look);
    };
  }, [count]);
  return { body, first: Math.min(first, count), last: Math.min(last, count) };
}
