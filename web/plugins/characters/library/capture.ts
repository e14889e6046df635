import { App } from "../../../core/app";
import type { Composition, Keyframe, Layer } from "../../../core/records";
import { isSavedPicture, type SavedPicture } from "../../../core/saved-picture";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Anim } from "../../../model/anim/api";
import { momentOf } from "../../../model/moment";
import { Project, type SavedLayer } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { namedBy, requiredLayerIds } from "../../../model/refs";
import type { Captured, CharLibApi, SavedCharComp, SaveSource } from "../library-api";

const MAIN_KEY = "MAIN";
const MIN_DURATION_S = 0.5;
const TIME_TOLERANCE_S = 1e-9;

/** Layer type whose pictures the library can't store. */
const UNSUPPORTED_TYPE = "mouthswap";

/**
 * Pose that is kept if the user saves a character without its animation. `comp` is the id of the composition whose
 * layers lose their keyframes, and `t` is the time of the pose in seconds.
 */
interface Still {
  comp: string;
  t: number;
}

/** Replaces the animation of a saved layer with the values at the time `t`. */
function freezePose(saved: SavedLayer, layer: Layer, t: number): void {
  for (const [prop, keys] of Object.entries(layer.keys)) {
    if (!keys.length) continue;
    try {
      Anim.setStatic(saved as Layer, prop, Anim.valueRaw(layer, prop, t)!);
      saved.keys[prop] = [];
    } catch (error) {
      console.warn("[Thư viện]", error);
    }
  }
}

/**
 * Copies the media files that appear in the layer to the new library item. If a file is missing, a warning for the
 * user is added.
 */
function addMedia(layer: Layer, { payload, blobs, warn }: Captured): void {
  for (const id of namedBy(layer, "media")) {
    const item = Media.get(id);
    if (item?.file && !item.missing) {
      const { name, kind, width, height, duration, file } = item;
      const fileName = (file as Partial<File>).name || name;
      payload.media[id] ??= {
        name,
        kind,
        width,
        height,
        duration: duration || 0,
        mime: file.type || "",
        fileName,
      };
      blobs[id] ??= file;
    } else warn.push(`Thiếu media của lớp “${layer.name}”`);
  }
}

/**
 * Returns the composition's settings for a library item, without its id and its layers of unknown types (`aside`).
 * If the composition was cut, `cut` tells how to restore the removed part. It is left out too, because the library
 * item contains only the part that the user has saved.
 */
function settingsOf({ id: _, aside: _aside, cut: _cut, ...settings }: Composition): SavedCharComp {
  return util.clone(settings);
}

function addComp(
  key: string,
  comp: SavedCharComp,
  layers: readonly Layer[],
  into: Captured,
  still: Still | null,
): void {
  const { comps } = into.payload;
  const saved: SavedLayer[] = [];
  comps[key] = { comp, layers: saved };
  for (const layer of layers) {
    const record = Project._ser(layer);
    delete record.uncut;
    if (still?.comp === key) freezePose(record, layer, still.t);
    saved.push(record);
    if (layer.type === UNSUPPORTED_TYPE) into.warn.push("Lớp “Đổi miệng” chưa hỗ trợ trong thư viện");
    else addMedia(layer, into);
    const inner = Project.getCompData(hostedComp(layer));
    if (inner && !comps[inner.comp.id])
      addComp(inner.comp.id, settingsOf(inner.comp), inner.layers, into, still);
  }
}

/**
 * Warns the user if saved layers follow others that aren't saved with them. For example, the mouth of a character may
 * move with a voice that lies beside the character's composition.
 */
function warnOfLost({ payload, warn }: Captured): void {
  const saved = Object.values(payload.comps).flatMap(({ layers }) => layers);
  const ids = new Set(saved.map(({ id }) => id));
  for (const layer of saved) {
    for (const id of requiredLayerIds(layer as Layer)) {
      const lost = ids.has(id) ? null : App.findLayer(id);
      if (lost) warn.push(`“${layer.name}” sẽ không còn theo “${lost.name}”, vì lớp này không được lưu cùng`);
    }
  }
}

export const isFigure = (layer: Pick<Layer, "type" | "rig">): boolean =>
  Boolean(App.CharRig?.isFigure(layer));

/**
 * Copies the motions (`mblk`) and their strength (`mstr`) to the character's main layer in the new library item. In
 * the project, they belong to the layer that shows the character's composition. This layer isn't saved.
 */
function addMotions({ payload }: Captured): void {
  const { layers } = payload.comps[payload.main]!;
  const figure = layers.find(isFigure) ?? layers[0];
  if (!figure) return;
  for (const { mblk, mstr } of Project.allLayers().filter((layer) => hostedComp(layer) === payload.main)) {
    if (mblk) App.MotionBlocks?.handOver(util.clone({ mblk, mstr }) as Layer, figure as Layer);
  }
}

/**
 * Removes the keyframes of motions that ended before time 0, where the saved character begins. Only the pose at time
 * 0 is kept. `mb` is the id of the motion to which a keyframe belongs.
 */
function reduceEndedMotions(layers: readonly SavedLayer[]): void {
  const all = layers.flatMap(({ keys }) => Object.values(keys).flat());
  const going = new Set(all.filter(({ t }) => t > TIME_TOLERANCE_S).map(({ mb }) => mb));
  const isOver = ({ mb }: Keyframe) => mb !== undefined && !going.has(mb);
  for (const { keys } of layers) {
    for (const [prop, list] of Object.entries(keys)) {
      const last = list.findLast(({ t }) => t <= TIME_TOLERANCE_S);
      keys[prop] = list.filter((key) => key === last || !isOver(key));
      if (last && isOver(last)) for (const field of ["mb", "md", "mo"] as const) delete last[field];
    }
  }
}

/**
 * Moves all layers and keyframes to an earlier time, so that the saved character appears at time 0.
 *
 * If the clip was cut and the user saves only one `piece`, the first layer that is visible in this piece comes to
 * time 0. Layers that ended before are saved only because other layers need them as parents or masks.
 */
function startAtZero(
  { comp, layers }: { comp: SavedCharComp; layers: SavedLayer[] },
  piece?: Layer | null,
): void {
  const endOf = ({ start, dur }: SavedLayer) => (start || 0) + dur;
  const visibleLayers = layers.filter((layer) => endOf(layer) > (piece?.srcOffset ?? 0) + TIME_TOLERANCE_S);
  const first = Math.min(...visibleLayers.map(({ start }) => start || 0));
  if (!visibleLayers.length || (first <= TIME_TOLERANCE_S && !piece)) return;
  for (const layer of layers) {
    layer.start = util.exactTime((layer.start || 0) - first, comp.fps);
    Anim.shiftKeys(layer as Layer, -first, comp.fps);
  }
  if (first > TIME_TOLERANCE_S) reduceEndedMotions(layers);
  comp.duration = Math.max(MIN_DURATION_S, ...visibleLayers.map(endOf));
}

/**
 * Returns the time of the picture that shows `source` in the library: the time that the user currently sees, or the
 * nearest one at which the layers are shown. If `source` is a whole composition, this is a time inside it, and `cl`
 * is the layer that shows it.
 */
export function stillTime({ kind, cl, layers = [] }: SaveSource): number {
  if (kind === "layers") return momentOf(layers);
  return cl && App.CharRig ? App.CharRig.localTime(cl) : 0;
}

export const capturing = {
  capture(source, { anim = true } = {}) {
    const inner = source.kind === "comp" ? Project.getCompData(source.compId) : null;
    const main = inner?.comp.id ?? MAIN_KEY;
    const captured: Captured = {
      payload: { v: 1, kind: source.kind, main, comps: {}, media: {}, anim },
      blobs: {},
      warn: [],
    };
    const { payload, warn } = captured;
    const still = anim ? null : { comp: main, t: stillTime(source) };
    if (inner) {
      addComp(main, settingsOf(inner.comp), inner.layers, captured, still);
      addMotions(captured);
      startAtZero(payload.comps[main]!, source.cl?.pieceOf ? source.cl : null);
    } else {
      const layers = source.layers ?? [];
      const { rig: _, ...comp } = settingsOf({ ...App.project.comp, name: source.name });
      addComp(main, comp, layers, captured, still);
      const [only] = layers;
      payload.single = layers.length === 1 && !hostedComp(only!) && !only!.rig;
      startAtZero(payload.comps[main]!);
    }
    warnOfLost(captured);
    const root = payload.comps[main]!.layers.find(({ rig }) => rig?.root);
    payload.rootId = root?.id ?? null;
    return { ...captured, warn: [...new Set(warn)], root };
  },
} satisfies Partial<CharLibApi>;

/**
 * Converts drawings to data URLs, which every kind of storage can hold. They are encoded in parallel, since there may
 * be many.
 */
export async function packPictures({ comps }: Captured["payload"]): Promise<void> {
  const drawings = Object.values(comps).flatMap(({ layers }) =>
    layers.filter(({ data }) => isSavedPicture(data["png"])),
  );
  const pack = async ({ data }: SavedLayer) => {
    const picture = data["png"] as SavedPicture;
    data["png"] = await picture
      .file()
      .then(util.dataAddress)
      .catch(() => picture.toJSON());
  };
  await Promise.all(drawings.map(pack));
}
