import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { MediaKind } from "../../model/media-item";
import { Media, type MediumReader } from "./api";
import { withFilmIndex } from "./film-index";
import { containers } from "./moved";

/**
 * Adds the MIME type to a file without one. Some platforms need the type to play sound, and all browsers need it to
 * show SVG pictures.
 */
function withType(file: File, kind: MediaKind): File {
  if (file.type) return file;
  try {
    return new File([file], file.name, { type: Media.mimeOf(file.name, kind) });
  } catch {
    return file;
  }
}

/**
 * Returns a copy of the item with the new file; null if the file can't be read. Everything known about the old file
 * is removed.
 */
export async function withNewFile(item: MediaItem, given: File): Promise<MediaItem | null> {
  const file = item.kind === "video" ? await withFilmIndex(given).catch(() => given) : given;
  containers.set(file, null);
  const url = URL.createObjectURL(file);
  const known = {
    thumb: undefined,
    audioTrack: undefined,
    begin: undefined,
    peaks: undefined,
    audioFix: undefined,
    soundMarks: undefined,
  };
  const loadedItem: MediaItem = { ...item, ...known, file, url, size: file.size, missing: false };
  if (await Media._probe(loadedItem)) return loadedItem;
  URL.revokeObjectURL(url);
  return null;
}

/** Reads a file as a medium of its own. The id is empty until the import decides to which item the file belongs. */
const readFile = (file: File, kind: MediaKind): Promise<MediaItem | null> =>
  withNewFile(
    { id: "", name: file.name, kind, size: file.size, width: 0, height: 0, duration: 0 },
    withType(file, kind),
  );

/** Number of pictures that are read at the same time. Each one may use a processor core. */
const MAX_PARALLEL_PICTURES = 4;

const isPicture = (file: File): boolean =>
  Media.kindOf(file) === "image" && !App.reg.fileHandlers.first((handler) => handler.test(file));

/**
 * Reads the files of an import. The next pictures are already read while a file is being imported, since most of the
 * time is spent waiting for the browser.
 */
export class FileReaderAhead implements MediumReader {
  readonly #started = new Map<File, Promise<MediaItem | null>>();
  #pictures: File[];

  constructor(files: readonly File[]) {
    this.#pictures = files.filter(isPicture);
  }

  read(file: File, kind: MediaKind): Promise<MediaItem | null> {
    this.#startNext();
    const reading = this.#started.get(file) ?? readFile(file, kind);
    this.#started.delete(file);
    return reading;
  }

  /** Forgets the pictures that were read but not imported, because the import has ended early. */
  stop(): void {
    this.#pictures = [];
    for (const reading of this.#started.values()) {
      void reading.then((item) => item?.url && URL.revokeObjectURL(item.url));
    }
    this.#started.clear();
  }

  #startNext(): void {
    while (this.#started.size < MAX_PARALLEL_PICTURES) {
      const file = this.#pictures.shift();
      if (!file) return;
      // If the user imports the same file twice at once, it becomes two media, each with a URL of its own. Only the
      // first one is read ahead.
      if (!this.#started.has(file)) this.#started.set(file, readFile(file, "image"));
    }
  }
}
