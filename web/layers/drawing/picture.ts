import { App } from "../../core/app";
import { type Bitmap, penOf, settle } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { noteStep } from "../../core/movement";
import type { Layer, LayerRuntime } from "../../core/records";
import type { SavedPicture } from "../../core/saved-picture";
import { util } from "../../core/util";
import { Renderer } from "../../engine/renderer/api";
import { History } from "../../model/history/api";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { walkWithin } from "../../model/project/within";
import { UI } from "../../ui/api";
import { redrawIfNeeded } from "../on-show";
import { encodePicture } from "./encode";
import { findPaint } from "./paint";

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
  work(): Promise<void>;
}

const waiting: PictureLoad[] = [];
let runningLoaders = 0;

/**
 * Returns the next picture to load. Pictures that are visible at the playhead come first, including those in nested
 * compositions.
 */
function nextPictureLoad(): PictureLoad | undefined {
  if (!waiting.length) return undefined;
  const wanted = new Set(waiting.map(({ rt }) => rt));
  const seen = new Set<LayerRuntime>();
  const { layers } = Inplace.hostData();
  walkWithin({ layers, t: Inplace.hostTime() }, true, (layer, { t }) => {
    const shown = layer.visible && layer.start <= t && t < layer.start + layer.dur;
    if (shown && wanted.has(layer.rt)) seen.add(layer.rt);
    return shown || null;
  });
  const first = waiting.findIndex(({ rt }) => seen.has(rt));
  return waiting.splice(Math.max(0, first), 1)[0];
}

async function loadWaitingPictures(): Promise<void> {
  runningLoaders++;
  // First let the code that opens the project finish. Only then is it known which drawings are visible and must be
  // loaded first.
  await Promise.resolve();
  for (let next = nextPictureLoad(); next; next = nextPictureLoad()) {
    await next.work();
    noteStep();
  }
  runningLoaders--;
}

function inTurn(rt: LayerRuntime, work: () => Promise<void>): Promise<void> {
  return new Promise((done) => {
    waiting.push({ rt, work: () => work().then(done) });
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

/** Names of drawings whose saved pictures couldn't be read. The user is told about all of them at once. */
let unreadableDrawings: string[] = [];
const tellUnreadable = util.debounce(() => {
  const names = unreadableDrawings.map((name) => `"${name}"`).join(", ");
  unreadableDrawings = [];
  UI.toast(`Không đọc được hình của lớp vẽ ${names}. Hình đã lưu vẫn được giữ trong dự án.`, "warn");
}, 200);

/** Call this after every change of a bitmap. Redraws the layer and updates everything made from its pixels. */
export function pixelsChanged({ id }: Pick<Layer, "id">, box?: Box): void {
  Renderer.request();
  App.emit("layer:pixels", { id, box });
}

/**
 * Loads a drawing's saved picture from the given address into the layer's bitmap. Strokes that the user has painted
 * while the picture was loading stay on top. `blank`: whether the bitmap is still empty.
 *
 * Only uses the layer's runtime data (`rt`), because undo replaces the layer object itself.
 */
export function restorePicture({ id, name, rt }: Layer, address: string, blank = true): void {
  const reading = fileAt(address);
  reading.catch(() => {});
  rt.savedPicture = address;
  rt.encoded = reading;
  const paint = async () => {
    const file = await reading;
    const picture = await createImageBitmap(file);
    const pen = penOf(rt.canvas!);
    pen.save();
    pen.globalCompositeOperation = "destination-over";
    pen.drawImage(picture, 0, 0);
    pen.restore();
    // Make the browser draw the loaded picture into the layer's bitmap now. Otherwise it would keep both in memory.
    settle(rt.canvas!);
    picture.close();
    rt.savedPicture = undefined;
    rt.loading = null;
    // If nothing else was painted into the bitmap, the next save can write the loaded file again instead of encoding
    // the bitmap.
    const isFileReusable = blank && rt.encoded === reading && file.type === "image/png";
    redrawIfNeeded(rt);
    App.emit("layer:pixels", { id });
    findPaint(rt.canvas!);
    rt.encoded = isFileReusable ? reading : undefined;
  };
  const failed = () => {
    rt.savedPicture = asDataAddress(address);
    rt.loading = null;
    unreadableDrawings.push(name);
    tellUnreadable();
  };
  rt.loading = inTurn(rt, () => paint().catch(failed));
}

function isBlank(canvas: Bitmap): boolean {
  const { data } = penOf(canvas).getImageData(0, 0, canvas.width, canvas.height);
  return !new Uint32Array(data.buffer).some(Boolean);
}

function asText(canvas: Bitmap): string {
  const page = document.createElement("canvas");
  page.width = canvas.width;
  page.height = canvas.height;
  page.getContext("2d")!.drawImage(canvas, 0, 0);
  return page.toDataURL("image/png");
}

/**
 * Returns the picture to save. While the saved picture hasn't been loaded yet, the empty bitmap must not replace it.
 */
export function pictureToSave(rt: LayerRuntime): SavedPicture {
  const canvas = rt.canvas!;
  const kept = rt.savedPicture && isBlank(canvas) ? rt.savedPicture : null;
  return {
    file() {
      if (kept) return fileAt(kept);
      if (rt.savedPicture) return encodePicture(canvas);
      if (!rt.encoded) {
        const file = encodePicture(canvas);
        rt.encoded = file;
        file.catch(() => {
          if (rt.encoded === file) rt.encoded = undefined;
        });
      }
      return rt.encoded;
    },
    toJSON: () => (kept ? asDataAddress(kept) : asText(canvas)),
  };
}
