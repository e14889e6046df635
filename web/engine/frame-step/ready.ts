import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { Engine } from "../playback/api";
import { Renderer } from "../renderer/api";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi, readiness, warmUps } from "./api";

const READY_LIMIT = 20_000;

/** Layers of compositions that were never shown have nothing to draw yet. */
async function layerReady(layer: Layer): Promise<void> {
  Project.ensureRt(layer);
  await App.layerType(layer)?.whenReady?.(layer);
  await Promise.all(readiness.sorted().map((one) => one.ready(layer)));
}

/** Never fails: what is missing by then is drawn as missing. */
async function allReady(layers: readonly Layer[]): Promise<void> {
  const waits = [document.fonts.ready, ...layers.map(layerReady)];
  await limited(Promise.allSettled(waits), READY_LIMIT, "").catch(() => {});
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

  async frameOf(compId, t, { signal, ...options } = {}) {
    const data = Project.getCompData(compId);
    if (!data) return null;
    Engine.pause();
    await FrameStep.settle(signal, { layers: data.layers, t });
    // Undo may have replaced the layers in the meantime.
    const now = Project.getCompData(compId);
    if (!now) return null;
    const { width, height } = now.comp;
    const scale = options.scale ?? 1;
    const size = {
      width: Math.max(1, Math.round(width * scale)),
      height: Math.max(1, Math.round(height * scale)),
    };
    const canvas = util.h("canvas", size);
    Renderer.renderComp(canvas.getContext("2d")!, now.comp, now.layers, t, options);
    // Clips that the composition on show has as well go back to their place there.
    Engine.syncMedia(false);
    Renderer.request();
    return canvas;
  },
} satisfies Partial<FrameStepApi>;
