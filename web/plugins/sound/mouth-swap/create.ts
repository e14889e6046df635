import { App } from "../../../core/app";
import { invMat, mulMat } from "../../../core/geometry";
import type { Layer, Matrix } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { placeMoment } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { attachAlike } from "../../../model/project/carriers";
import { growthOf } from "../../../model/project/cut-comps";
import { isFlat } from "../../../model/project/standing";
import { newId } from "../../../model/refs";
import type { MouthPicture, MouthSwapData } from "../mouth-swap-api";

/** Properties that the new mouth layer copies from the layer of the closed mouth. */
const COPIED_PROPS = ["anchor", "pos", "scale", "rotation", "opacity"] as const;
const MIN_THRESHOLD = 0.05;
const MAX_THRESHOLD = 0.95;
/** Ratio of the sound level that opens the mouth fully to the level that opens it halfway. */
const OPEN_FACTOR = 2.4;

export interface Mouths {
  closed: Layer;
  open: Layer;
  mid?: Layer;
}

export interface MouthOptions extends Pick<MouthSwapData, "amp" | "thr"> {
  /** Hide the layers whose pictures are used for the new mouth layer. */
  hide: boolean;
}

/**
 * Returns the layer's transform in the composition at time `t`, without the effect of its own keyframes. The new
 * mouth layer gets the keyframes of the closed mouth, and their effect must not be added twice.
 */
function unanimatedMatrix(layer: Layer, t: number): Matrix {
  const { anchor, pos, scale, rotation: rot } = layer;
  const state = { ...Renderer.layerState(layer, t), anchor, pos, scale, rot };
  return mulMat(Renderer.parentMatrix(layer, t), Renderer.localMatrix(layer, t, state));
}

/**
 * Describes one of the pictures that the new mouth layer shows in turn. The new layer takes the place of the closed
 * mouth, so the position and scale of the picture are relative to the closed mouth at time `t`.
 */
function pictureOf(layer: Layer, closed: Layer, t: number): MouthPicture {
  const [ownMatrix, base] = [unanimatedMatrix(layer, t), unanimatedMatrix(closed, t)];
  const { mediaId } = layer.data;
  if (layer === closed || isFlat(base)) return { mediaId: mediaId!, dx: 0, dy: 0, k: 1 };
  const [a, b, , , dx, dy] = mulMat(invMat(base), ownMatrix);
  return { mediaId: mediaId!, dx, dy, k: Math.hypot(a, b) || 1 };
}

/** Gives the new mouth layer the time, parent and transform of the closed mouth. */
function copyPlaceOfClosedMouth(layer: Layer, closed: Layer): void {
  const { start, dur, flipH, flipV } = closed;
  Object.assign(layer, { start, dur, ...growthOf(closed) });
  attachAlike(closed, layer);
  if (flipH) layer.flipH = flipH;
  if (flipV) layer.flipV = flipV;
  for (const prop of COPIED_PROPS) {
    Object.assign(layer, { [prop]: util.clone(closed[prop]) });
    const keys = util.clone(closed.keys[prop] ?? []);
    if (keys.length) layer.keys[prop] = keys.map((key) => ({ ...key, id: newId("k") }));
  }
}

/** Creates one layer that switches between two or three mouth pictures. Must be called inside `App.edit`. */
export function createMouth({ closed, open, mid }: Mouths, { amp, thr, hide }: MouthOptions): Layer {
  const chosen = [closed, open, ...(mid ? [mid] : [])];
  const index = Math.min(...chosen.map((layer) => App.project.layers.indexOf(layer)));
  const first = Math.max(MIN_THRESHOLD, thr);
  const t = placeMoment(closed);
  const data: MouthSwapData = {
    closed: pictureOf(closed, closed, t),
    mid: mid ? pictureOf(mid, closed, t) : null,
    open: pictureOf(open, closed, t),
    amp,
    thr: first,
    thr2: Math.min(MAX_THRESHOLD, first * OPEN_FACTOR),
  };
  const layer = Project.addLayer("mouthswap", { name: `Miệng: ${closed.name}`, index, data });
  copyPlaceOfClosedMouth(layer, closed);
  if (hide) for (const one of chosen) one.visible = false;
  return layer;
}

/**
 * Matches names of layers that show an open mouth. A vowel such as "a" counts only as a separate word, so "nửa"
 * doesn't match.
 */
const OPEN = /open|mở|mo(?![\p{L}\d_])|(?<![\p{L}\d_])(a|há)(?![\p{L}\d_])/iu;
const CLOSED = /clos|đóng|dong|ngậm|khép|shut/i;

/** Guesses from the names which layer is the open mouth and which the closed one. */
export function guess(layers: readonly Layer[]): { closed: Layer; open: Layer } {
  const named = (words: RegExp) => layers.find(({ name }) => words.test(name.normalize("NFC")));
  const open = named(OPEN);
  const closed = named(CLOSED) ?? layers.find((layer) => layer !== open)!;
  return { closed, open: open && open !== closed ? open : layers.find((layer) => layer !== closed)! };
}
