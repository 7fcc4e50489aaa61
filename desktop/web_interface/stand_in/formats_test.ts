import { searcher, sorted, typeOf } from "../safes/listing";
import { sentenceOf } from "../texts/errors";
import { formatsOf, plainDuv } from "../texts/formats";

const DUV = 100_000_000n;
const MOST_ATOMS = 2n ** 64n - 1n;

const file = (name: string) => ({ id: name, name, is_dir: false, size: 0 });
const folder = (name: string) => ({ ...file(name), is_dir: true });

// Reports a difference between two values, which are compared as texts.
export type Expect = (what: string, actual: unknown, expected: unknown) => void;

export function testFormats(expect: Expect) {
  const english = formatsOf("en-US");
  const german = formatsOf("de-DE");
  const arabic = formatsOf("ar-EG");

  for (const [atoms, unsigned, signed, plain] of [
    [150_000_000n, "1.5", "+1.5", "1.5"],
    [100_000_000n, "1", "+1", "1"],
    [1n, "0.00000001", "+0.00000001", "0.00000001"],
    [-50_000_000n, "-0.5", "-0.5", "-0.5"],
    [50_000_000n, "0.5", "+0.5", "0.5"],
    [0n, "0", "0", "0"],
    [-123_456_700_000_000n, "-1,234,567", "-1,234,567", "-1234567"],
    [
      2n ** 128n - 1n,
      "3,402,823,669,209,384,634,633,746,074,317.68211455",
      "+3,402,823,669,209,384,634,633,746,074,317.68211455",
      "3402823669209384634633746074317.68211455",
    ],
  ] as const) {
    expect(`${atoms} atoms`, english.duv(atoms), unsigned);
    expect(`${atoms} atoms, signed`, english.duv(atoms, true), signed);
    expect(`${atoms} atoms, plain`, plainDuv(atoms), plain);
  }
  expect("German amount", german.duv(1_234_550_000_000n), "12.345,5");
  expect("German amount to type", german.typedDuv(1_234_550_000_000n), "12345,5");
  expect("Arabic amount", arabic.duv(1_234_550_000_000n), "١٢٬٣٤٥٫٥");

  for (const [formats, typed, atoms] of [
    [english, "1.5", 150_000_000n],
    [english, " 0.00000001 ", 1n],
    [english, "184467440737.09551615", MOST_ATOMS],
    [english, "184467440737.09551616", null],
    [english, "0", null],
    [english, "01", null],
    [english, ".5", null],
    [english, "1.", null],
    [english, "1 000", null],
    [english, "1,000", null],
    [english, "1e3", null],
    [english, "-1", null],
    [english, "1.000000001", null],
    [english, "", null],
    [german, "1,5", 150_000_000n],
    [german, "1.5", null],
    [german, "1.500,5", null],
    [arabic, "١٫٥", 150_000_000n],
    [arabic, "1٫5", 150_000_000n],
    [arabic, "1.5", null],
  ] as const) {
    expect(`"${typed}"`, formats.parseDuv(typed, MOST_ATOMS), atoms);
  }
  // The sentence about amounts gives this example, so it must be valid.
  for (const language of ["de-CH", "fa-IR", "fr-FR", "mr-IN"]) {
    const { duv, parseDuv } = formatsOf(language);
    expect(`example in ${language}`, parseDuv(duv(150_000_000n), MOST_ATOMS), 150_000_000n);
  }
  expect(
    "largest batch",
    english.parseDuv(plainDuv(2n ** 128n - 1n), 2n ** 128n - 1n),
    2n ** 128n - 1n,
  );
  expect("one DUV", english.parseDuv("1", MOST_ATOMS), DUV);

  for (const [formats, bytes, text] of [
    [english, 1023, "1,023 B"],
    [english, 1024, "1.0 KB"],
    [english, 1536 * 1024, "1.5 MB"],
    [english, 5 * 1024 ** 4, "5,120.0 GB"],
    [german, 1536, "1,5 KB"],
  ] as const) {
    expect(`${bytes} bytes`, formats.fileSizeText(bytes), text);
  }

  expect("archive.tar.gz", typeOf(file("archive.tar.gz")), "GZ file");
  expect("README", typeOf(file("README")), "File");
  const entries = ["b.txt", "A.txt", "ä.txt"].map(file).concat(folder("z"), folder("a"));
  const names = (search: string, descending: boolean) =>
    searcher(sorted(entries, descending))(search).map(({ name }) => name);
  expect("ascending", names("", false), "a,z,A.txt,ä.txt,b.txt");
  expect("descending", names("", true), "z,a,b.txt,ä.txt,A.txt");
  expect("found", names("TXT", false), "A.txt,ä.txt,b.txt");

  const generic = "The operation could not be completed. Try again.";
  for (const [rejection, sentence] of [
    [{ code: "SAFE_NOT_FOUND", message: "x" }, "Choose the vault file again."],
    [{ code: "SAFE_OPERATION_FAILED", message: "The safe is in use." }, "The safe is in use."],
    [
      { code: "SAFE_OPERATION_FAILED", message: "No space left on device (os error 28)" },
      "The disk is full.",
    ],
    [
      { code: "SAFE_OPERATION_FAILED", message: "Permission denied (os error 13)" },
      "You do not have permission for this file or folder.",
    ],
    [
      { code: "SAFE_OPERATION_FAILED", message: "Input/output error (os error 5)" },
      "The vault operation could not be completed.",
    ],
    [{ code: "SAFE_OPERATION_FAILED" }, "The vault operation could not be completed."],
    [{ code: "WALLET_BACKUP_PASSWORD", message: "Use another one." }, "Use another one."],
    [{ code: "WALLET_LOCKED", message: "x" }, generic],
    [{ code: "toString" }, generic],
    [{ message: "x" }, generic],
    ["SAFE_NOT_FOUND", generic],
    [null, generic],
  ] as const) {
    expect(JSON.stringify(rejection), sentenceOf(rejection), sentence);
  }
}
