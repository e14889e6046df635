import { App } from "../../core/app";
import { type Bitmap, cropOf, penOf, requireMemory, settle } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { noteStep } from "../../core/movement";
import { unpackBitmap } from "../../core/packed-bitmap";
import type { Layer, LayerRuntime } from "../../core/records";
import { bitmapSize, layToRest, packedOf, readBitmap } from "../../core/resting";
import type { SavedPicture } from "../../core/saved-picture";
import { Renderer } from "../../engine/renderer/api";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { expectedDrawings } from "../expected";
import { redrawIfNeeded } from "../on-show";
import { encodePicture } from "./encode";
import { findPaint, isChanging } from "./paint";
import { PictureFile } from "./picture-file";
import { encodePacked, packFile } from "./rest/converter";
import { hasRoomForLoaded } from "./rest/room";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Resolves when the saved picture was painted into the bitmap; null if nothing is being loaded. */
    loading?: Promise<void> | null;
    /**
     * The saved picture until it is in the bitmap. Stays set if loading fails, and in layers of hidden compositions
     * (`dormant`), which are never shown and have no bitmap.
     */
    savedPicture?: PictureFile;
    /**
     * The bitmap as a PNG file. Encoding is slow and a project may contain hundreds of drawings, so the file is
     * cached until the pixels change. Code that paints must emit "layer:pixels".
     */
    encoded?: PictureFile;
  }
}

/**
 * Number of pictures loaded at the same time. A decoded picture takes megabytes, and a project may contain hundreds.
 */
const MAX_PARALLEL_LOADS = 4;

interface PictureLoad {
  rt: LayerRuntime;
  /** Reads the file. Null once that has begun. */
  read: (() => Promise<unknown>) | null;
  work(): Promise<void>;
}

const waiting: PictureLoad[] = [];
let runningLoaders = 0;

/** Milliseconds after which the order of loading is checked again. The playhead may have moved. */
const REORDER_MS = 500;
let orderedAt = Number.NEGATIVE_INFINITY;

/**
 * Returns the next picture to load. Pictures that are visible at the playhead come first, including those in nested
 * compositions, then those that are visible soon.
 */
function nextPictureLoad(): PictureLoad | undefined {
  if (waiting.length && performance.now() - orderedAt > REORDER_MS) {
    const places = new Map(expectedDrawings().map(({ rt }, i) => [rt, i]));
    const placeOf = ({ rt }: PictureLoad) => places.get(rt) ?? places.size;
    waiting.sort((a, b) => placeOf(a) - placeOf(b));
    orderedAt = performance.now();
  }
  return waiting.shift();
}

function read(load: PictureLoad): Promise<unknown> | undefined {
  const work = load.read;
  load.read = null;
  return work?.();
}

let isReadingAhead = false;

/**
 * Reads the files of all waiting pictures, one after the other. They must be read soon, because the user may overwrite
 * the project file from which they come. Reading hundreds of files at once would block the page.
 */
async function readAhead(): Promise<void> {
  if (isReadingAhead) return;
  isReadingAhead = true;
  const findUnread = () => waiting.find((load) => load.read);
  for (let next = findUnread(); next; next = findUnread()) await read(next)?.catch(() => {});
  isReadingAhead = false;
}

/** Drawings whose saved pictures couldn't be read. */
const unreadableDrawings = new Set<LayerRuntime>();

/** Tells the user about all unreadable drawings at once. Leaves out those of a project that was closed meanwhile. */
function tellUnreadable(): void {
  const names = Project.allLayers().flatMap(({ name, rt }) =>
    unreadableDrawings.has(rt) ? [`"${name}"`] : [],
  );
  unreadableDrawings.clear();
  if (!names.length) return;
  const list = names.join(", ");
  UI.toast(`Không đọc được hình của lớp vẽ ${list}. Hình đã lưu vẫn được giữ trong dự án.`, "warn");
}

async function loadWaitingPictures(): Promise<void> {
  runningLoaders++;
  // First let the code that opens the project finish. Only then is it known which drawings are visible and must be
  // loaded first.
  await Promise.resolve();
  for (let next = nextPictureLoad(); next; next = nextPictureLoad()) {
    void read(next);
    await next.work();
    void readAhead();
    noteStep();
  }
  runningLoaders--;
  if (!runningLoaders) tellUnreadable();
}

function inTurn({ work, ...load }: PictureLoad): Promise<void> {
  return new Promise((done) => {
    waiting.push({ ...load, work: () => work().then(done) });
    orderedAt = Number.NEGATIVE_INFINITY;
    if (runningLoaders < MAX_PARALLEL_LOADS) void loadWaitingPictures();
  });
}

/**
 * Discards the cached PNG file of a drawing. Searches all compositions, because layers in two of them may have the
 * same id.
 */
function forgetFile(layerId: string): void {
  for (const { id, rt } of Project.allLayers()) if (id === layerId) rt.encoded = undefined;
}

App.on("layer:pixels", ({ id }) => forgetFile(id));
App.on("history:changed", () => {
  // Some edits change a drawing without emitting "layer:pixels". Discard its cached PNG file after these edits too.
  const painted = History.undoStack.at(-1)?.pixLayer;
  if (painted) forgetFile(painted);
});

/** Call this after every change of a bitmap. Redraws the layer and updates everything made from its pixels. */
export function pixelsChanged({ id }: Pick<Layer, "id">, box?: Box): void {
  Renderer.request();
  App.emit("layer:pixels", { id, box });
}

/** Whether the drawing is certainly empty, because nothing has used its bitmap yet. */
export const isUntouched = (rt: LayerRuntime): boolean => packedOf(rt)?.box === null;

/** Paints a loaded picture below everything that the bitmap contains already. */
async function paintBelow(rt: LayerRuntime, file: Blob): Promise<void> {
  const picture = await createImageBitmap(file);
  const bitmap = rt.canvas!;
  const pen = penOf(bitmap);
  requireMemory(pen);
  pen.save();
  pen.globalCompositeOperation = "destination-over";
  pen.drawImage(picture, 0, 0);
  pen.restore();
  // Make the browser draw the loaded picture into the layer's bitmap now. Otherwise it would keep both in memory.
  settle(bitmap);
  picture.close();
}

/**
 * Puts a loaded picture into the drawing. If there is no room for the bitmaps of all drawings, only the compressed
 * pixels are kept, and the drawing gets a bitmap when it is needed.
 */
async function addLoadedPicture(rt: LayerRuntime, file: Blob): Promise<void> {
  const { width, height } = bitmapSize(rt)!;
  const mayStayCompressed = isUntouched(rt) && !hasRoomForLoaded();
  const packed = mayStayCompressed ? await packFile(file, width, height).catch(() => null) : null;
  const size = bitmapSize(rt)!;
  if (packed && isUntouched(rt) && size.width === width && size.height === height) layToRest(rt, packed);
  else await paintBelow(rt, file);
}

/**
 * Loads a drawing's saved picture into the layer's bitmap. Strokes that the user has painted while the picture was
 * loading stay on top. `blank`: whether the bitmap is still empty. In a hidden composition (`dormant`), the file is
 * only read, because the layer is never shown.
 *
 * Only uses the layer's runtime data (`rt`), because undo replaces the layer object itself.
 */
export function restorePicture({ id, rt }: Layer, picture: PictureFile, blank = true): void {
  rt.savedPicture = picture;
  rt.encoded = picture;
  const load = async () => {
    const file = await picture.file();
    if (rt.dormant) return;
    await addLoadedPicture(rt, file);
    rt.savedPicture = undefined;
    rt.loading = null;
    // If the bitmap contains only the loaded picture, the next save can write the loaded file again instead of encoding
    // the bitmap.
    const isFileReusable = blank && rt.encoded === picture && file.type === "image/png";
    redrawIfNeeded(rt);
    App.emit("layer:pixels", { id });
    findPaint(rt);
    rt.encoded = isFileReusable ? picture : undefined;
  };
  const work = async () => {
    await load().catch(() => unreadableDrawings.add(rt));
    rt.loading = null;
  };
  rt.loading = inTurn({ rt, read: () => picture.file(), work });
}

function isBlank(rt: LayerRuntime): boolean {
  const packed = packedOf(rt);
  if (packed) return !packed.box;
  const { width, height } = rt.canvas!;
  const { data } = penOf(rt.canvas!).getImageData(0, 0, width, height);
  return !new Uint32Array(data.buffer).some(Boolean);
}

function asText(bitmap: Bitmap | ImageBitmap): string {
  const page = document.createElement("canvas");
  page.width = bitmap.width;
  page.height = bitmap.height;
  page.getContext("2d")!.drawImage(bitmap, 0, 0);
  return page.toDataURL("image/png");
}

/** Returns the drawing's bitmap as it is now. It is encoded as soon as the file is requested. */
function newPictureFile(rt: LayerRuntime): PictureFile {
  const packed = packedOf(rt);
  if (packed)
    return new PictureFile(
      () => encodePacked(packed),
      () => asText(unpackBitmap(packed)),
    );
  let copy: ImageBitmap | undefined;
  const copying = createImageBitmap(readBitmap(rt)!).then((made) => {
    copy = made;
    return made;
  });
  const file = async () => {
    const encoded = await encodePicture(await copying);
    copy?.close();
    return encoded;
  };
  return new PictureFile(file, () => (copy ? asText(copy) : ""));
}

/** Returns the drawing's bitmap as a file, which is cached until the pixels change. */
const cachedPictureFile = (rt: LayerRuntime): PictureFile => (rt.encoded ??= newPictureFile(rt));

/**
 * Returns the drawing's saved picture if it hasn't been loaded into the bitmap yet. The bitmap is still empty then, so
 * the project must be saved with this picture. Drawings in hidden compositions (`dormant`) never load theirs.
 */
const pictureNotYetLoaded = (rt: LayerRuntime): PictureFile | null =>
  rt.savedPicture && (rt.dormant || isBlank(rt)) ? rt.savedPicture : null;

/**
 * Returns the picture to save: the saved picture if the bitmap doesn't contain it yet, otherwise what the drawing shows
 * now. As long as the picture stays unchanged, the same object is returned.
 */
export function pictureToSave(rt: LayerRuntime): SavedPicture {
  const known = pictureNotYetLoaded(rt) ?? (rt.savedPicture ? null : rt.encoded);
  if (known) return known;
  return {
    file: () => (rt.savedPicture ? newPictureFile(rt) : cachedPictureFile(rt)).file(),
    toJSON: () => asText(readBitmap(rt)!),
  };
}

/** Paints a picture on another one. If the lower one can't be read, only the upper one remains. */
async function joined(lower: PictureFile, upper: PictureFile): Promise<Blob> {
  const top = await createImageBitmap(await upper.file());
  const bitmap = cropOf(top);
  const below = await lower
    .file()
    .then(createImageBitmap)
    .catch(() => null);
  const pen = penOf(bitmap);
  pen.globalCompositeOperation = "destination-over";
  if (below) pen.drawImage(below, 0, 0);
  return encodePicture(bitmap);
}

/**
 * Returns what the drawing shows now as a picture file. Copies of the layer that are only kept to restore it later need
 * this file, because they have no bitmap.
 */
export function pictureToKeep(layer: Layer): PictureFile {
  const { rt } = layer;
  const known = pictureNotYetLoaded(rt);
  if (known || !rt.savedPicture)
    return known ?? (isChanging(layer) ? newPictureFile(rt) : cachedPictureFile(rt));
  // The user has painted while the saved picture was loading.
  const [lower, upper] = [rt.savedPicture, newPictureFile(rt)];
  return new PictureFile(
    () => joined(lower, upper),
    () => upper.toJSON(),
  );
}
