import { App } from "../../../core/app";
import { noteStep } from "../../../core/movement";
import type { Layer, LayerSize } from "../../../core/records";
import { bitmapSize, readBitmap } from "../../../core/resting";
import { Renderer } from "../../../engine/renderer/api";
import { isLoaded } from "../../../layers/images";
import type { PathPoint } from "../../../model/path/bezier";
import { Project } from "../../../model/project/api";
import { type LayerPlan, Whiteboard, type WhiteboardApi, type WhiteboardTrace } from "../whiteboard-api";
import { alphaBox, edgesOf, logTrace, shapeLines, sheetOf } from "./sources";

declare module "../../../core/records" {
  interface LayerRuntime {
    /** The detected lines of the layer's picture (`trace`). While they are being detected, `trace` is missing. */
    wbTrace?: { key: string; trace?: WhiteboardTrace; done: Promise<void> };
  }
}

/** What must be known about a layer to plan how an animated hand draws it. */
interface Source {
  /**
   * Cache key of the lines that the hand draws. A changed key means that the cached lines are out of date and must be
   * calculated again.
   */
  key: string;
  size: LayerSize;
  /**
   * Position of the picture's centre in layer coordinates. `sheet` is the size of the background behind the picture.
   */
  at?: PathPoint;
  sheet?: LayerSize;
  /**
   * Returns the lines that an animated hand draws, or null while the program is still detecting them in the picture.
   */
  lines(): WhiteboardTrace | null;
}

/**
 * Returns the lines in a layer's picture, for an animated hand to draw. If they aren't known yet, starts to detect
 * them and returns null. `key` identifies the picture.
 */
function detectedLines(
  layer: Layer,
  key: string,
  detect: () => Promise<WhiteboardTrace>,
): WhiteboardTrace | null {
  const { rt } = layer;
  const latestSearch = rt.wbTrace;
  if (latestSearch?.key === key) return latestSearch.trace ?? null;
  // Lines are searched in only one picture of a layer at a time. If the search in an older picture has found no result
  // (`trace`) yet, the search in the new picture starts in a later frame.
  if (latestSearch && !latestSearch.trace) return null;
  const found = (trace: WhiteboardTrace) => {
    if (rt.wbTrace === newSearch) newSearch.trace = trace;
    noteStep();
    Renderer.request();
  };
  const failed = (error: unknown) => {
    console.warn("[Vẽ tay] Không dò được nét:", error);
    // No lines could be detected in the layer's picture. With an empty list of lines, the animated hand that seems to
    // draw the layer only colours the picture.
    found({ ...Renderer.layerSize(layer), strokes: [] });
  };
  const newSearch: NonNullable<typeof rt.wbTrace> = { key, done: detect().then(found, failed) };
  rt.wbTrace = newSearch;
  return null;
}

/** Whether the program is still detecting the lines in the layer's picture. */
export const isDetectingLines = ({ rt }: Layer): boolean => Boolean(rt.wbTrace && !rt.wbTrace.trace);

function imageSource(layer: Layer, t: number, detail: number): Source | null {
  const { img = null } = layer.rt;
  if (!isLoaded(img)) return null;
  const key = [img.src, img.naturalWidth, img.naturalHeight, detail].join();
  return {
    key,
    size: Renderer.layerSize(layer, t),
    lines: () => detectedLines(layer, key, () => Whiteboard.trace(img, detail)),
  };
}

function drawingSource(layer: Layer, detail: number): Source | null {
  const { loading, strokeVer = 0, wbPix = 0 } = layer.rt;
  const { width: w, height: h } = bitmapSize(layer.rt) ?? {};
  if (!w || !h || loading) return null;
  const size = { w, h };
  const sheet = sheetOf(layer, size);
  if (isReplayed(layer)) {
    return { key: `log,${strokeVer},${wbPix}`, size, sheet, lines: () => logTrace(layer, size) };
  }
  const key = ["pixels", wbPix, detail, size.w, size.h].join();
  const search = async () => {
    const bitmap = readBitmap(layer.rt)!;
    const box = edgesOf(alphaBox(bitmap));
    return { ...(await Whiteboard.trace(bitmap, detail, true)), box };
  };
  return { key, size, sheet, lines: () => detectedLines(layer, key, search) };
}

function shapeSource(layer: Layer, t: number): Source | null {
  const found = shapeLines(layer, t);
  if (!found) return null;
  const { bounds, trace, key } = found;
  return { key, size: bounds, at: [bounds.cx ?? 0, bounds.cy ?? 0], lines: () => trace };
}

function videoSource(layer: Layer, t: number): Source {
  const size = Renderer.layerSize(layer, t);
  return { key: "video", size, lines: () => ({ w: size.w, h: size.h, strokes: [] }) };
}

/** The types of layers that an animated hand can draw. Each function returns what the hand must draw. */
const SOURCES: Partial<Record<string, (layer: Layer, t: number, detail: number) => Source | null>> = {
  image: imageSource,
  drawing: (layer, _, detail) => drawingSource(layer, detail),
  shape: shapeSource,
  video: videoSource,
};

const sourceOf = (layer: Layer, t: number): Source | null =>
  SOURCES[layer.type]?.(layer, t, Whiteboard.cfg(layer).detail) ?? null;

/**
 * Whether the animated hand repeats the user's own brush strokes in this layer, and not lines that the program
 * detects.
 */
const isReplayed = (layer: Layer): boolean => Boolean(layer.wb?.replay) && Whiteboard.canReplay(layer);

export const plans = {
  supports: ({ type }) => Object.hasOwn(SOURCES, type),

  plan(layer, t = App.state.time): LayerPlan | null {
    const source = layer.rt && sourceOf(layer, t);
    if (!source?.size.w || !source.size.h) return null;
    const { size, at, sheet } = source;
    const { style, fillPct } = Whiteboard.cfg(layer);
    const key = [source.key, size.w, size.h, style, fillPct].join();
    const known = layer.rt.wb;
    if (known?.key === key) {
      return Object.assign(known, { at, sheet });
    }
    const lines = source.lines();
    // A hand with a pen seems to draw the layer, along lines that were detected in its picture. While the lines of a
    // changed picture are being detected, the hand keeps drawing the previous ones.
    if (!lines) return known?.w === size.w && known.h === size.h ? known : null;
    const plan = Whiteboard.buildPlan(lines, size.w, size.h, { style, fillPct });
    return (layer.rt.wb = { ...plan, key, at, sheet, replay: Boolean(lines.styles) });
  },
} satisfies Partial<WhiteboardApi>;

/**
 * Resolves when the program has detected the lines in the layer's current picture, so that an animated hand can draw
 * them. The picture must be loaded before.
 */
export async function planReady(layer: Layer): Promise<void> {
  for (;;) {
    Whiteboard.plan(layer);
    const search = layer.rt?.wbTrace;
    if (!search || search.trace) return;
    await search.done;
  }
}

App.on("layer:pixels", ({ id }) => {
  for (const { id: own, rt } of Project.allLayers()) {
    if (own === id && rt) rt.wbPix = (rt.wbPix ?? 0) + 1;
  }
});
