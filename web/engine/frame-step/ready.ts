import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { Engine } from "../playback/api";
import { Renderer } from "../renderer/api";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi, readiness, warmUps } from "./api";

const READY_TIMEOUT_MS = 20_000;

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
 * Waits until the layers can be drawn, up to a time limit. Never rejects. Pictures that haven't loaded by then are
 * left out of the drawing.
 */
async function allReady(layers: readonly Layer[]): Promise<void> {
  const waits = [document.fonts.ready, ...layers.map(layerReady)];
  await limited(Promise.allSettled(waits), READY_TIMEOUT_MS, "").catch(() => {});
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
  whenReady: allReady,

  async prepareAll() {
    const layers = Project.allLayers();
    await allReady(layers);
    for (const layer of layers) warmUps.each((one) => one.run(layer));
  },

  async settle(signal, place) {
    const shown = new Set<Layer>();
    Engine.walkMedia((layer, { active }) => active && shown.add(layer), place);
    await allReady([...shown]);
    return FrameStep.prepareFrame({ signal, place });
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
