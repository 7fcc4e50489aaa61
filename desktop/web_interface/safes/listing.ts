import type { IconName } from "../icons/icon";
import { texts } from "../texts/catalogue";
import { formats } from "../texts/formats";
import type { Entry } from "./vaults";

const PICTURES = ["bmp", "gif", "heic", "jpeg", "jpg", "png", "svg", "tif", "tiff", "webp"];
const ARCHIVES = ["7z", "bz2", "gz", "rar", "tar", "xz", "zip", "zst"];
const TABLES = ["csv", "numbers", "ods", "xls", "xlsx"];
const WRITINGS = ["doc", "docx", "htm", "html", "md", "odt", "pdf", "rtf", "txt"];

function endingOf({ name }: Entry): string | null {
  const dot = name.lastIndexOf(".");
  return dot < 0 ? null : name.slice(dot + 1);
}

export function typeOf(entry: Entry): string {
  if (entry.is_dir) return texts.folder;
  const ending = endingOf(entry);
  return ending === null ? texts.file : texts.fileType(ending.toUpperCase());
}

export function iconOf(entry: Entry): IconName {
  if (entry.is_dir) return "folder";
  const ending = endingOf(entry)?.toLowerCase() ?? "";
  if (PICTURES.includes(ending)) return "fileImage";
  if (ARCHIVES.includes(ending)) return "fileArchive";
  if (TABLES.includes(ending)) return "fileSpreadsheet";
  return WRITINGS.includes(ending) ? "fileText" : "file";
}

// A folder's entries by their names, folders first whichever way they are sorted.
export function sorted(entries: Entry[], descending: boolean): Entry[] {
  const named = [...entries].sort((a, b) => formats.collator.compare(a.name, b.name));
  if (descending) named.reverse();
  return [...named.filter(({ is_dir }) => is_dir), ...named.filter(({ is_dir }) => !is_dir)];
}

// Returns a function that finds the entries whose names contain a text, in capital or small
// letters. The slow part is done once, and not for each letter that the user types.
export function searcher(entries: Entry[]): (search: string) => Entry[] {
  const names = entries.map(({ name }) => name.toLocaleLowerCase());
  return (search) => {
    const wanted = search.toLocaleLowerCase();
    return entries.filter((_, index) => names[index].includes(wanted));
  };
}
