import { vi } from "vitest";
import { App } from "../core/app";
import { Media } from "../engine/media/api";
import { Engine } from "../engine/playback/api";
import { Renderer } from "../engine/renderer/api";
import { states } from "../engine/renderer/state";
import { Viewer } from "../panels/viewer/api";
import { UI } from "../ui/api";
import "../core/util";
import type { Layer, MediaItem } from "../core/records";
import type { MediaMeta } from "./media-item";
import { Project } from "./project/api";
import ".";

/** Fakes of functions from later folders that the document calls. */
export const toast = vi.fn();
Object.assign(UI, { toast });
Object.assign(Engine, { pause() {} });
Object.assign(Renderer, {
  layerState: states.layerState,
  request() {},
  carriersOf: () => [],
  isOpenFrame: () => false,
});
Object.assign(Viewer, { resetViews() {}, exportViews() {} });
App.clipSpeed = (layer) => layer?.speed ?? 1;

/** Fake media library whose items have no files. */
export const items = new Map<string, MediaItem>();
Object.assign(Media, {
  items,
  get: (id: string) => App.Media.items.get(id),
  list: () => [...App.Media.items.values()],
  toJSON: () => App.Media.list(),
  reset() {
    App.Media.items = items;
    items.clear();
  },
  fromJSON(list: readonly MediaMeta[]) {
    items.clear();
    for (const item of list) items.set(item.id, { ...item, missing: true });
  },
});

const size = () => ({ w: 1000, h: 500 });
App.registerLayerType({
  id: "solid",
  label: "Màu",
  defaultDuration: 10_000,
  followsDuration: true,
  getSize: size,
});
App.registerLayerType({ id: "text", label: "Chữ" });
App.registerLayerType({ id: "drawing", label: "Vẽ" });
const fillMedia = (layer: Layer, options: Record<string, unknown>) => {
  layer.data.mediaId = options.mediaId as string;
};
for (const kind of ["image", "video", "audio"] as const) {
  App.registerLayerType({
    id: kind,
    label: kind,
    mediaKind: kind,
    hasAudio: kind !== "image",
    paints: kind === "audio" ? "nothing" : "picture",
    create: fillMedia,
    getSize: size,
  });
}
App.registerLayerType({
  id: "comp",
  label: "Bố cục",
  hostsComp: true,
  create: (layer, options) => {
    layer.data.compId = options.compId as string;
  },
});

/** Adds a layer with these fields below the existing ones of the open composition. */
export function clip(fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.makeBase(fields.type ?? "text"), fields);
  App.project.layers.push(layer);
  return layer;
}

/** Returns the name and row of each layer, from the top. */
export const order = () => App.project.layers.map((layer) => `${layer.name}:${layer.row}`).join(" ");

export function events(): string[] {
  const seen: string[] = [];
  vi.spyOn(App, "emit").mockImplementation(((name: string) => void seen.push(name)) as never);
  return seen;
}
