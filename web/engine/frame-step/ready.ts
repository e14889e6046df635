import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Engine } from "../playback/api";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi, readiness, warmUps } from "./api";

const READY_LIMIT = 20_000;

/** Layers of compositions that were never shown have nothing to draw yet. */
async function layerReady(layer: Layer): Promise<void> {
  App.Project.ensureRt(layer);
  await App.layerType(layer)?.whenReady?.(layer);
  await Promise.all(readiness.sorted().map((one) => one.ready(layer)));
}

/** Never fails: what is missing by then is drawn as missing. */
async function allReady(layers: readonly Layer[]): Promise<void> {
  const waits = [document.fonts.ready, ...layers.map(layerReady)];
  await limited(Promise.allSettled(waits), READY_LIMIT, "").catch(() => {});
}

export const ready = {
  async prepareAll() {
    const layers = App.Project.allLayers();
    await allReady(layers);
    for (const layer of layers) warmUps.each((one) => one.run(layer));
  },

  async settle(signal) {
    const shown = new Set<Layer>();
    Engine.walkMedia((layer, { active }) => active && shown.add(layer));
    await allReady([...shown]);
    return FrameStep.prepareFrame({ signal });
  },
} satisfies Partial<FrameStepApi>;
