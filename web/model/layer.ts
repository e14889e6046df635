import { App } from "../core/app";
import type { Bitmap } from "../core/bitmap";
import type { Keyframe, Layer } from "../core/records";
import { mend } from "./mend";

/** The record of a layer: its fields, their defaults and how older files are read stand here. */
export type Interpolation = "linear" | "ease" | "easeIn" | "easeOut" | "hold";

export interface TrackMatte {
  src: string;
  mode: string;
}

declare module "../core/records" {
  interface Keyframe {
    id: string;
    /** Absolute composition seconds. */
    t: number;
    v: PropValue;
    /** True for new keys; stands for "ease" when `interp` is absent. */
    smooth?: boolean;
    interp?: Interpolation;
  }

  interface Layer {
    /** Composition time at which the clip begins, and its length, in seconds. */
    start: number;
    dur: number;
    /** Time in the clip's source at the clip's start. */
    srcOffset: number;
    visible: boolean;
    locked: boolean;
    muted: boolean;
    volume: number;
    /** The timeline shows the lanes of the clip's properties. */
    expanded: boolean;
    anchor: [number, number];
    pos: [number, number];
    scale: [number, number];
    rotation: number;
    opacity: number;
    fadeIn: number;
    fadeOut: number;
    keys: Record<string, Keyframe[]>;
    row?: string;
    /** Layer of the same composition whose transform this one follows. */
    parent?: string | null;
    matte?: TrackMatte | null;
    flipH?: boolean;
    flipV?: boolean;
    speed?: number;
    reverse?: boolean;
    shy?: boolean;
    /** How far the layer's own coordinates have moved since its children were hung on it: they stay where they are. */
    childShift?: [number, number];
    labelColor?: string;
  }

  interface LayerData {
    mediaId?: string;
    compId?: string;
    /** A still picture of the source instead of its playback. */
    freeze?: boolean;
    freezeAt?: number;
  }

  interface LayerRuntime {
    /** The layer as it was before an edit that has changed its record for the time being: this is what is saved. */
    settled?: Layer;
    video?: HTMLVideoElement;
    audio?: HTMLAudioElement;
    /** The bitmap of a drawing layer. */
    canvas?: Bitmap;
    /** The element's node in the audio graph, and its volume. */
    src?: AudioNode;
    gain?: GainNode;
    /** The row in which the row rules last saw the clip. */
    lastRow?: string;
    /** Which properties have a lane in the timeline. */
    show?: { mode: string; props: Record<string, 1> } | null;
    /** Only mask rows ("all") or only their paths ("path"). */
    reveal?: string | null;
  }
}

/** Whether colours, bends and the like can act on the layer. */
export const isVisual = (layer: Layer): boolean => App.layerType(layer)?.paints !== "nothing";

/** Whether the layer paints a picture of its own. */
export function hasPicture(layer: Layer): boolean {
  const { draw, paints = "picture" } = App.layerType(layer) ?? {};
  return Boolean(draw) && paints === "picture";
}

/** Whether the layer has no picture of its own and changes what lies below it. */
export const changesBelow = (layer: Layer): boolean => App.layerType(layer)?.paints === "below";

/** Whether the layer shows a film, or one picture of a film. */
export const isFilm = (layer: Layer): boolean => App.layerType(layer)?.mediaKind === "video";

/** Whether the layer shows a film that runs, and not one picture of a film. */
export const runsFilm = (layer: Layer): boolean => isFilm(layer) && !layer.data.freeze;

/** Whether the layer can be heard. A single picture of a film can't. */
export const canSound = (layer: Layer): boolean =>
  Boolean(App.layerType(layer)?.hasAudio) && !layer.data.freeze;

/** Sounds have no place in the picture, not even one that only the viewer shows. */
export function hasPlace(layer: Layer): boolean {
  return isVisual(layer) || Boolean(App.layerType(layer)?.drawGuide);
}

type Switch = { [K in keyof Layer]-?: true extends Layer[K] ? K : never }[keyof Layer];

/** The switches that tell how the timeline shows a clip. They are saved, and no edit of the film. */
export const layerLooks = new Set<Switch>(["expanded", "ipx"]);

/** The keyframe table of a layer without animation. */
function emptyKeys(): Record<string, Keyframe[]> {
  return { anchor: [], pos: [], scale: [], rotation: [], opacity: [] };
}

/** A new record around the point `pos`. */
export function newLayer(id: string, type: string, name: string, pos: [number, number]): Layer {
  return {
    id,
    type,
    name,
    start: 0,
    dur: 5,
    srcOffset: 0,
    visible: true,
    locked: false,
    muted: false,
    volume: 100,
    expanded: false,
    anchor: [0, 0],
    pos,
    scale: [100, 100],
    rotation: 0,
    opacity: 100,
    fadeIn: 0,
    fadeOut: 0,
    keys: emptyKeys(),
    data: {},
    rt: {},
  };
}

/** The record's lists of keyframes, without what is no keyframe. */
function adoptKeys(raw: Layer): Record<string, Keyframe[]> {
  const isKey = (key: Partial<Keyframe> | null) => Number.isFinite(key?.t) && (key?.v ?? null) !== null;
  const lists = Object.entries(raw.keys ?? emptyKeys());
  return Object.fromEntries(
    lists.map(([prop, keys]) => [prop, Array.isArray(keys) ? keys.filter(isKey) : []]),
  );
}

/** Label colours become part of styles, in which any other text could do more than colour. */
const COLOR = /^(#[0-9a-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/-]+\))$/i;

/** A layer read from a file: fills in what older files lack. All other fields stay as they are. */
export function adoptLayer(raw: Layer): Layer {
  const { anchor, pos, scale, start, dur, srcOffset, volume, rotation, opacity } = newLayer(
    "",
    "",
    "",
    [0, 0],
  );
  mend(raw, { anchor, pos, scale, start, dur, srcOffset, volume, rotation, opacity });
  if (!COLOR.test(String(raw.labelColor))) delete raw.labelColor;
  raw.rt = {};
  if (typeof raw.data !== "object" || raw.data === null || Array.isArray(raw.data)) raw.data = {};
  raw.keys = adoptKeys(raw);
  raw.muted = Boolean(raw.muted);
  return raw;
}
