import { App } from "../../core/app";
import type { LayerTypeDef } from "../../core/defs";
import type { Layer, PropValue } from "../../core/records";
import { layerTypes } from "../../core/registry";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { History } from "../history/api";
import { hasPosition, newLayer } from "../layer";
import { redirectRefs } from "../pieces";
import { Tracks } from "../tracks/api";
import { replaceItems } from "../tracks/place";
import { type AddLayerOptions, Project, type ProjectApi } from "./api";
import { allLayersIn, removeAside } from "./format/aside";
import { rememberCarried } from "./leaving";
import { emptyRt, mediaAddresses } from "./media";
import { floorToFrame } from "./timing";

/** Default duration of a new layer in seconds. */
export const DEFAULT_DURATION = 5;
/**
 * New layers are usually shortened so that they end together with the composition. If less than this many seconds of
 * a layer would remain, it keeps its full length.
 */
const MIN_REMAINING_SECONDS = 0.5;

export const changedStructure = (): void => History.announce({ structure: true });

/** Returns the duration of a new layer. The first layer fills the whole composition. */
function usualDuration(
  { lastsToEnd, mediaKind, defaultDuration = DEFAULT_DURATION }: LayerTypeDef,
  start: number,
) {
  const { comp, layers } = App.project;
  const room = comp.duration - start;
  const keeps = lastsToEnd || !(mediaKind || layers.length);
  return keeps && room >= MIN_REMAINING_SECONDS ? room : defaultDuration;
}

/**
 * Shortens a new layer that would last longer than the open composition. Videos and sounds keep their length. With
 * `within`, every layer must fit into the composition. A layer on the last frame, where playback ends, would be shown
 * for a single frame that nobody notices, so it begins earlier.
 */
function clipToComp(layer: Layer, type: LayerTypeDef, within = false): void {
  const duration = util.snapTime(App.project.comp.duration);
  const isOnLastFrame = util.frameOf(duration - layer.start) <= 1;
  if (within && isOnLastFrame) layer.start = Math.max(0, floorToFrame(duration - MIN_REMAINING_SECONDS));
  const room = duration - layer.start;
  if (within || (!type.mediaKind && room >= MIN_REMAINING_SECONDS)) layer.dur = Math.min(layer.dur, room);
}

/** Whether the layer has the name of what it shows: a medium, a composition or a text. */
const isNamedAfterContent = ({ data }: Layer): boolean => Boolean(data.mediaId ?? data.compId ?? data.text);

function createLayer(type: LayerTypeDef, options: AddLayerOptions): Layer {
  const layer = Project.makeBase(type.id, type.label);
  layer.start = util.snapTime(options.start ?? App.state.time);
  layer.dur = usualDuration(type, layer.start);
  type.create?.(layer, options);
  clipToComp(layer, type, options.within);
  if (options.dur) layer.dur = options.dur;
  if (options.name) layer.name = options.name;
  else if (!isNamedAfterContent(layer)) layer.name = Tracks.nameForNew(layer.name);
  Project.ensureRt(layer);
  return layer;
}

/** Adds, removes and reorders layers of the open composition. */
export const layers = {
  makeBase(type: string, name?: string): Layer {
    const { width, height } = App.project.comp;
    return newLayer(Project.allocLayerId(), type, name || type, [width / 2, height / 2]);
  },

  ensureRt(layer: Layer): void {
    layer.rt ??= {};
    const source = mediaAddresses(layer);
    if (layer.rt._ok && layer.rt._source !== source) emptyRt(layer);
    if (layer.rt._ok) return;
    const type = App.layerType(layer);
    if (!layer.rt.dormant || type?.serialize) type?.init?.(layer);
    layer.rt._ok = true;
    layer.rt._source = source;
  },

  addLayer(typeId: string, given: AddLayerOptions = {}): Layer {
    const type = layerTypes.get(typeId);
    if (!type) throw new Error(`Không có loại lớp: ${typeId}`);
    const { duration: dur } = App.project.comp;
    const options = given.background ? { start: 0, dur, aboveRow: "__bottom", ...given } : given;
    const layer = createLayer(type, options);
    layer.row = options.row || Tracks.newRowId(App.project.comp);
    App.project.layers.splice(options.index ?? Project.insertIndex(options.aboveRow, [layer]), 0, layer);
    if (options.select !== false) App.setSelection([layer.id]);
    changedStructure();
    return layer;
  },

  insertIndex(aboveRow?: string | null, added: readonly Layer[] = []): number {
    const all = App.project.layers;
    if (aboveRow === "__bottom") return all.length;
    // Sounds usually lie at the bottom of the timeline. A new picture right above a selected sound would be hidden
    // behind other pictures. So a new picture is inserted above the selected picture, and selected sounds are
    // ignored.
    const addsPicture = !added.length || added.some(hasPosition);
    const isNeighbour = (layer: Layer) =>
      App.state.selection.includes(layer.id) && (hasPosition(layer) || !addsPicture);
    const above = aboveRow ?? all.find(isNeighbour)?.row;
    return above
      ? Math.max(
          0,
          all.findIndex((layer) => layer.row === above),
        )
      : 0;
  },

  placeInRow(layer: Layer, rowId: string): void {
    const all = App.project.layers;
    const from = all.indexOf(layer);
    if (from >= 0) all.splice(from, 1);
    layer.row = rowId;
    all.splice(all.findLastIndex((one) => one.row === rowId) + 1, 0, layer);
  },

  removeLayers(ids: readonly string[]): void {
    const removedIds = new Set(ids);
    const { comp, layers } = App.project;
    // This composition contains the pictures of a switch layer, which finds them by their position. So layers of types
    // that this program doesn't know must keep their places among the others.
    if (comp.swOf) removeAside(comp, ids, allLayersIn({ comp, layers }));
    const [removed, kept] = [true, false].map((out) =>
      layers.filter(({ id }) => removedIds.has(id) === out),
    ) as [Layer[], Layer[]];
    removed.forEach(Project._pauseLayer);
    redirectRefs(removed, kept);
    const settle = rememberCarried(kept, removedIds, App.state.time);
    for (const layer of kept) {
      if (!layer.parent || !removedIds.has(layer.parent)) continue;
      // If the deleted parent was part of a cut clip, another clip of its row may become the parent.
      const row = layer.row && Tracks.meta(layer.row)?.parent;
      layer.parent = (row && Tracks.activeClip(row, layer.start, kept)?.id) || null;
    }
    replaceItems(layers, kept);
    settle();
    App.setSelection(App.state.selection.filter((id) => kept.some((layer) => layer.id === id)));
    changedStructure();
  },

  moveLayer(id: string, index: number): void {
    const all = App.project.layers;
    const layer = Project._byId(id);
    if (!layer) return;
    const to = util.clamp(index, 0, all.length - 1);
    all.splice(all.indexOf(layer), 1);
    if (all.some((one) => one.row === layer.row)) layer.row = Tracks.newRowId(App.project.comp);
    all.splice(to, 0, layer);
    Tracks.normalize();
    changedStructure();
  },

  setProp(layer: Layer, prop: string, value: PropValue, time?: number): void {
    Anim.setValue(layer, prop, value, time);
    History.announce({ source: "prop" });
  },

  _byId: (id: string): Layer | null => App.getLayer(id),

  layerEnd(layer: Layer): number {
    return layer.start + layer.dur;
  },
} satisfies Partial<ProjectApi>;
