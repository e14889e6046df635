import type { SavedPicture } from "../../core/saved-picture";
import type { StrokeRecord } from "./api";

/**
 * Addresses from which a drawing may load its picture. A project file may come from a stranger, and any other address
 * would contact a foreign server.
 */
const OWN_ADDRESS = /^(data:image\/|blob:)/;

async function fileAt(address: string): Promise<Blob> {
  if (!OWN_ADDRESS.test(address)) throw new Error("Địa chỉ hình không hợp lệ");
  return (await fetch(address)).blob();
}

/**
 * Converts the picture's address to a data URL, which a project file can contain. Object URLs ("blob:") become
 * invalid when the page closes. The request is synchronous, because saving can't wait, but it only reads from memory
 * or from the opened file.
 */
function asDataAddress(address: string): string {
  if (!address.startsWith("blob:")) return address;
  try {
    const request = new XMLHttpRequest();
    request.open("GET", address, false);
    request.overrideMimeType("text/plain; charset=x-user-defined");
    request.send();
    const bytes = Array.from(request.responseText, (char) => String.fromCharCode(char.charCodeAt(0) & 255));
    return `data:image/png;base64,${btoa(bytes.join(""))}`;
  } catch (error) {
    console.warn("Không đọc được hình đã lưu", error);
    return address;
  }
}

function textOf(file: Blob): string {
  const address = URL.createObjectURL(file);
  const text = asDataAddress(address);
  URL.revokeObjectURL(address);
  return text;
}

/**
 * The picture of a drawing at one moment, as a file. It never changes, so all drawings with this picture share the same
 * object. The picture is then read or encoded only once, and saved only once.
 */
export class PictureFile implements SavedPicture {
  /** The strokes of which the picture consists, if the drawing has recorded them. */
  strokes?: readonly StrokeRecord[] | undefined;
  /** Makes the file. Undefined as soon as the file is finished, so that the memory of the bitmap can be freed. */
  #source: { file: () => Promise<Blob>; text: () => string } | undefined;
  #file: Promise<Blob> | undefined;
  #finishedFile: Blob | undefined;

  /**
   * `file` reads or encodes the picture. `text` returns the picture as a data URL, as long as the file isn't finished.
   */
  constructor(file: () => Promise<Blob>, text: () => string) {
    this.#source = { file, text };
  }

  /** Returns the picture as a file. If the picture can't be read or encoded, the next call tries again. */
  file(): Promise<Blob> {
    this.#file ??= this.#make(this.#source!.file());
    return this.#file;
  }

  async #make(file: Promise<Blob>): Promise<Blob> {
    try {
      this.#finishedFile = await file;
      this.#source = undefined;
      return this.#finishedFile;
    } catch (error) {
      this.#file = undefined;
      throw error;
    }
  }

  toJSON(): string {
    return this.#finishedFile ? textOf(this.#finishedFile) : this.#source!.text();
  }
}

/** The pictures of the project that is being opened, by their addresses. */
const openedPictures = new Map<string, PictureFile>();

/**
 * Returns the picture at this address. While a project is being opened, drawings with the same address get the same
 * object.
 */
export function pictureAt(address: string): PictureFile {
  const known = openedPictures.get(address);
  if (known) return known;
  const picture = new PictureFile(
    () => fileAt(address),
    () => asDataAddress(address),
  );
  // Opening a project creates all its layers in one task. After this task, `openedPictures` is no longer needed.
  if (!openedPictures.size) queueMicrotask(() => openedPictures.clear());
  openedPictures.set(address, picture);
  return picture;
}
