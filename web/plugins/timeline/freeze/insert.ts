import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { markPieces } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import { shiftFrom } from "../../../model/tracks/shift";

const SUFFIX = " (dừng hình)";
const WITH_SUFFIX = /\s*\(dừng hình\)$/;

/** Position of a new freeze frame, and the time in the file that it shows. */
interface FreezePosition {
  at: number;
  source: number;
  /** Whether the clip must be cut in two to insert the freeze frame. */
  inside: boolean;
}

function placeFor(layer: Layer, t: number): FreezePosition {
  const halfFrame = 0.5 / util.fpsOf();
  const end = Project.layerEnd(layer);
  if (t <= layer.start + halfFrame) {
    return { at: layer.start, source: App.mediaTimeAt(layer, layer.start), inside: false };
  }
  if (t < end - halfFrame) return { at: t, source: App.mediaTimeAt(layer, t), inside: true };
  return { at: end, source: Math.max(0, App.mediaTimeAt(layer, end - 2 * halfFrame)), inside: false };
}

/** Returns the value of each animated property at a time, or undefined if it can't be computed. */
function valuesAt(layer: Layer, t: number): [prop: string, value: PropValue | undefined][] {
  const animated = Object.keys(layer.keys).filter((prop) => Anim.hasKeys(layer, prop));
  return animated.map((prop) => {
    try {
      return [prop, Anim.valueRaw(layer, prop, t)];
    } catch {
      return [prop, undefined];
    }
  });
}

/**
 * Creates the freeze frame without adding it to the composition. `freeze` is set before the layer is copied, so that
 * no video player is created.
 */
function stillOf(layer: Layer, { at, source }: FreezePosition, dur: number): Layer {
  const { speed: _, reverse: __, ...fields } = layer;
  const data = { ...layer.data, freeze: true, freezeAt: source };
  const still = Project._cloneLayer({ ...fields, data });
  for (const [prop, value] of valuesAt(layer, Math.min(at, Project.layerEnd(layer) - 0.001))) {
    if (value !== undefined) Anim.setStatic(still, prop, value);
    still.keys[prop] = [];
  }
  const name = (layer.name || "Video").replace(WITH_SUFFIX, "") + SUFFIX;
  return Object.assign(still, { start: at, dur, srcOffset: source, fadeIn: 0, fadeOut: 0, name });
}

export function insertFreeze(layer: Layer, t: number, duration: number): Layer {
  const { snapTime, frameOf, timeOfFrame } = util;
  const dur = timeOfFrame(Math.max(1, frameOf(duration)));
  const place = placeFor(layer, snapTime(t));
  const still = stillOf(layer, place, dur);
  if (place.inside) Project.split(layer, place.at);
  shiftFrom(place.at, { rowId: layer.row, allRows: App.Ripple?.mode() === 2 }).apply(dur);
  still.row = layer.row;
  const all = App.project.layers;
  all.splice(all.indexOf(layer), 0, still);
  markPieces(layer, still);
  Tracks.normalize();
  App.setSelection([still.id]);
  History.announce({ structure: true });
  return still;
}
