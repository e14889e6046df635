import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";
import { newId } from "../../../model/refs";
import type { AttributeClip, Clip, GroupId, Marked } from "./api";

/** The copy on its way onto one clip. */
export interface PasteJob {
  layer: Clip;
  clip: AttributeClip;
  keyframes: boolean;
  /** The group was asked for and is in the copy. */
  wants(group: GroupId): boolean;
  /** Fresh ids by copied ones. Masks, paths, groups and pins of the clip share them. */
  ids: Map<string, string>;
}

export type OwnerKind = "mask:" | "shape:g:" | "pin:";

/** Properties such as "mask:ID:path" name the record that they belong to. */
const OWNED = /^(mask:|shape:g:|pin:)([^:]+)/;

export const ownerOf = (prop: string): string | undefined => OWNED.exec(prop)?.[2];

export function renew({ ids }: PasteJob, id: string, prefix: string): string {
  const fresh = ids.get(id) ?? newId(prefix);
  ids.set(id, fresh);
  return fresh;
}

/** The property under the fresh id of its owner. */
export const renamed = ({ ids }: PasteJob, prop: string): string =>
  prop.replace(OWNED, (_, kind: string, id: string) => kind + (ids.get(id) ?? id));

/** A copy stands on its own: it does not move with the motion block of its source. */
function freeKey(key: Keyframe, t: number): Keyframe {
  const { mb: _, md: __, mo: ___, ...own } = key as Keyframe & { mb?: unknown; md?: unknown; mo?: unknown };
  return { ...util.clone(own), id: newId("k"), t };
}

/**
 * Gives a property the copied keyframes, as far from the clip's start as they were; false when there are
 * none, and the property then has none either.
 */
export function transferKeys({ layer, clip, keyframes }: PasteJob, from: string, to = from): boolean {
  const copied = keyframes ? (clip.keys[from] ?? []) : [];
  delete layer.keys[to];
  if (!copied.length) return false;
  const shift = layer.start - clip.srcStart;
  // Those from before the beginning meet there: the last one counts.
  const byTime = new Map<number, Keyframe>();
  for (const key of copied.toSorted((a, b) => a.t - b.t)) {
    const t = util.snapTime(Math.max(0, key.t + shift));
    byTime.set(t, freeKey(key, t));
  }
  layer.keys[to] = [...byTime.values()];
  return true;
}

/** Copies with fresh ids in place of the present records; the keyframes go and come with them. */
export function exchange<T extends Marked>(
  job: PasteJob,
  kind: OwnerKind,
  prefix: string,
  present: readonly Marked[] | undefined,
  copied: readonly T[],
): T[] {
  const propsOf = (keys: object, owners: readonly Marked[] = []) => {
    const ids = new Set(owners.map(({ id }) => id));
    return Object.keys(keys).filter((prop) => prop.startsWith(kind) && ids.has(ownerOf(prop) ?? ""));
  };
  for (const prop of propsOf(job.layer.keys, present)) delete job.layer.keys[prop];
  const made = copied.map((record) => ({ ...util.clone(record), id: renew(job, record.id, prefix) }));
  for (const prop of propsOf(job.clip.keys, copied)) transferKeys(job, prop, renamed(job, prop));
  return made;
}
