import { App } from "../../core/app";
import type { CompData, Keyframe, Layer, MediaItem } from "../../core/records";

/** A picture of a switch layer that was made from files. */
export interface SwitchItem {
  mediaId?: string;
  name: string;
  /** From the middle of the frame to that of the picture. */
  dx?: number;
  dy?: number;
  /** Absent and 0 count as 1. */
  k?: number;
}

/** What stands for a picture that is a layer of its own, for those who only know the other kind. */
export interface SwitchCompatItem extends SwitchItem {
  layerId: string;
}

/** The `data` of a layer that shows one of several pictures. */
export interface SwitchData {
  /** The frame. */
  w: number;
  h: number;
  /** The picture while no keyframe says otherwise. */
  index: number;
  /** With `compId` a copy of what that composition holds, which is never drawn. */
  items: (SwitchItem | SwitchCompatItem)[];
  /** The hidden composition whose layers are the pictures. */
  compId?: string;
}

/** A medium and the place that it takes in the open composition. */
export interface SwitchFrame {
  media: MediaItem;
  name?: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface SwitchOptions {
  name?: string;
  start?: number;
  dur?: number;
  /** The place in the list of layers. */
  index?: number;
  /** The caller's edit is under way. */
  noEdit?: boolean;
}

export interface SwitchMediaOptions extends SwitchOptions {
  /** The pictures lie where they lay in their PSD document. */
  psd?: boolean;
}

/** Layers that show one of several pictures; keyframes hold each until the next one. */
export interface SwitchApi {
  readonly PROP: "switch:index";
  isSwitch(layer: Layer | null | undefined): layer is Layer;
  /** The pictures are layers of a hidden composition, not media. */
  isPre(layer: Layer): boolean;
  /** That composition. */
  inner(layer: Layer): CompData | null;
  /** Its pictures, the bottom one first. */
  kids(layer: Layer): Layer[];
  count(layer: Layer): number;
  /** The picture's name; empty when it has none. */
  nameOf(layer: Layer, index: number): string;
  /** The picture shown at a time of the layer's composition: everybody who shows it asks here. */
  indexAt(layer: Layer, t: number): number;
  /** The same as a layer of the hidden composition. While one of them is edited there, that one is shown. */
  shownKid(layer: Layer, t: number): Layer | null;
  /** Runs inside an edit. */
  setKeyAt(layer: Layer, t: number, index: number): Keyframe;
  /** Renews the copy in `items`; true when it had changed. */
  syncItems(layer: Layer): boolean;
  /** Every layer that shows pictures of the same hidden composition, this one included. */
  sharing(layer: Layer): Layer[];
  build(frames: readonly SwitchFrame[], options?: SwitchOptions): Layer | null;
  /** Moves the selected pictures into a hidden composition. */
  fromSelection(): Promise<Layer | null>;
  fromMediaItems(items: readonly MediaItem[], options?: SwitchMediaOptions): Layer | null;
  fromFiles(files: readonly File[], options?: SwitchMediaOptions): Promise<Layer | null>;
  /** The media of each folder of a PSD document. */
  psdFolders(group: string): Map<string, MediaItem[]>;
  /** Null when the user is asked for the folder first. */
  fromPsdGroup(group: string, folder?: string): Layer | null;
}

declare module "../../core/app" {
  interface Namespaces {
    Switch?: SwitchApi;
  }
}

export const isSwitch = (layer: Layer | null | undefined): layer is Layer => layer?.type === "switch";

export const Switch = { PROP: "switch:index", isSwitch } as SwitchApi;
App.Switch = Switch;

export const switchData = (layer: Layer): SwitchData => layer.data as unknown as SwitchData;
