import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project, type ProjectApi } from "../project-api";
import { type RefVisitor, refs, usersOf } from "../refs";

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

/**
 * The addresses through which the layer reads its media now. A runtime part made for others is dead: saving and
 * relinking release the old ones, and undo brings back runtime parts from before. Types that save from their
 * runtime part, such as drawings, hold the original there and never depend on an address.
 */
export function mediaAddresses(layer: Layer): string {
  if (App.layerType(layer)?.serialize) return "";
  const found: string[] = [];
  const look: RefVisitor = (kind, id) => {
    if (kind === "media") found.push(App.Media.get(id)?.url ?? "");
    return id;
  };
  refs.each((def) => def.visit(layer, look));
  return found.join(" ");
}

/** Empties the runtime part in place: undo steps hold the same one and must find the new medium in it. */
export function emptyRt(layer: Layer): void {
  release(layer);
  const rt = (layer.rt ??= {}) as Record<string, unknown>;
  for (const entry of Object.keys(rt)) delete rt[entry];
}

function rebuild(layer: Layer): void {
  emptyRt(layer);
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
    for (const layer of usersOf("media", mediaId)) rebuild(layer);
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
