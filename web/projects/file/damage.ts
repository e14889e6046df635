/** Opens what is intact in a partly damaged project file, and tells the user what is damaged. */

import { App } from "../../core/app";
import { someOf } from "../../core/text";
import { util } from "../../core/util";
import { mayRead } from "../../engine/exchange";
import { checksumInWorker } from "../../engine/file-checks";
import { Media } from "../../engine/media/api";
import { currentFile } from "../../engine/media/moved";
import { isImporting } from "../../engine/media/running-import";
import { Zip, type ZipReader } from "../../engine/zip/api";
import { repairByte } from "../../engine/zip/changed-byte";
import type { ProjectJSON } from "../../model/project/api";
import { isProject } from "../../model/project/format/load";
import { UI } from "../../ui/api";
import { ProjectFile, type ProjectTarget } from "./api";
import { checksums } from "./media-entry";
import { type MediumFacts, mediaInFile } from "./on-disk";
import { giveUp } from "./own-files";
import { ASSET, savedLayers } from "./pictures";

/** Removes malformed records from the document's lists. Returns how many were removed. */
export function dropDamaged(json: ProjectJSON): number {
  if (!isProject(json)) return 0;
  let dropped = 0;
  const clean = <T extends object>(owner: T, field: keyof T) => {
    const saved: unknown = owner[field];
    if (saved === undefined) return;
    const all: unknown[] = Array.isArray(saved) ? saved : [saved];
    const whole = Array.isArray(saved) ? all.filter(util.isRecord) : [];
    dropped += all.length - whole.length;
    Object.assign(owner, { [field]: whole });
  };
  clean(json, "media");
  clean(json, "comps");
  for (const comp of [json, ...(json.comps ?? [])]) clean(comp, "layers");
  return dropped;
}

/** A file in a project package: a medium or the picture of a drawing. */
interface Content {
  /** Name of the file inside the package. */
  name: string;
  /** What the file is called in messages to the user. */
  label: string;
  mediaId?: string;
  /** The medium's file when the package was opened. The user may link the medium to another file later. */
  medium?: Blob;
}

/** Lists the files that the document refers to and that its package should contain. */
export function contentsOf(json: ProjectJSON): Content[] {
  const media = (json.media ?? []).map(({ id, name, asset }) => ({
    name: asset ?? "",
    label: `"${name}"`,
    mediaId: id,
  }));
  const pictures = savedLayers(json).map(({ name, data }) => {
    const png = data?.png;
    const asset = typeof png === "string" && png.startsWith(ASSET) ? png.slice(ASSET.length) : "";
    return { name: asset, label: `hình của lớp "${name}"` };
  });
  // Several drawings may have the same picture.
  const byName = new Map([...media, ...pictures].toReversed().map((one) => [one.name, one]));
  return [...byName.values()].filter(({ name }) => name).toReversed();
}

/** Warns the user about files that the package lacks. Returns true if none is missing. */
export function tellMissing(file: File, zip: ZipReader, contents: readonly Content[]): boolean {
  const missing = contents.filter(({ name }) => !zip.has(name));
  if (!missing.length) return true;
  const what = someOf(missing.map(({ label }) => label));
  UI.toast(`Tệp "${file.name}" bị hỏng, thiếu ${what}. Phần còn lại đã được mở.`, "warn");
  return false;
}

/** Whether an entry of an archive is as it was written. Entries that have no checksum count as intact. */
export async function isIntact(source: File, zip: ZipReader, name: string): Promise<boolean> {
  const { crc = 0, offset = 0, size = 0 } = zip.entries.get(name) ?? {};
  if (!crc) return true;
  const found = await checksumInWorker({ source, from: offset, to: offset + size });
  return found === undefined ? zip.intact(name) : found === crc;
}

/** Documents up to this size (in bytes) are checked in the page, because starting a worker takes longer. */
const MAX_SIZE_IN_PAGE = 4 * 1_048_576;

function isDocument(bytes: Uint8Array): boolean {
  try {
    JSON.parse(new TextDecoder().decode(bytes));
    return true;
  } catch {
    return false;
  }
}

/**
 * Reads a document from an archive. `isIntact` is false if the document was damaged after it was written. A single
 * damaged byte can change a value or make the whole document unreadable, so this function tries to repair it.
 */
export async function readChecked(
  source: File,
  zip: ZipReader,
  name: string,
): Promise<{ text: string; isIntact: boolean }> {
  const { size = 0, crc = 0 } = zip.entries.get(name) ?? {};
  const checking = size > MAX_SIZE_IN_PAGE ? isIntact(source, zip, name) : undefined;
  const text = await zip.text(name);
  if (await (checking ?? zip.intact(name))) return { text, isIntact: true };
  const bytes = await zip.bytes(name);
  const isRepaired = repairByte(bytes, Zip.crcUpdate(0, bytes) ^ crc, isDocument);
  return { text: isRepaired ? new TextDecoder().decode(bytes) : text, isIntact: false };
}

export function tellDamagedDocument({ name }: File): void {
  UI.toast(`Tệp "${name}" bị hỏng: vài phần của dự án có thể mất hoặc sai. Hãy kiểm tra lại.`, "warn");
}

const RETRY_MS = 1000;

async function untilIdle(): Promise<void> {
  while (ProjectFile.turn() !== "yes" || isImporting())
    await new Promise((done) => setTimeout(done, RETRY_MS));
}

/**
 * Bytes of a medium that are checked at once. Reading a film takes a minute, and a save can't wait for that. So the
 * check of a film pauses between these parts while a project is being saved.
 */
const PART_BYTES = 16 * 1_048_576;

/** Continues a checksum with a part of a medium. A save may replace the medium's file meanwhile. */
async function addToChecksum(before: number, medium: Blob, at: number): Promise<number> {
  await mayRead();
  const file = currentFile(medium);
  const to = Math.min(at + PART_BYTES, file.size);
  try {
    const crc = await checksumInWorker({ source: file, from: at, to, before });
    return crc ?? Zip.crcUpdate(before, new Uint8Array(await file.slice(at, to).arrayBuffer()));
  } catch (error) {
    await mayRead();
    if (currentFile(medium) === file) throw error;
    return addToChecksum(before, medium, at);
  }
}

/** Checks the files of a package that were not read when it was opened, and tells the user which ones are damaged. */
class ContentCheck {
  private readonly mark = App.project.mark;
  private readonly damaged: string[] = [];
  private readonly unchecked: Content[];
  /** Resolves when the latest check of a drawing's picture is finished. */
  private latestPictureCheck = Promise.resolve();

  /** `onDamage` is called after the check has found damaged files and told the user about them. */
  constructor(
    private readonly file: File,
    private readonly zip: ZipReader,
    contents: readonly Content[],
    private readonly onDamage = () => {},
  ) {
    // Contents without a `medium` are pictures of drawings. They come first, because the next save needs them.
    this.unchecked = [
      ...contents.filter(({ medium }) => !medium),
      ...contents.filter(({ medium }) => medium),
    ];
  }

  /** Checks the remaining files one by one for damage, while the user is idle. */
  async run(): Promise<void> {
    while (this.unchecked.length) {
      await untilIdle();
      if (App.project.mark !== this.mark) {
        // The files of a closed project may be in memory, so don't keep them.
        this.unchecked.length = 0;
        return;
      }
      const next = this.unchecked.shift();
      if (!next) break;
      const checked = this.check(next);
      if (!next.medium) this.latestPictureCheck = checked;
      await checked;
    }
    this.report();
  }

  /**
   * Checks the pictures of all drawings now. `onProgress` receives the fraction that is checked. Media are checked
   * later: a save copies them unchanged, so they can still be checked in the new file.
   */
  async finishPictures(onProgress: (fraction: number) => void): Promise<void> {
    const pictures = this.unchecked.filter(({ medium }) => !medium);
    this.unchecked.splice(0, pictures.length);
    let done = 0;
    const check = async (one: Content) => {
      await this.check(one);
      onProgress(++done / pictures.length);
    };
    await Promise.all([this.latestPictureCheck, ...pictures.map(check)]);
    this.report();
  }

  private async check(content: Content): Promise<void> {
    const { name, label, medium } = content;
    // An unreadable file isn't reported here: other code notices as soon as the file is needed.
    const isWhole = medium ? this.isMediumIntact(medium, name) : isIntact(this.file, this.zip, name);
    if (await isWhole.catch(() => true)) return;
    this.damaged.push(label);
    // The user is told about the damage once. Forget the old checksum, so that the next project file gets the checksum
    // of the damaged content and opens without another warning.
    if (medium) checksums.delete(currentFile(medium));
  }

  private async isMediumIntact(medium: Blob, name: string): Promise<boolean> {
    const expected = this.zip.entries.get(name)?.crc;
    if (!expected) return true;
    let crc = 0;
    for (let at = 0; at < medium.size; at += PART_BYTES) {
      await untilIdle();
      if (App.project.mark !== this.mark) return true;
      crc = await addToChecksum(crc, medium, at);
    }
    return crc === expected;
  }

  private report(): void {
    const damaged = this.damaged.splice(0);
    if (!damaged.length || App.project.mark !== this.mark) return;
    UI.toast(`Trong tệp "${this.file.name}" có nội dung bị hỏng: ${someOf(damaged)}.`, "warn");
    this.onDamage();
  }
}

let openFileCheck: ContentCheck | undefined;

/**
 * Checks the files of the package that the user has opened. If one is damaged, the next save asks for a new file,
 * since somebody may still be able to repair the old one.
 */
export function checkOpened(
  file: File,
  zip: ZipReader,
  contents: readonly Content[],
  handle: ProjectTarget | null,
): void {
  // Reuse the package's checksums, so that the next save needn't read the media to calculate them. If a medium is
  // damaged, the new file still gets the old checksum, which reveals the damage when the file is opened.
  const bound = contents.map((one): Content => ({ ...one, medium: Media.get(one.mediaId)?.file }));
  for (const { name, medium } of bound) {
    const crc = zip.entries.get(name)?.crc;
    if (medium && crc) checksums.set(medium, crc);
  }
  const inFile = contents.flatMap(({ name, mediaId }): [string, MediumFacts][] => {
    const entry = zip.entries.get(name);
    return mediaId && entry ? [[mediaId, { size: entry.size, crc: entry.crc }]] : [];
  });
  if (handle) mediaInFile.set(handle, Object.fromEntries(inFile));
  openFileCheck = new ContentCheck(file, zip, bound, () => {
    if (!handle || ProjectFile.handle !== handle) return;
    giveUp(handle);
    void App.Projects?.noteFile?.();
  });
  void openFileCheck.run();
}

/**
 * Finishes checking the drawings' pictures in the open project's file. Call this before a save overwrites the file,
 * because a damaged file must not be overwritten. `onProgress` receives the fraction of the pictures that are checked.
 */
export const finishPictureCheck = async (onProgress: (fraction: number) => void): Promise<void> =>
  openFileCheck?.finishPictures(onProgress);

/** Checks the files of a package whose content was added to the open project or to the library. */
export const checkImported = (file: File, zip: ZipReader, json: ProjectJSON): void =>
  void new ContentCheck(
    file,
    zip,
    contentsOf(json).map(({ name, label }) => ({ name, label })),
  ).run();
