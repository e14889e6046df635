import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { valueOnFrame } from "../../../model/anim/moving";
import type { AttributeClip, AttributePaste, RecordWithId, SeenValue } from "../../../model/attributes";
import { newId } from "../../../model/refs";

/**
 * Copies a keyframe. The fields `mb`, `md` and `mo` are left out: they connect the keyframe with a ready-made
 * movement (motion block) of the source layer.
 */
function copyOfKey(key: Keyframe, t: number): Keyframe {
  const { mb: _, md: __, mo: ___, ...own } = key as Keyframe & { mb?: unknown; md?: unknown; mo?: unknown };
  return { ...util.clone(own), id: newId("k"), t };
}

export class PasteJob implements AttributePaste {
  /** Ids of pasted masks, paths, groups and pins, by the ids of the copied ones. */
  readonly #ids = new Map<string, string>();
  /**
   * Properties of masks, paths, groups and pins have names such as "mask:ID:path". This set contains the beginnings
   * of these names, such as "mask:", for all kinds of things that were pasted.
   */
  readonly #pastedPrefixes = new Set<string>();

  constructor(
    readonly layer: Layer,
    readonly clip: AttributeClip,
    readonly wants: (group: string) => boolean,
    readonly keyframes: boolean,
  ) {}

  renew(id: string, prefix: string): string {
    const fresh = this.#ids.get(id) ?? newId(prefix);
    this.#ids.set(id, fresh);
    return fresh;
  }

  /**
   * Returns the name that a copied property has on the target layer, with the new id of the mask, path, group or pin
   * to which the property belongs. Returns undefined if this mask, path, group or pin wasn't pasted.
   */
  renamed(prop: string): string | undefined {
    for (const owner of this.#pastedPrefixes) {
      if (!prop.startsWith(owner)) continue;
      const [id = "", ...rest] = prop.slice(owner.length).split(":");
      const fresh = this.#ids.get(id);
      return fresh && [owner + fresh, ...rest].join(":");
    }
    return undefined;
  }

  transferKeys(prop: string): boolean {
    return this.#transfer(prop, prop);
  }

  putValue(prop: string, { cur, st }: SeenValue): void {
    const keyed = this.transferKeys(prop);
    Anim.setStatic(this.layer, prop, keyed ? st : cur);
    this.layer.keys[prop] ??= [];
  }

  exchange<T extends RecordWithId>(
    owner: string,
    prefix: string,
    present: readonly RecordWithId[] = [],
    copied: readonly T[],
  ): T[] {
    const { layer, clip } = this;
    this.#pastedPrefixes.add(owner);
    const propsOf = (keys: object, records: readonly RecordWithId[]) =>
      Object.keys(keys).filter((prop) =>
        records.some(({ id }) => prop === owner + id || prop.startsWith(`${owner}${id}:`)),
      );
    for (const prop of propsOf(layer.keys, present)) delete layer.keys[prop];
    const made = copied.map((record) => ({ ...util.clone(record), id: this.renew(record.id, prefix) }));
    for (const prop of propsOf(clip.keys, copied)) this.#transfer(prop, this.renamed(prop)!);
    return made;
  }

  /**
   * Copies the keyframes of the property `from` of the copied clip to the property `to` of the target layer. Their
   * times relative to the start of the clip stay the same. Returns false if there are none.
   */
  #transfer(from: string, to: string): boolean {
    const { layer, clip, keyframes } = this;
    const copied = keyframes ? (clip.keys[from] ?? []) : [];
    delete layer.keys[to];
    if (!copied.length) return false;
    const shift = layer.start - clip.srcStart;
    // Keyframes that would lie before the composition's beginning all move to time 0, where only the last one is
    // kept.
    const byTime = new Map<number, Keyframe>();
    const keys = copied.toSorted((a, b) => a.t - b.t);
    for (const [i, key] of keys.entries()) {
      const t = util.snapTime(Math.max(0, key.t + shift));
      const v = key.t + shift > 0 ? valueOnFrame(keys, i, t - shift, util.timeOfFrame(1)) : key.v;
      byTime.set(t, { ...copyOfKey(key, t), v: Anim._copy(v) });
    }
    layer.keys[to] = [...byTime.values()];
    return true;
  }
}
