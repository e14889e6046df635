import { App } from "../../../core/app";
import { minus, type Pair, pairOf, plus } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { type IncomingMedium, Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { moveKeys, withTimesBefore } from "../../../model/anim/moving";
import { currentDestination } from "../../../model/moment";
import { Project, type SavedComp } from "../../../model/project/api";
import { extendLastPictures } from "../../../model/project/figure-span";
import { ceilToFrame } from "../../../model/project/timing";
import { Tracks } from "../../../model/tracks/api";
import type { DropPlace } from "../../../panels/api";
import { UI } from "../../../ui/api";
import type { CompRig } from "../auto-rig-api";
import { CharLib, type CharLibApi, type CharPayload, type LibraryItem } from "../library-api";
import { isFigure } from "./capture";
import { insertMedia } from "./media";
import { isSkeleton } from "./source";

/**
 * Maximum duration in seconds of an inserted character without animation. Normally, the character lasts until the end
 * of the composition.
 */
const MAX_STILL_DURATION_S = 600;
const MIN_DURATION_S = 0.5;

const payloadOf = (item: LibraryItem) => item.payload as CharPayload;

/**
 * Adds the item's media to the project, where they get new ids. Returns a map from the old ids, which the item's
 * layers use, to the new ones. If `ids` is given, only the media with these old ids are added.
 */
export async function addMediaToProject(
  item: LibraryItem,
  ids?: readonly string[],
): Promise<Map<string, string>> {
  const all = Object.entries(payloadOf(item).media ?? {});
  const wanted = all.filter(([id]) => !ids || ids.includes(id));
  const media = wanted.map(
    ([id, meta]): IncomingMedium => ({
      meta: { ...meta, id, size: meta.size ?? item.blobs[id]?.size ?? 0, srcKind: "lib" },
      file: item.blobs[id],
    }),
  );
  return (await Media.bringIn(media, { group: `Thư viện: ${item.name}` })).ids;
}

/**
 * Returns the record that marks the item's main composition as a character. If the item was saved as single layers,
 * the record doesn't exist yet and is created here.
 */
function rigOf(item: LibraryItem): CompRig | undefined {
  const { main, comps, rootId } = payloadOf(item);
  return comps[main]!.comp.rig ?? (rootId ? { skeleton: item.skeleton ?? "real", rootId } : undefined);
}

/**
 * Returns the item's compositions, the main one first. The main composition lasts for `seconds`, rounded
 * up to whole frames.
 */
function compsOf(item: LibraryItem, seconds: number): SavedComp[] {
  const { main, comps } = payloadOf(item);
  const { fps, autoFit } = App.project.comp;
  const settings = (key: string) => ({
    autoFit,
    ...comps[key]!.comp,
    fps: comps[key]!.comp.fps || fps,
    id: key,
  });
  const first = settings(main);
  const duration = ceilToFrame(seconds, first.fps);
  const others = Object.keys(comps).filter((key) => key !== main);
  return [
    {
      comp: { ...first, name: item.name, duration, libId: item.id, rig: rigOf(item) },
      layers: comps[main]!.layers,
    },
    ...others.map((key) => ({ comp: settings(key), layers: comps[key]!.layers })),
  ] as SavedComp[];
}

const markSkeletons = (layers: readonly Layer[], { id }: LibraryItem): void => {
  for (const layer of layers) if (isSkeleton(layer)) layer.libId = id;
};

function moveTo(layer: Layer, point: Pair): void {
  const movement = minus(point, layer.pos);
  layer.pos = point;
  for (const key of layer.keys["pos"] ?? []) key.v = plus(key.v as Pair, movement);
}

/** Inserts the item's only layer into the open composition, together with the compositions that the layer shows. */
function insertSingle(item: LibraryItem, media: Map<string, string>, point?: Pair): Layer | null {
  const { main, comps } = payloadOf(item);
  const others = Object.keys(comps).filter((key) => key !== main);
  const { layers } = Project.bringIn({
    layers: comps[main]!.layers,
    comps: others.map((key) => ({ ...comps[key], comp: { ...comps[key]!.comp, id: key } })) as SavedComp[],
    media,
  });
  const [layer] = layers;
  if (!layer) return null;
  const start = util.snapTime(App.state.time);
  moveKeys(withTimesBefore(Object.values(layer.keys).flat()), start - layer.start);
  layer.start = start;
  // The layer may come from a composition with another frame rate.
  Project.snapLayerTiming(layer);
  if (point) moveTo(layer, point);
  layer.row = Tracks.newRowId();
  markSkeletons(layers, item);
  App.project.layers.splice(Project.insertIndex(null, [layer]), 0, layer);
  App.setSelection([layer.id]);
  return layer;
}

/** Inserts the item as a new composition and adds a layer that shows it. */
function insertComp(item: LibraryItem, media: Map<string, string>, point?: Pair): Layer {
  const { width, height, duration } = App.project.comp;
  const saved = payloadOf(item).comps[payloadOf(item).main]!.comp;
  const room = Math.max(MIN_DURATION_S, duration - App.state.time);
  const dur = util.snapTime(Math.max(saved.duration, Math.min(room, MAX_STILL_DURATION_S)));
  const { comps } = Project.bringIn({ comps: compsOf(item, dur), media });
  const [{ comp, layers }] = comps as [(typeof comps)[0]];
  Project.withComp(comp.id, () => extendLastPictures(saved.duration));
  markSkeletons(layers, item);
  const layer = Project.addLayer("comp", { compId: comp.id, dur, name: item.name });
  const scale = 100 * Math.min(1, width / comp.width, height / comp.height);
  Object.assign(layer, { libId: item.id, scale: [scale, scale] });
  if (point) layer.pos = point;
  for (const figure of layers.filter(isFigure)) App.MotionBlocks?.handOver(figure, layer);
  return layer;
}

async function insertCharacter(item: LibraryItem, point: DropPlace["point"]): Promise<Layer | null> {
  const destination = currentDestination();
  const media = await addMediaToProject(item);
  // The user may have opened another project while the media were being added.
  if (!destination.exists()) return null;
  const place = point && pairOf(point);
  const layer = destination.edit(`Chèn “${item.name}” từ thư viện`, () =>
    (payloadOf(item).single ? insertSingle : insertComp)(item, media, place),
  );
  Renderer.request();
  const next = item.rigged ? " (đã rig — Nhân vật > Chuyển động mẫu)" : "";
  // Inserting fails if the layer's type is unknown to this version of the program.
  if (layer) UI.toast(`Đã chèn “${item.name}”${next}`, "ok");
  else UI.toast(`Không chèn được “${item.name}”`, "error");
  return layer;
}

export const inserting = {
  async insert(given, point, place) {
    const item = typeof given === "string" ? CharLib.get(given) : given;
    if (!item) return null;
    return CharLib.isMedia(item) ? insertMedia(item, { point, place }) : insertCharacter(item, point);
  },
} satisfies Partial<CharLibApi>;
