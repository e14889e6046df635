import { App } from "../../../../core/app";
import type { Keyframe, Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { valueOnFrame } from "../../../../model/anim/moving";
import { History } from "../../../../model/history/api";
import { pieceAt, writeAlong } from "../../../../model/pieces";
import { Project } from "../../../../model/project/api";
import { extendFigure } from "../../../../model/project/figure-span";
import { continueMovement } from "../../../../model/project/going-on";
import { hostInPlace, lengthen } from "../../../../model/project/lengthen";
import { hostedComp } from "../../../../model/project/nesting";
import { compIn, timeInside } from "../../../../model/project/within";
import { UI } from "../../../../ui/api";
import type {
  CharMotion,
  CharMotionKey,
  MotionApplyResult,
  MotionInstance,
  OwnMotionsApi,
  UseOptions,
} from "../../own-motions-api";
import { choiceOf, isSkeleton, motionsOf, selecting } from "./state";
import { isMotionProp } from "./take";

const TIME_TOLERANCE_S = 1e-6;
const BONE_PREFIX = "bone:";

const loopsOf = ({ loops }: UseOptions): number => Math.max(1, Math.round(loops ?? 1) || 1);
const speedOf = ({ speed }: UseOptions): number => Math.max(0.05, speed || 1);

/** Returns the name of the property's bone if the skeleton doesn't have this bone, else undefined. */
function missingBone(skeleton: Layer, prop: string): string | undefined {
  if (!prop.startsWith(BONE_PREFIX)) return undefined;
  const id = prop.slice(BONE_PREFIX.length);
  const bone = App.Skeleton?.BY[id];
  return bone && App.Skeleton!.isOn(skeleton, id) ? undefined : (bone?.label ?? id);
}

function valueFrom(
  prop: string,
  { v }: CharMotionKey,
  base: number | number[] | undefined,
): number | number[] {
  if (prop === "rotation") return Number(base ?? 0) + Number(v);
  if (!Array.isArray(v) || !Array.isArray(base)) return v;
  if (prop === "pos") return v.map((one, i) => (base[i] ?? 0) + one);
  return prop === "scale" ? v.map((one, i) => (base[i] ?? 100) * one) : v;
}

/** Returns the valid keyframes. Motions may come from files, so invalid ones are removed before anything changes. */
function validKeys(prop: string, keys: unknown): CharMotionKey[] {
  if (!Array.isArray(keys) || !isMotionProp(prop)) return [];
  const isPair = prop === "pos" || prop === "scale";
  const fits = (v: unknown) =>
    isPair ? Array.isArray(v) && v.length === 2 && v.every(Number.isFinite) : Number.isFinite(v);
  return keys.filter((key) => Number.isFinite(key?.t) && fits(key.v));
}

function writeTrack(
  skeleton: Layer,
  prop: string,
  keys: readonly CharMotionKey[],
  start: number,
  span: number,
  options: UseOptions,
) {
  const [loops, speed] = [loopsOf(options), speedOf(options)];
  const base = Anim.valueRaw(skeleton, prop, start);
  const list = keys.toSorted((a, b) => a.t - b.t) as unknown as Keyframe[];
  const end = start + span * loops;
  skeleton.keys[prop] = (skeleton.keys[prop] ?? []).filter(
    ({ t }) => t < start - TIME_TOLERANCE_S || t > end + TIME_TOLERANCE_S,
  );
  for (let loop = 0; loop < loops; loop++) {
    const begin = start + loop * span;
    for (const [i, key] of list.entries()) {
      const t = util.snapTime(begin + key.t / speed);
      const v = valueOnFrame(list, i, (t - begin) * speed, speed * util.timeOfFrame(1)) as CharMotionKey["v"];
      const written = Anim.setKey(skeleton, prop, t, valueFrom(prop, { ...key, v }, base));
      if (key.interp) Anim.setInterp(written, key.interp);
      else written.smooth = key.smooth;
      App.MotionStrength?.collect(skeleton, prop, written);
    }
  }
  return keys.length * loops;
}

/**
 * Finds the skeleton of a character that was just inserted into the project. Returns an object with the skeleton
 * layer (`s`), the time at which its animation will begin (`t0`), and the layer that shows the character's
 * composition (`cl`).
 */
function skeletonIn(layer: Layer): MotionInstance | null {
  if (isSkeleton(layer)) return { s: layer, compId: null, t0: App.state.time };
  const skeleton = compIn(layer)?.layers.find(isSkeleton);
  return skeleton ? { s: skeleton, compId: hostedComp(layer) ?? null, t0: 0, cl: layer } : null;
}

function applyAt(
  found: MotionInstance,
  motion: CharMotion,
  options: UseOptions,
  label: string,
): MotionApplyResult {
  const { s: skeleton, compId, t0, cl } = found;
  const run = () =>
    App.edit(label, () => {
      const inside = compId ?? App.project.comp.id;
      const end = t0 + ((Number(motion.dur) || 0) / speedOf(options)) * loopsOf(options);
      const host = App.getLayer(cl?.id) ?? hostInPlace(inside);
      const until = lengthen(inside, end, { host });
      const clips: Layer[] = [];
      const [result] = Project.withComp(inside, () => {
        extendFigure([skeleton], t0, until);
        return writeAlong(skeleton, t0, end, (clip) => {
          clips.push(clip);
          return applying.applyMotionTo(clip, motion, t0, options);
        });
      });
      const props = Object.keys(motion.tracks ?? {});
      const lists = clips.flatMap(({ keys }) => props.flatMap((prop) => keys[prop] ?? []));
      const written = lists.filter(({ t }) => t > t0 - TIME_TOLERANCE_S && t < end + TIME_TOLERANCE_S);
      const isPose = (prop: string) => prop.startsWith(BONE_PREFIX);
      for (const { layer, key } of continueMovement(host, new Set(written), { fixed: isPose }))
        App.MotionStrength?.collect(layer, "", key);
      return result!;
    });
  const { MotionStrength } = App;
  if (!MotionStrength) return run();
  return MotionStrength.capture({ run, owner: cl ?? skeleton, amp: options.amp, name: motion.name });
}

function reportResult({ name }: CharMotion, { keys, skipped }: MotionApplyResult): void {
  const missing = skipped.length ? ` — bỏ qua xương không có: ${skipped.join(", ")}` : "";
  UI.toast(`Đã áp chuyển động “${name}” (${keys} keyframe)${missing}`, skipped.length ? "warn" : "ok");
}

type Applying = Pick<OwnMotionsApi, "applyMotionTo" | "instanceOf" | "useMotion" | "applySelectedMotion">;

export const applying: Applying = {
  applyMotionTo(skeleton, { tracks, dur }, start, options = {}) {
    const result: MotionApplyResult = { keys: 0, skipped: [] };
    const span = (Number(dur) || 0) / speedOf(options);
    for (const [prop, given] of Object.entries(tracks ?? {})) {
      const keys = validKeys(prop, given);
      const missing = missingBone(skeleton, prop);
      if (missing) result.skipped.push(missing);
      else if (keys.length) result.keys += writeTrack(skeleton, prop, keys, start, span, options);
    }
    return result;
  },

  instanceOf({ id }) {
    const { comp, layers } = App.project;
    const time = App.state.time;
    const selected = App.getSelectedLayers().map((layer) => pieceAt(layer, time));
    const here = comp.libId === id;
    const skeleton = selected.find((layer) => isSkeleton(layer) && (here || layer.libId === id));
    if (skeleton) return { s: skeleton, compId: null, t0: time };
    for (const clip of selected) {
      const data = compIn(clip);
      const skeletons = data?.layers.filter(isSkeleton) ?? [];
      // A figure that was drawn in this project doesn't come from the library. But if one of its motions was saved
      // there, its skeleton refers to the library item by `libId`.
      const linked = skeletons.find(({ libId }) => libId === id);
      const isFromLibrary = clip.libId === id || data?.comp.libId === id;
      const found = linked ?? (isFromLibrary ? skeletons[0] : undefined);
      if (found)
        return { s: found, compId: data!.comp.id, t0: Math.max(0, timeInside([clip], time)), cl: clip };
    }
    const inside = here && layers.find(isSkeleton);
    return inside ? { s: inside, compId: null, t0: time } : null;
  },

  async useMotion(itemId, motionId, options = {}) {
    const library = App.CharLib!;
    const item = library.get(itemId);
    const motion = item && motionsOf(item).find(({ id }) => id === motionId);
    if (!item || !motion) return null;
    const label = `Chuyển động “${motion.name}”`;
    const found = options.insert ? null : applying.instanceOf(item);
    let result: MotionApplyResult;
    if (found) result = applyAt(found, motion, options, label);
    else {
      const inserted = await library.insert(item);
      const fresh = inserted && skeletonIn(inserted);
      if (!inserted || !fresh) return null;
      // Inserting the character has made an undo step. The motion is merged into this step.
      const since = History.undoStack.at(-2);
      result = { ...applyAt(fresh, motion, options, label), inserted };
      History.mergeTop(since, `Chèn “${item.name}” + ${label}`);
    }
    Renderer.request();
    reportResult(motion, result);
    return result;
  },

  async applySelectedMotion(options) {
    const chosen = selecting.selMotion();
    if (!chosen) {
      UI.toast("Bấm chọn một chuyển động trong Thư viện trước", "warn");
      return null;
    }
    const { item, motion } = chosen;
    return applying.useMotion(item.id, motion.id, { ...choiceOf(item), ...options });
  },
};
