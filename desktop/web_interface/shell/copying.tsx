import { useState } from "react";
import { IconButton } from "./controls";

interface Words {
  copied?: string;
  failed?: string;
}

// Puts a text where other programs can get it. Gives what there is to say about it.
export function useCopying({ copied = "", failed = "" }: Words, onCopied?: (text: string) => void) {
  const [told, setTold] = useState("");
  const copy = async (text: string) => {
    try {
      await navigator.clipboard.writeText(text);
      setTold(copied);
      onCopied?.(text);
    } catch {
      setTold(failed);
    }
  };
  return [told, copy] as const;
}

// A text of which nobody wants to type a single letter.
export function Copyable({
  text,
  shown = text,
  name,
  words,
}: {
  text: string;
  shown?: string;
  name: string;
  words: Words;
}) {
  const [told, copy] = useCopying(words);
  return (
    <>
      <div className="copyable">
        <p className="identifier">{shown}</p>
        <IconButton icon="copy" name={name} onClick={() => copy(text)} />
      </div>
      {told && (
        <span className="note" role="status">
          {told}
        </span>
      )}
    </>
  );
}
