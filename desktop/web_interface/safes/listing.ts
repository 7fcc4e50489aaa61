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

// What is shown of a folder: folders first, whichever way the names are sorted.
export function arrange(entries: Entry[], search: string, descending: boolean): Entry[] {
  const wanted = search.toLocaleLowerCase();
  const direction = descending ? -1 : 1;
  return entries
    .filter(({ name }) => name.toLocaleLowerCase().includes(wanted))
    .sort(
      (a, b) =>
        Number(b.is_dir) - Number(a.is_dir) || direction * formats.collator.compare(a.name, b.name),
    );
}
