import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { limited } from "../../../engine/time-limit";
import type { FrameStepApi } from "./api";

const READY_LIMIT = 20_000;

/** Layers of compositions that were never shown have nothing to draw yet. */
async function layerReady(layer: Layer): Promise<void> {
  App.Project.ensureRt(layer);
  await App.layerType(layer)?.whenReady?.(layer);
}

export const ready = {
  async prepareAll() {
    const layers = App.Project.allLayers();
    const waits = [document.fonts.ready, ...layers.map(layerReady)];
    await limited(Promise.allSettled(waits), READY_LIMIT, "").catch(() => {});
    for (const layer of layers) {
      try {
        App.Puppet?.warm(layer, 0);
      } catch {
        // The compositor reports what it cannot draw.
      }
    }
  },
} satisfies Partial<FrameStepApi>;
