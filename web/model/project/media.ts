import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project, type ProjectApi } from "../project-api";

/** Layer types that show media without naming one in `data.mediaId`. */
const MEDIA_TYPES = ["mouthswap", "switch"];

const element = (layer: Layer) => layer.rt?.video ?? layer.rt?.audio;

/** Letting go of a medium must never stop what comes after it. */
function quietly(...steps: (() => void)[]): void {
  for (const step of steps) {
    try {
      step();
    } catch {
      // The medium or its audio node is gone already.
    }
  }
}

/** Gives back the decoder and the audio nodes, of which some devices have few. */
function release(layer: Layer): void {
  const { rt } = layer;
  if (!rt) return;
  const media = element(layer);
  quietly(
    () => rt.gain?.disconnect(),
    () => rt.src?.disconnect(),
    () => media?.pause(),
    () => media?.removeAttribute("src"),
    () => media?.load(),
  );
  delete rt.gain;
  delete rt.src;
}

/** Empties the runtime part in place: undo steps hold the same one and must find the new medium in it. */
function rebuild(layer: Layer): void {
  release(layer);
  const rt = (layer.rt ??= {}) as Record<string, unknown>;
  for (const entry of Object.keys(rt)) delete rt[entry];
  Project.ensureRt(layer);
}

/** Media elements of the layers. */
export const media = {
  _pauseLayer(layer: Layer): void {
    const playing = element(layer);
    if (playing && !playing.paused) quietly(() => playing.pause());
  },

  _disposeAll(): void {
    for (const layer of Project.allLayers()) Project._pauseLayer(layer);
  },

  _releaseAll(): void {
    for (const layer of Project.allLayers()) release(layer);
  },

  reinitMedia(mediaId: string): void {
    for (const layer of Project.allLayers()) {
      if (layer.data?.mediaId === mediaId) rebuild(layer);
    }
    App.emit("project:changed", { structure: true });
    App.Renderer.request();
  },

  reinitAllMedia(): void {
    for (const layer of Project.allLayers()) {
      if (layer.data && (layer.data.mediaId || MEDIA_TYPES.includes(layer.type))) rebuild(layer);
    }
    App.Renderer.request();
  },
} satisfies Partial<ProjectApi>;
