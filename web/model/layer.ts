import { App } from "../core/app";
import type { Bitmap } from "../core/bitmap";
import type { Keyframe, Layer } from "../core/records";
import { util } from "../core/util";
import { dropInvalid, mend } from "./mend";

/** Interpolation from a keyframe to the next one. */
export type Interpolation = "linear" | "ease" | "easeIn" | "easeOut" | "hold";

export interface TrackMatte {
  src: string;
  mode: string;
}

declare module "../core/records" {
  interface Keyframe {
    id: string;
    /** Time in the layer's composition, in seconds. */
    t: number;
    v: PropValue;
    /** Only used if `interp` is missing: true means the interpolation "ease", false means "linear". */
    smooth?: boolean;
    interp?: Interpolation;
  }

  interface Layer {
    /** Start time of the clip in its composition, and its duration, in seconds. */
    start: number;
    dur: number;
    /** Time in the clip's medium or nested composition at which the clip starts, in seconds. */
    srcOffset: number;
    visible: boolean;
    locked: boolean;
    muted: boolean;
    volume: number;
    /** Whether the timeline shows the animated properties of the clip. */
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
    /** Id of the parent: a layer in the same composition whose movement, rotation and scale this layer follows. */
    parent?: string | null;
    matte?: TrackMatte | null;
    flipH?: boolean;
    flipV?: boolean;
    speed?: number;
    reverse?: boolean;
    shy?: boolean;
    /**
     * Distance by which the origin of this layer's coordinates has moved, for example because a drawing was enlarged
     * at its left side. The layer's children are moved by the same distance, so that they stay in place in the
     * picture.
     */
    childShift?: [number, number];
    labelColor?: string;
  }

  interface LayerData {
    mediaId?: string;
    compId?: string;
    /** Whether the clip shows a single frame of its source (at `freezeAt` seconds) instead of playing it. */
    freeze?: boolean;
    freezeAt?: number;
  }

  interface LayerRuntime {
    /**
     * Copy of the layer as it was before the edit that is running now. Saving uses this copy instead of half-finished
     * changes.
     */
    settled?: Layer;
    /**
     * Set for layers of hidden compositions, which only exist to restore layers later. These layers are never shown or
     * played, so they have no media players and no decoded pictures.
     */
    dormant?: boolean;
    /** Whether the layer was copied from another one, so the user hasn't chosen its first name. */
    isCopy?: boolean;
    video?: HTMLVideoElement;
    audio?: HTMLAudioElement;
    /** Bitmap of a drawing layer. */
    canvas?: Bitmap;
    /** Audio nodes of the player element and of its volume. */
    src?: AudioNode;
    gain?: GainNode;
    /**
     * Timeline row in which the clip was when the rows were last checked. Tells whether the clip has moved to another
     * row since.
     */
    lastRow?: string;
    /** Properties that the timeline shows for this layer; all if null. */
    show?: { mode: string; props: Record<string, 1> } | null;
    /** While set, the timeline shows only the masks of this layer ("all") or only the paths of the masks ("path"). */
    reveal?: string | null;
  }
}

/** Whether effects such as colour correction or deformation can be applied to the layer. */
export const isVisual = (layer: Layer): boolean => App.layerType(layer)?.paints !== "nothing";

/** Whether the layer draws a picture of its own. */
export function hasPicture(layer: Layer): boolean {
  const { draw, paints = "picture" } = App.layerType(layer) ?? {};
  return Boolean(draw) && paints === "picture";
}

/**
 * Returns an object that is replaced whenever the layer's picture changes, so that caches can compare it. Null if the
 * layer type provides no such object.
 */
export function pictureVersion(layer: Layer, t: number): object | null {
  const type = App.layerType(layer);
  return type?.pictureVersion ? type.pictureVersion(layer) : (type?.picture?.(layer, t) ?? null);
}

/** Whether the layer has no picture but changes the layers below it, such as an adjustment layer. */
export const changesBelow = (layer: Layer): boolean => App.layerType(layer)?.paints === "below";

/** Whether the layer shows a video or a single frame of one. */
export const isFilm = (layer: Layer): boolean => App.layerType(layer)?.mediaKind === "video";

/** Whether the layer plays a video instead of showing a single frame. */
export const runsFilm = (layer: Layer): boolean => isFilm(layer) && !layer.data.freeze;

/** Whether layers of this kind have sound, and so a volume. A frozen frame has none. */
export const canSound = (layer: Layer): boolean =>
  Boolean(App.layerType(layer)?.hasAudio) && !layer.data.freeze;

/**
 * Whether the layer has sound. Unlike `canSound`, this returns false for films without a sound track, such as many
 * screen recordings.
 */
export const hasSound = (layer: Layer): boolean =>
  canSound(layer) && App.Media?.get(layer.data.mediaId)?.audioTrack !== false;

/**
 * Whether the layer has a position in the picture. Guides, which only the viewer draws, have one too; sounds have
 * none.
 */
export function hasPosition(layer: Layer): boolean {
  return isVisual(layer) || Boolean(App.layerType(layer)?.drawGuide);
}

type Switch = { [K in keyof Layer]-?: true extends Layer[K] ? K : never }[keyof Layer];

/**
 * Fields that only tell how the timeline shows a layer: whether it lists the layer's properties (`expanded`) and the
 * layers nested in it (`ipx`). Changes of these fields are saved, but can't be undone.
 */
export const displaySwitches = new Set<Switch>(["expanded", "ipx"]);

/** Returns the keyframe lists of a layer without animation. */
function emptyKeys(): Record<string, Keyframe[]> {
  return { anchor: [], pos: [], scale: [], rotation: [], opacity: [] };
}

/** Creates a layer whose centre is at `pos`. */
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

/** Reads the keyframe lists of a layer from a file and drops invalid keyframes. */
function adoptKeys(raw: Layer): Record<string, Keyframe[]> {
  const isKey = (key: Partial<Keyframe> | null) => Number.isFinite(key?.t) && (key?.v ?? null) !== null;
  const lists = Object.entries(raw.keys ?? emptyKeys());
  return Object.fromEntries(
    lists.map(([prop, keys]) => [prop, Array.isArray(keys) ? keys.filter(isKey) : []]),
  );
}

/**
 * Matches valid label colours. Colours from an opened file are inserted into the CSS of the page. Any other text in
 * their place could change how the page looks.
 */
const COLOR = /^(#[0-9a-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/-]+\))$/i;

/** Fields that only some layers have, each with a sample value. Values of other types than the sample are removed. */
const OPTIONAL_FIELDS = {
  row: "",
  parent: "",
  matte: {},
  speed: 1,
  reverse: false,
  flipH: false,
  flipV: false,
  shy: false,
  childShift: [0, 0],
};

/** Reads a layer from a file. Missing or invalid fields get their defaults; all other fields stay unchanged. */
export function adoptLayer(raw: Layer): Layer {
  const name = App.layerType(raw)?.label ?? "Lớp";
  const {
    id: _id,
    type: _type,
    keys: _keys,
    data: _data,
    rt: _rt,
    ...defaults
  } = newLayer("", "", name, [0, 0]);
  mend(raw, defaults);
  dropInvalid(raw, OPTIONAL_FIELDS);
  if (!COLOR.test(String(raw.labelColor))) delete raw.labelColor;
  raw.rt = {};
  if (!util.isRecord(raw.data)) raw.data = {};
  raw.keys = adoptKeys(raw);
  return raw;
}
