import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import { attachAlike } from "../../../model/project/carriers";
import { newId } from "../../../model/refs";
import type { MouthPicture, MouthSwapData } from "../mouth-swap-api";

/** Properties that the new mouth layer copies from the layer of the closed mouth. */
const PLACE = ["anchor", "pos", "scale", "rotation", "opacity"] as const;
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

interface Place {
  x: number;
  y: number;
  scale: number;
  turn: number;
}

/** Returns the centre, scale and rotation of a layer's picture in its parent's coordinates. */
function placeOf(layer: Layer): Place {
  const [[ax, ay], [px, py]] = [layer.anchor, layer.pos] as [[number, number], [number, number]];
  const scale = (layer.scale[0] ?? 100) / 100 || 1;
  const turn = (layer.rotation * Math.PI) / 180;
  const [cos, sin] = [Math.cos(turn) * scale, Math.sin(turn) * scale];
  return { x: px - (cos * ax - sin * ay), y: py - (sin * ax + cos * ay), scale, turn };
}

/**
 * Several mouth pictures are combined in one new layer, which takes the place of the closed mouth. Returns the
 * position and scale of one picture relative to the closed mouth.
 */
function pictureOf(layer: Layer, closed: Layer): MouthPicture {
  const [ownPlace, closedPlace] = [placeOf(layer), placeOf(closed)];
  const [x, y] = [
    (ownPlace.x - closedPlace.x) / closedPlace.scale,
    (ownPlace.y - closedPlace.y) / closedPlace.scale,
  ];
  const [cos, sin] = [Math.cos(-closedPlace.turn), Math.sin(-closedPlace.turn)];
  const k = ownPlace.scale / closedPlace.scale;
  return { mediaId: layer.data.mediaId!, dx: cos * x - sin * y || 0, dy: sin * x + cos * y || 0, k };
}

/** Gives the new mouth layer the time, parent and transform of the closed mouth. */
function takePlace(layer: Layer, closed: Layer): void {
  const { start, dur, flipH, flipV } = closed;
  Object.assign(layer, { start, dur });
  attachAlike(closed, layer);
  if (flipH) layer.flipH = flipH;
  if (flipV) layer.flipV = flipV;
  for (const prop of PLACE) {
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
  const data: MouthSwapData = {
    closed: pictureOf(closed, closed),
    mid: mid ? pictureOf(mid, closed) : null,
    open: pictureOf(open, closed),
    amp,
    thr: first,
    thr2: Math.min(MAX_THRESHOLD, first * OPEN_FACTOR),
  };
  const layer = Project.addLayer("mouthswap", { name: `Miệng: ${closed.name}`, index, data });
  takePlace(layer, closed);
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
