import { App } from "../../core/app";
import type { Layer, LayerRuntime } from "../../core/records";
import { History } from "../history/api";
import { type RefVisitor, refs } from "../refs";
import { Project, type ProjectApi } from "./api";

declare module "../../core/events" {
  interface Events {
    /** The project was closed, so all its media can be freed, even those of layers in undo steps. */
    "media:released": undefined;
    /**
     * A layer was removed from the document some seconds ago. The payload is the layer's `rt`: data such as media
     * players that exists only while the editor runs. Listeners free what they can create again. An undo may bring
     * the layer back with the same `rt`.
     */
    "layer:left": LayerRuntime;
  }
}

const element = (rt: LayerRuntime | undefined) => rt?.video ?? rt?.audio;

/** Runs all steps. Errors are ignored, because the medium or its audio nodes may no longer exist. */
function quietly(...steps: (() => void)[]): void {
  for (const step of steps) {
    try {
      step();
    } catch {
      // The medium or its audio node is gone already.
    }
  }
}

/** Pauses the player and disconnects its audio nodes, which need the processor even when nothing plays. */
function silence(rt: LayerRuntime): void {
  quietly(
    () => element(rt)?.pause(),
    () => rt.gain?.disconnect(),
    () => rt.src?.disconnect(),
  );
  delete rt.gain;
}

/** Frees the layer's decoder and audio nodes. Some devices have only a few decoders. */
function release(rt: LayerRuntime | undefined): void {
  if (!rt) return;
  const media = element(rt);
  silence(rt);
  quietly(
    () => media?.removeAttribute("src"),
    () => media?.removeAttribute("data-src"),
    () => media?.load(),
  );
  delete rt.src;
}

/**
 * Milliseconds for which a deleted clip keeps its player. An undo soon after the deletion then shows and plays the
 * clip at once.
 */
const KEEP_PLAYER_MS = 10_000;
/** The `rt` objects (runtime data) of all layers that were in the document after its last change of structure. */
let presentRuntimes = new Set<LayerRuntime>();

/** Frees the media player of a layer that isn't shown any more, and everything else that can be created again. */
export function freePlayer(rt: LayerRuntime): void {
  App.emit("layer:left", rt);
  if (!element(rt)) return;
  release(rt);
  delete rt.video;
  delete rt.audio;
  // `_ok` tells `ensureRt` that the layer has its player. If undo restores the layer, `ensureRt` must create a new one.
  rt._ok = false;
}

/**
 * Finds the layers that were removed from the document in any way, and frees their media players. Undo steps still
 * refer to the players, so the browser would never free them by itself. If the whole document was closed, all players
 * are freed at once; otherwise, undo may need them for some seconds.
 */
function freeUnusedPlayers(closed = false): void {
  const before = presentRuntimes;
  presentRuntimes = new Set(Project.allLayers().map(({ rt }) => rt));
  const gone = [...before].filter((rt) => !presentRuntimes.has(rt));
  if (!gone.length) return;
  if (closed) {
    gone.forEach(freePlayer);
    return;
  }
  gone.forEach(silence);
  setTimeout(() => gone.filter((rt) => !presentRuntimes.has(rt)).forEach(freePlayer), KEEP_PLAYER_MS);
}
App.on("project:changed", ({ structure, reset }) => {
  if (structure || reset) freeUnusedPlayers(reset);
});

/**
 * Returns the ids of the media from which the layer's runtime data (`rt`) was created. Returns none for drawings and
 * other types that save data from `rt`: their `rt` contains the original data and must never be created again.
 */
function mediaOf(layer: Layer): string[] {
  if (App.layerType(layer)?.serialize) return [];
  const found: string[] = [];
  const collect: RefVisitor = (kind, id) => {
    if (kind === "media") found.push(id);
    return id;
  };
  refs.each((def) => def.aside || def.visit(layer, collect));
  return found;
}

/**
 * Returns the URLs from which the layer currently reads its media. If the URLs change, the layer's runtime data is
 * outdated: saving and relinking replace URLs, and undo may restore older runtime data.
 */
export const mediaAddresses = (layer: Layer): string =>
  mediaOf(layer)
    .map((id) => App.Media.get(id)?.url ?? "")
    .join(" ");

/** Clears the layer's runtime data but keeps the object, because undo steps refer to the same object. */
export function emptyRt(layer: Layer): void {
  release(layer.rt);
  const rt = (layer.rt ??= {}) as Record<string, unknown>;
  for (const entry of Object.keys(rt)) if (entry !== "dormant") delete rt[entry];
}

function rebuild(layer: Layer): void {
  emptyRt(layer);
  Project.ensureRt(layer);
}

/** Creates and frees the media elements of layers. */
export const media = {
  _pauseLayer(layer: Layer): void {
    const playing = element(layer.rt);
    if (playing && !playing.paused) quietly(() => playing.pause());
  },

  _disposeAll(): void {
    for (const layer of Project.allLayers()) Project._pauseLayer(layer);
  },

  _releaseAll(): void {
    for (const { rt } of Project.allLayers()) release(rt);
    App.emit("media:released");
  },

  reinitMedia(mediaId: string): void {
    for (const layer of Project.allLayers()) if (mediaOf(layer).includes(mediaId)) rebuild(layer);
    History.announce({ structure: true });
    App.Renderer.request();
  },

  reinitAllMedia(ids?: readonly string[]): void {
    const changed = new Set(ids);
    const isMeant = (id: string) => !ids || changed.has(id);
    for (const layer of Project.allLayers()) if (mediaOf(layer).some(isMeant)) rebuild(layer);
    App.Renderer.request();
  },
} satisfies Partial<ProjectApi>;
