import { App } from "../../../../core/app";
import type { Keyframe, Layer, PropValue } from "../../../../core/records";
import type { CharPart } from "../../../characters/auto-rig-api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { dataOf } from "../figure/joints";
import { propOf } from "../figure/pose";
import { tables } from "../figure/tables";

const DEFAULT_HEIGHT_PX = 650;

type Keys = Record<string, Keyframe[]>;

/** Defines a field of `target` whose value is stored elsewhere. */
function defineForwardedField<T extends object, K extends keyof T>(
  target: T,
  field: K,
  get: () => T[K],
  set: (v: T[K]) => void,
) {
  Object.defineProperty(target, field, { get, set, enumerable: true });
}

/**
 * Makes a bone look like a body part of a character, so that ready-made movements for characters also work on
 * skeletons. Changes of the part's values and keyframes are written to the skeleton layer.
 */
function partOf(skeleton: Layer, part: string, bone: string): CharPart {
  const prop = propOf(bone);
  const keys: Keys = { pos: [], scale: [], rotation: [] };
  const bonePart: CharPart = {
    id: `${skeleton.id}#${bone}`,
    start: skeleton.start,
    dur: skeleton.dur,
    rotation: 0,
    pos: [0, 0],
    scale: [100, 100],
    keys,
  };
  const keyList = (field: string, own: string) =>
    defineForwardedField(
      keys,
      field,
      () => (skeleton.keys[own] ??= []),
      (list) => {
        skeleton.keys[own] = list;
      },
    );
  keyList("rotation", prop);
  defineForwardedField(
    bonePart,
    "rotation",
    () => dataOf(skeleton).rot[bone] ?? 0,
    (value) => {
      dataOf(skeleton).rot = { ...dataOf(skeleton).rot, [bone]: value };
    },
  );
  for (const field of ["start", "dur"] as const) {
    defineForwardedField(
      bonePart,
      field,
      () => skeleton[field],
      (value) => {
        skeleton[field] = value;
      },
    );
  }
  if (part !== "hong") return bonePart;
  keyList("pos", "pos");
  defineForwardedField(
    bonePart,
    "pos",
    () => skeleton.pos as PropValue,
    (value) => {
      skeleton.pos = value as Layer["pos"];
    },
  );
  return bonePart;
}

export const proxying = {
  proxyChar(skeleton) {
    skeleton.keys["pos"] ??= [];
    const used = Object.entries(tables.PART2BONE).filter(([, bone]) => Skeleton.isOn(skeleton, bone));
    return {
      compId: App.project.comp.id,
      cl: null,
      root: { rig: { height: DEFAULT_HEIGHT_PX * (dataOf(skeleton).k ?? 1) } },
      layers: App.project.layers,
      parts: Object.fromEntries(used.map(([part, bone]) => [part, partOf(skeleton, part, bone)])),
      skeleton: "real",
      skel: skeleton,
    };
  },
} satisfies Partial<SkeletonApi>;
