import { App } from "../../core/app";
import { type Bitmap, penOf, requireMemory, settle } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { noteStep } from "../../core/movement";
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
import { findPaint } from "./paint";
import { encodePacked, packFile } from "./rest/converter";
import { hasRoomForLoaded } from "./rest/room";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Resolves when the saved picture was painted into the bitmap; null if nothing is being loaded. */
    loading?: Promise<void> | null;
    /** Address of the saved picture until it is in the bitmap. Stays set if loading fails. */
    savedPicture?: string;
    /**
     * The bitmap as a PNG file. Encoding is slow and a project may contain hundreds of drawings, so the file is
     * cached until the pixels change. Code that paints must emit "layer:pixels".
     */
    encoded?: Promise<Blob>;
  }
}

/**
 * Addresses from which a drawing may load its picture. A project file may come from a stranger, and any other address
 * would contact a foreign server.
 */
const OWN_ADDRESS = /^(data:image\/|blob:)/;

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

/**
 * Tells the user about all unreadable drawings at once. Leaves out those of a project that he has closed since.
 */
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

/** Whether nobody has asked for the drawing's bitmap yet, so that it must still be empty. */
const isUntouched = (rt: LayerRuntime): boolean => packedOf(rt)?.box === null;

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
async function takeIn(rt: LayerRuntime, file: Blob): Promise<void> {
  const { width, height } = bitmapSize(rt)!;
  const mayRest = isUntouched(rt) && !hasRoomForLoaded();
  const packed = mayRest ? await packFile(file, width, height).catch(() => null) : null;
  const size = bitmapSize(rt)!;
  if (packed && isUntouched(rt) && size.width === width && size.height === height) layToRest(rt, packed);
  else await paintBelow(rt, file);
}

/**
 * Loads a drawing's saved picture from the given address into the layer's bitmap. Strokes that the user has painted
 * while the picture was loading stay on top. `blank`: whether the bitmap is still empty.
 *
 * Only uses the layer's runtime data (`rt`), because undo replaces the layer object itself.
 */
export function restorePicture({ id, rt }: Layer, address: string, blank = true): void {
  let begin!: (file: Promise<Blob>) => void;
  const reading = new Promise<Blob>((resolve) => {
    begin = resolve;
  });
  reading.catch(() => {});
  rt.savedPicture = address;
  rt.encoded = reading;
  const load = async () => {
    const file = await reading;
    await takeIn(rt, file);
    rt.savedPicture = undefined;
    rt.loading = null;
    // If nothing else was painted into the bitmap, the next save can write the loaded file again instead of encoding
    // the bitmap.
    const isFileReusable = blank && rt.encoded === reading && file.type === "image/png";
    redrawIfNeeded(rt);
    App.emit("layer:pixels", { id });
    findPaint(rt);
    rt.encoded = isFileReusable ? reading : undefined;
  };
  const failed = () => {
    rt.savedPicture = asDataAddress(address);
    rt.loading = null;
    unreadableDrawings.add(rt);
  };
  const read = () => {
    begin(fileAt(address));
    return reading;
  };
  rt.loading = inTurn({ rt, read, work: () => load().catch(failed) });
}

function isBlank(rt: LayerRuntime): boolean {
  const packed = packedOf(rt);
  if (packed) return !packed.box;
  const { width, height } = rt.canvas!;
  const { data } = penOf(rt.canvas!).getImageData(0, 0, width, height);
  return !new Uint32Array(data.buffer).some(Boolean);
}

function asText(bitmap: Bitmap): string {
  const page = document.createElement("canvas");
  page.width = bitmap.width;
  page.height = bitmap.height;
  page.getContext("2d")!.drawImage(bitmap, 0, 0);
  return page.toDataURL("image/png");
}

/** Encodes the drawing, as it is now, as a PNG file. */
function encode(rt: LayerRuntime): Promise<Blob> {
  const packed = packedOf(rt);
  return packed ? encodePacked(packed) : encodePicture(readBitmap(rt)!);
}

/**
 * Returns the picture to save. While the saved picture hasn't been loaded yet, the empty bitmap must not replace it.
 */
export function pictureToSave(rt: LayerRuntime): SavedPicture {
  const kept = rt.savedPicture && isBlank(rt) ? rt.savedPicture : null;
  return {
    file() {
      if (kept) return fileAt(kept);
      if (rt.savedPicture) return encode(rt);
      if (!rt.encoded) {
        const file = encode(rt);
        rt.encoded = file;
        file.catch(() => {
          if (rt.encoded === file) rt.encoded = undefined;
        });
      }
      return rt.encoded;
    },
    toJSON: () => (kept ? asDataAddress(kept) : asText(readBitmap(rt)!)),
  };
}
