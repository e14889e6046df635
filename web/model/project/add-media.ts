import { App } from "../../core/app";
import type { Composition, Layer, MediaItem } from "../../core/records";
import { layerTypes } from "../../core/registry";
import { util } from "../../core/util";
import { filmSize } from "../film-size";
import { type CompItem, shownLength } from "../media-item";
import { Tracks } from "../tracks/api";
import { type PlaceOptions, Project, type ProjectApi } from "./api";
import { mayEnter } from "./nesting";

const MAX_FRAME_SIDE = 3840;
const MAX_DURATION_SECONDS = 3600;
const DEFAULT_DURATION_SECONDS = 10;

const length = (seconds: number): number =>
  util.clamp(seconds || DEFAULT_DURATION_SECONDS, 1, MAX_DURATION_SECONDS);

type Adapted = Partial<Pick<Composition, "width" | "height" | "fps" | "duration">>;

/**
 * Adapts an empty composition to its first item. The item sets the duration, and the frame size unless the user has
 * chosen one.
 */
function adaptComp({ width, height, ...rest }: Adapted): void {
  Project.setComp(App.project.comp.ownSize || !width ? rest : { width, height, ...rest });
}

function adaptTo(item: MediaItem): void {
  if (item.kind === "audio") {
    adaptComp({ duration: Math.max(1, Math.ceil(item.duration || DEFAULT_DURATION_SECONDS)) });
  } else if (item.width && item.height) {
    const duration = item.kind === "image" ? DEFAULT_DURATION_SECONDS : length(shownLength(item));
    const [width, height] = filmSize(item.width & ~1, item.height & ~1, MAX_FRAME_SIDE);
    adaptComp({ width, height, duration });
  }
}

/**
 * Rounds the clip to whole frames and moves it to the row under the pointer if there is free space. Media files
 * rarely last a whole number of frames; without rounding, the next clip couldn't begin right after this one.
 */
function placeClip(layer: Layer, rowId: string | null | undefined): void {
  Project.snapLayerTiming(layer);
  const row = rowId ? Tracks.rowById(rowId) : null;
  if (!row || !Tracks.sameKind(row.type, layer) || row.clips.some((clip) => clip.locked)) return;
  if (Tracks.isFree(row.id, layer.start, layer.dur, [layer.id])) Project.placeInRow(layer, row.id);
}

function shrinkToFit(layer: Layer, nested: Composition): void {
  const { width, height } = App.project.comp;
  const k = Math.min(1, width / (nested.width || width), height / (nested.height || height));
  if (k < 1) layer.scale = [k * 100, k * 100];
}

/** Returns the label of the undo step that adds these items. */
export const additionLabel = ([first, ...more]: readonly (MediaItem | CompItem)[]): string =>
  more.length ? `Thêm ${more.length + 1} mục` : `Thêm ${first?.name}`;

/** An item that can be added to the open composition: the label of the undo step, and the work itself. */
interface Addition {
  label: string;
  add(): Layer;
}

function additionOfComp(
  { compId }: Pick<CompItem, "compId">,
  time: number | undefined,
  { row, aboveRow, select }: PlaceOptions,
): Addition | null {
  const nested = Project.getCompData(compId)?.comp;
  if (!nested || !mayEnter(nested.id)) return null;
  const { width, height, fps, duration, name } = nested;
  const add = () => {
    const first = !App.project.layers.length;
    if (first) adaptComp({ width, height, fps, duration: length(duration) });
    const start = first ? 0 : time;
    const given = { compId: nested.id, start, dur: duration, name, aboveRow: aboveRow ?? row, select };
    const layer = Project.addLayer("comp", given);
    shrinkToFit(layer, nested);
    placeClip(layer, row);
    return layer;
  };
  return { label: `Thêm bố cục "${name}"`, add };
}

function additionOf(
  item: MediaItem | CompItem,
  time: number | undefined,
  options: PlaceOptions,
): Addition | null {
  if (item.kind === "comp") return additionOfComp(item, time, options);
  const type = layerTypes.registered().findLast((def) => def.mediaKind === item.kind);
  if (!type) return null;
  const { row, aboveRow, select } = options;
  const add = () => {
    const first = !App.project.layers.length;
    if (first) adaptTo(item);
    const start = first ? 0 : time;
    const given = { mediaId: item.id, start, aboveRow: aboveRow ?? row, select };
    const layer = Project.addLayer(type.id, given);
    placeClip(layer, row);
    return layer;
  };
  return { label: `Thêm ${item.name}`, add };
}

const addAsEdit = (addition: Addition | null): Layer | null =>
  addition && App.edit(addition.label, addition.add);

/** Adds media and compositions to the open composition as layers. */
export const addMedia = {
  addMedia: (item: MediaItem | CompItem, time?: number, options: PlaceOptions = {}): Layer | null =>
    addAsEdit(additionOf(item, time, options)),

  addCompItem: (item: Pick<CompItem, "compId">, time?: number, options: PlaceOptions = {}): Layer | null =>
    addAsEdit(additionOfComp(item, time, options)),

  addInTurn(items, from, place) {
    const added: Layer[] = [];
    let time = from;
    const add = () => {
      for (const item of items) {
        // All items are added in one edit. Separate edits would be slow, because the program goes through the whole
        // project after each edit.
        const layer = additionOf(item, time, { ...place(item, added.at(-1)), select: false })?.add();
        if (!layer) continue;
        added.push(layer);
        // The next item begins where this film or picture ends, or together with this sound. Use the layer's real
        // times, because the first clip of an empty composition always starts at 0.
        time = item.kind === "audio" ? layer.start : Project.layerEnd(layer);
      }
      if (added.length) App.setSelection(added.map(({ id }) => id));
    };
    if (items.length) App.edit(additionLabel(items), add, { whole: true });
    return added;
  },
} satisfies Partial<ProjectApi>;
