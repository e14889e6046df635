import { App } from "../../core/app";
import type { Box } from "../../core/box";
import { noteStep } from "../../core/movement";
import type { CompData, Layer } from "../../core/records";
import { yieldToPage } from "../../core/turns";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { Engine } from "../playback/api";
import { Renderer } from "../renderer/api";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi, readiness, warmUps } from "./api";

/**
 * Pictures count as broken if the program makes no progress for this many milliseconds. This must be longer than the
 * time limits within which each layer loads its own pictures.
 */
const READY_TIMEOUT_MS = 60_000;
/** Maximum milliseconds of preparations before the page gets time to react. */
const MAX_TASK_MS = 50;

document.fonts.addEventListener("loadingdone", noteStep);

/**
 * Waits until a layer can be drawn. If the layer was never shown, its media elements and other runtime data are
 * created first.
 */
async function layerReady(layer: Layer): Promise<void> {
  Project.ensureRt(layer);
  await App.layerType(layer)?.whenReady?.(layer);
  await Promise.all(readiness.sorted().map((one) => one.ready(layer)));
}

/**
 * Waits until the layers can be drawn, as long as there is any progress. Never rejects. Pictures that can't be loaded
 * are left out of the drawing.
 */
async function allReady(
  layers: readonly Layer[],
  signal?: AbortSignal | null,
  onProgress?: (ready: number, total: number) => void,
): Promise<void> {
  let ready = 0;
  let isWaiting = true;
  const tellReady = () => isWaiting && onProgress?.(++ready, layers.length);
  const waits = layers.map((layer) => layerReady(layer).finally(tellReady));
  const all = Promise.allSettled([document.fonts.ready, ...waits]);
  await limited(all, READY_TIMEOUT_MS, "", signal).catch(() => {});
  isWaiting = false;
}

/** Runs the slow preparations for drawing. The page can react in between, for example to a cancelled export. */
async function warmUp(layers: readonly Layer[], signal?: AbortSignal | null): Promise<void> {
  let begun = performance.now();
  for (const layer of layers) {
    warmUps.each((one) => one.run(layer));
    if (performance.now() - begun < MAX_TASK_MS) continue;
    await yieldToPage();
    if (signal?.aborted) return;
    begun = performance.now();
  }
}

/**
 * Returns the area of a composition to be drawn, in whole pixels. Usually this is the composition's frame. With
 * `whole`, the area includes content outside the frame that is visible when the composition is nested in another one.
 */
function pictureBox(data: CompData, t: number, whole = false): Box {
  const { width: x1, height: y1 } = data.comp;
  const visibleBox = whole && Renderer.isOpenFrame(data) ? Renderer.seenOf(data, t).box : null;
  if (!visibleBox) return { x0: 0, y0: 0, x1, y1 };
  const { floor, ceil } = Math;
  return {
    x0: floor(visibleBox.x0),
    y0: floor(visibleBox.y0),
    x1: ceil(visibleBox.x1),
    y1: ceil(visibleBox.y1),
  };
}

export const ready = {
  whenReady: (layers, signal) => allReady(layers, signal),

  async prepareAll(signal, onProgress) {
    const layers = Project.allLayers();
    // Stored pictures are read when their frames are drawn. All of them together may not fit into the memory.
    const loading = layers.filter((layer) => !App.layerType(layer)?.isStored?.(layer));
    await allReady(loading, signal, onProgress);
    if (!signal?.aborted) await warmUp(layers, signal);
  },

  async settle(signal, place, onLate) {
    const shown = new Set<Layer>();
    Engine.walkMedia((layer, { active }) => active && shown.add(layer), place);
    await allReady([...shown], signal);
    return FrameStep.prepareFrame({ signal, place, onLate });
  },

  async frameOf(compId, t, { signal, whole, ...options } = {}) {
    const data = Project.getCompData(compId);
    if (!data) return null;
    Engine.pause();
    await FrameStep.settle(signal, { layers: data.layers, t });
    // Undo may have replaced the layers during the wait.
    const now = Project.getCompData(compId);
    if (!now) return null;
    const scale = options.scale ?? 1;
    const { x0, y0, x1, y1 } = pictureBox(now, t, whole);
    const side = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = util.h("canvas", { width: side(x1 - x0), height: side(y1 - y0) });
    const at = { x: x0 * scale, y: y0 * scale };
    Renderer.renderComp(canvas.getContext("2d")!, now.comp, now.layers, t, { ...options, at });
    // To draw this picture, video clips were moved to the time `t`. Clips that are also visible in the viewer return
    // to the time of the playhead.
    Engine.syncMedia(false);
    Renderer.request();
    return canvas;
  },
} satisfies Partial<FrameStepApi>;
