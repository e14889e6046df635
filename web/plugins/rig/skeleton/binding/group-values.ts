import { App } from "../../../../core/app";
import { at, type Pair } from "../../../../core/geometry";
import type { Keyframe, Layer, Matrix } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import { newId } from "../../../../model/refs";
import type { GroupTransform, ShapeGroupEntry } from "../../../shapes/shape-layer-api";

type Field = keyof GroupTransform;

/** Reads and changes the transform of a shape layer's group, including all its keyframes. */
export class GroupValues {
  constructor(
    readonly layer: Layer,
    readonly group: ShapeGroupEntry,
  ) {}

  keys(field: Field): Keyframe[] {
    return Anim.sorted(this.layer, this.group.prop(field));
  }

  at(field: Field, t: number): number {
    const value = Anim.valueRaw(this.layer, this.group.prop(field), t);
    return typeof value === "number" ? value : App.Shape!.TF_DEF[field];
  }

  /**
   * Whether the rotation or scale of the shape group is animated. The group's anchor must then stay where it is,
   * because the animation turns about the anchor.
   */
  get turnsItself(): boolean {
    return (["rot", "scaleX", "scaleY"] as const).some((field) => this.keys(field).length);
  }

  change(field: Field, change: (value: number) => number): void {
    const prop = this.group.prop(field);
    const own = Anim.getStatic(this.layer, prop);
    Anim.setStatic(this.layer, prop, change(typeof own === "number" ? own : App.Shape!.TF_DEF[field]));
    for (const key of this.keys(field)) key.v = change(Number(key.v));
  }

  /** Transforms all positions of the shape group by a matrix. */
  movePlaces(matrix: Matrix): void {
    const fields = ["posX", "posY"] as const;
    const keys = fields.map((field) => this.keys(field));
    // x and y depend on each other when a matrix is applied, so both need keyframes at the same times.
    const all = new Map(keys.flat().map((key) => [key.t, key]));
    const times = [...all.keys()].sort((a, b) => a - b);
    const placeAt = (t: number): Pair => at(matrix, [this.at("posX", t), this.at("posY", t)]);
    const places = times.map(placeAt);
    const rest = places[0] ?? placeAt(0);
    for (const [axis, field] of fields.entries()) {
      const prop = this.group.prop(field);
      Anim.setStatic(this.layer, prop, rest[axis]!);
      if (!times.length) continue;
      this.layer.keys[prop] = times.map((t, i) => {
        const own = keys[axis]!.find((key) => key.t === t);
        return { ...(own ?? { ...all.get(t)!, id: newId("k") }), v: places[i]![axis]! };
      });
    }
  }
}
