import { App } from "../../../core/app";
import type { Composition, Keyframe, Layer } from "../../../core/records";
import { isSavedPicture, type SavedPicture } from "../../../core/saved-picture";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Anim } from "../../../model/anim/api";
import { Project, type SavedLayer } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { namedBy } from "../../../model/refs";
import type { Captured, CharLibApi, SavedCharComp, SaveSource } from "../library-api";

const MAIN = "MAIN";
const LEAST_SECONDS = 0.5;
const NEAR = 1e-9;

/** Their pictures are not stored. */
const UNSUPPORTED = "mouthswap";

/** The moment whose pose stands for the character; keyframes of other compositions stay. */
interface Still {
  comp: string;
  t: number;
}

/** Every keyed property keeps the value of that moment, without its keyframes. */
function freeze(saved: SavedLayer, layer: Layer, t: number): void {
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

/** The files of all media that the layer names in any of its fields. */
function takeMedia(layer: Layer, { payload, blobs, warn }: Captured): void {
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

/** Everything but the id: rows that cut out others, for one, belong to the picture as well. */
function settingsOf({ id: _, aside: _aside, ...settings }: Composition): SavedCharComp {
  return util.clone(settings);
}

function takeComp(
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
    if (still?.comp === key) freeze(record, layer, still.t);
    saved.push(record);
    if (layer.type === UNSUPPORTED) into.warn.push("Lớp “Đổi miệng” chưa hỗ trợ trong thư viện");
    else takeMedia(layer, into);
    const inner = Project.getCompData(hostedComp(layer));
    if (inner && !comps[inner.comp.id])
      takeComp(inner.comp.id, settingsOf(inner.comp), inner.layers, into, still);
  }
}

export const isFigure = (layer: Pick<Layer, "type" | "rig">): boolean =>
  Boolean(App.CharRig?.isFigure(layer));

/** The motions of a character belong to a layer that shows it, which is not saved. */
function takeMotions({ payload }: Captured): void {
  const { layers } = payload.comps[payload.main]!;
  const figure = layers.find(isFigure) ?? layers[0];
  if (!figure) return;
  for (const { mblk, mstr } of Project.allLayers().filter((layer) => hostedComp(layer) === payload.main)) {
    if (mblk) App.MotionBlocks?.handOver(util.clone({ mblk, mstr }) as Layer, figure as Layer);
  }
}

/** Of motions that were over before the item begins, only the pose is left in which they ended. */
function leavePose(layers: readonly SavedLayer[]): void {
  const all = layers.flatMap(({ keys }) => Object.values(keys).flat());
  const going = new Set(all.filter(({ t }) => t > NEAR).map(({ mb }) => mb));
  const isOver = ({ mb }: Keyframe) => mb !== undefined && !going.has(mb);
  for (const { keys } of layers) {
    for (const [prop, list] of Object.entries(keys)) {
      const last = list.findLast(({ t }) => t <= NEAR);
      keys[prop] = list.filter((key) => key === last || !isOver(key));
      if (last && isOver(last)) for (const field of ["mb", "md", "mo"] as const) delete last[field];
    }
  }
}

/**
 * The item begins with its first layer. What the piece of a cut clip shows also ends with its last; layers that ended
 * before the cut are there for the others only, which they carry or cut out.
 */
function startAtZero(
  { comp, layers }: { comp: SavedCharComp; layers: SavedLayer[] },
  piece?: Layer | null,
): void {
  const ends = ({ start, dur }: SavedLayer) => (start || 0) + dur;
  const seen = layers.filter((layer) => ends(layer) > (piece?.srcOffset ?? 0) + NEAR);
  const first = Math.min(...seen.map(({ start }) => start || 0));
  if (!seen.length || (first <= NEAR && !piece)) return;
  for (const layer of layers) {
    layer.start = util.exactTime((layer.start || 0) - first, comp.fps);
    Anim.shiftKeys(layer as Layer, -first, comp.fps);
  }
  if (first > NEAR) leavePose(layers);
  comp.duration = Math.max(LEAST_SECONDS, ...seen.map(ends));
}

/** The moment that the user sees of what is saved. */
export function stillTime({ kind, cl }: SaveSource): number {
  if (kind === "layers") return App.state.time;
  return cl && App.CharRig ? App.CharRig.localTime(cl) : 0;
}

export const capturing = {
  capture(source, { anim = true } = {}) {
    const inner = source.kind === "comp" ? Project.getCompData(source.compId) : null;
    const main = inner?.comp.id ?? MAIN;
    const captured: Captured = {
      payload: { v: 1, kind: source.kind, main, comps: {}, media: {}, anim },
      blobs: {},
      warn: [],
    };
    const { payload, warn } = captured;
    const still = anim ? null : { comp: main, t: stillTime(source) };
    if (inner) {
      takeComp(main, settingsOf(inner.comp), inner.layers, captured, still);
      takeMotions(captured);
      startAtZero(payload.comps[main]!, source.cl?.pieceOf ? source.cl : null);
    } else {
      const layers = source.layers ?? [];
      const { rig: _, ...comp } = settingsOf({ ...App.project.comp, name: source.name });
      takeComp(main, comp, layers, captured, still);
      const [only] = layers;
      payload.single = layers.length === 1 && !hostedComp(only!) && !only!.rig;
      startAtZero(payload.comps[main]!);
    }
    const root = payload.comps[main]!.layers.find(({ rig }) => rig?.root);
    payload.rootId = root?.id ?? null;
    return { ...captured, warn: [...new Set(warn)], root };
  },
} satisfies Partial<CharLibApi>;

/** Drawings as texts that any store can hold. Encoded beside the page's own work, as there may be many. */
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
