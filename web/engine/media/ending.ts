import { extensionOf } from "../../core/formats";

/** The kinds of files that this program saves. Each kind is recognised by a text at a certain position in the file. */
const SIGNS: [ending: string, at: number, text: string][] = [
  ["kivrel", 0, "PK\x03\x04"],
  ["mp4", 4, "ftyp"],
  ["webm", 0, "\x1aE\xdf\xa3"],
  ["png", 0, "\x89PNG"],
];
const SIGN_BYTES = 8;

/**
 * Adds the extension, such as ".mp4", to a file whose name has none. Some dialogs for saving accept such names, and the
 * browser can't rename files. The first bytes of the file tell the right extension.
 */
export async function withEnding(file: File): Promise<File> {
  if (extensionOf(file.name)) return file;
  const bytes = await file
    .slice(0, SIGN_BYTES)
    .arrayBuffer()
    .catch(() => new ArrayBuffer(0));
  const start = String.fromCharCode(...new Uint8Array(bytes));
  const ending = SIGNS.find(([, at, text]) => start.startsWith(text, at))?.[0];
  if (!ending) return file;
  return new File([file], `${file.name}.${ending}`, { type: file.type, lastModified: file.lastModified });
}
