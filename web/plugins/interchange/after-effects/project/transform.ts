import type { LayerState } from "../../../../core/defs";
import type { Pair } from "../../../../core/geometry";
import type { Layer, PropValue } from "../../../../core/records";
import { stateModifiers } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import type { AEKey, AEProperty, AETransform, AEValue } from "../../after-effects-api";
import { bakedKeys, keyList, MAX_NUMBER_ERROR, MAX_PLACE_ERROR, mapValue, num, r6, vnum } from "../values";
import type { LayerJob } from "./build-state";
import { isCarried, movementBeyondParent, withMovement } from "./carried";
import { type ExpressionPlan, exprPlan } from "./expressions";

interface TransformProp {
  /** Name of the property in the exported layer's transform. */
  id: keyof AETransform;
  state: keyof LayerState;
  label: string;
  defaultValue: PropValue;
  /** A keyframe is dropped if it differs by at most this much from the line between its neighbours. */
  eps: number;
  read(state: LayerState): PropValue;
}

const PROPS: readonly TransformProp[] = [
  {
    id: "anchor",
    state: "anchor",
    label: "Điểm neo",
    defaultValue: [0, 0],
    eps: MAX_PLACE_ERROR,
    read: (s) => s.anchor,
  },
  {
    id: "pos",
    state: "pos",
    label: "Vị trí",
    defaultValue: [0, 0],
    eps: MAX_PLACE_ERROR,
    read: (s) => s.pos,
  },
  {
    id: "scale",
    state: "scale",
    label: "Tỉ lệ",
    defaultValue: [100, 100],
    eps: MAX_PLACE_ERROR,
    read: (s) => s.scale,
  },
  { id: "rotation", state: "rot", label: "Xoay", defaultValue: 0, eps: MAX_NUMBER_ERROR, read: (s) => s.rot },
  {
    id: "opacity",
    state: "opacity",
    label: "Độ mờ",
    defaultValue: 100,
    eps: MAX_NUMBER_ERROR,
    read: (s) => s.opacity * 100,
  },
];

/** Name for movement by bones in warnings to the user. */
const CARRIED_BY_BONES = "Theo xương";

export const hasFade = ({ fadeIn, fadeOut }: Layer): boolean => num(fadeIn) > 0 || num(fadeOut) > 0;

/** Returns corrections for properties that After Effects measures differently from this program, by property name. */
function corrections(job: LayerJob): Partial<Record<keyof AETransform, (value: Pair) => Pair>> {
  const { layer, data } = job;
  const mirror: Pair = [layer.flipH ? -1 : 1, layer.flipV ? -1 : 1];
  const parent = layer.parent ? data.layers.find(({ id }) => id === layer.parent) : null;
  const [x, y] = parent?.childShift ?? [0, 0];
  return {
    // Adding zero turns -0 into 0.
    scale: ([sx, sy]) => [sx * mirror[0] + 0, sy * mirror[1] + 0],
    pos: ([px, py]) => [r6(px + x), r6(py + y)],
  };
}

/**
 * Returns the transform properties that are changed by more than keyframes, for example by expressions. The map's
 * values are the names of the responsible features.
 */
function drivers(job: LayerJob): Map<keyof LayerState, string> {
  const found = new Map<keyof LayerState, string>();
  for (const { id, changes, label } of stateModifiers.sorted()) {
    const changed = changes?.(job.layer) ?? PROPS.map(({ state }) => state);
    for (const what of changed) if (!found.has(what)) found.set(what, label?.(what) ?? id);
  }
  if (isCarried(job.layer))
    for (const what of ["pos", "scale", "rot"] as const) found.set(what, CARRIED_BY_BONES);
  return found;
}

/** Returns the layer's state (position, scale, opacity and so on) at the given times, including movement by bones. */
function statesOf({ layer }: LayerJob, times: readonly number[]): LayerState[] {
  const states = times.map((t) => Renderer.layerState(layer, t));
  return isCarried(layer) ? withMovement(states, (i) => movementBeyondParent(layer, times[i]!)) : states;
}

/**
 * Returns the opacity's keyframes for a layer with fades but without other changes of its opacity. At most four
 * keyframes are needed.
 */
function fadeKeys({ start, dur, fadeIn, fadeOut }: Layer, opacity: number): AEKey<number>[] {
  const [from, to] = [num(start), num(start + dur)];
  const key = (t: number, v: number): AEKey<number> => ({ t: r6(t), v, i: "linear" });
  return [
    ...(num(fadeIn) > 0 ? [key(from, 0), key(from + fadeIn, opacity)] : [key(from, opacity)]),
    ...(num(fadeOut) > 0 ? [key(to - fadeOut, opacity), key(to, 0)] : []),
  ];
}

/** Exports the transform properties of a layer: anchor, position, scale, rotation and opacity. */
class Transform {
  /** Names of the features that change a property in addition to its keyframes, by property. */
  readonly #drivers: Map<keyof LayerState, string>;
  /** The layer's state in each frame. Computed when the first property needs it, and shared by all properties. */
  #states?: LayerState[];
  /** Number of properties that are exported with a keyframe for every frame. */
  baked = 0;

  constructor(private readonly job: LayerJob) {
    this.#drivers = drivers(job);
  }

  #bake(prop: TransformProp): AEValue<PropValue> {
    this.baked++;
    const times = this.job.framesOfAll();
    this.#states ??= statesOf(this.job, times);
    const states = this.#states;
    return { keys: bakedKeys(times, (i) => prop.read(states[i]!), prop.eps) };
  }

  #bakedExpression(prop: TransformProp): AEValue<PropValue> {
    const { job } = this;
    const text = String(job.layer.expr?.[prop.id]?.text).replace(/\r\n|[\r\n]/g, " ");
    job.notes.push(`Biểu thức gốc (${prop.label}, đã bake): ${text}`);
    job.warn(
      "Lớp",
      `: biểu thức của ${prop.label} được bake thành keyframe từng khung (bản gốc ghi trong chú thích lớp).`,
    );
    return this.#bake(prop);
  }

  /**
   * Whether the expression must be exported as a keyframe for every frame, because After Effects can't run it, or
   * because it would override the layer's mirroring or fade.
   */
  #mustBake({ id }: TransformProp, plan: ExpressionPlan): boolean {
    const { layer } = this.job;
    const mirrored = id === "scale" && (layer.flipH || layer.flipV);
    return plan.bake || Boolean(mirrored) || (id === "opacity" && hasFade(layer));
  }

  #faded(prop: TransformProp): AEValue<PropValue> {
    const { layer, fps } = this.job;
    const long = Math.max(1 / fps, num(layer.dur, 1));
    if (Anim.hasKeys(layer, prop.id) || num(layer.fadeIn) + num(layer.fadeOut) > long)
      return this.#bake(prop);
    return { keys: fadeKeys(layer, num(layer.opacity, 100)) };
  }

  of(prop: TransformProp): AEProperty<PropValue> {
    const { job } = this;
    const { layer } = job;
    const plan = exprPlan(layer, prop.id);
    if (plan && this.#mustBake(prop, plan)) return this.#bakedExpression(prop);
    const driver = this.#drivers.get(prop.state);
    if (driver) {
      const labels = driver === CARRIED_BY_BONES ? "Vị trí, Tỉ lệ, Xoay" : prop.label;
      job.warn("Lớp", `: ${driver} → ${labels} được bake thành keyframe từng khung.`);
      return this.#bake(prop);
    }
    if (prop.id === "opacity" && hasFade(layer)) return this.#faded(prop);
    const keys = keyList(layer, prop.id);
    const value = keys.length ? { keys } : { v: vnum(Anim.getStatic(layer, prop.id) ?? prop.defaultValue) };
    if (!plan || plan.bake) return value;
    if (plan.wiggle)
      job.warn("Lớp", ": wiggle() trong AE là nhiễu ngẫu nhiên, không giống hệt nhiễu của app.");
    return { ...value, expr: plan.text };
  }
}

/** Returns the exported transform, and the number of properties that have a keyframe for every frame. */
export function transformOf(job: LayerJob): { xf: AETransform; baked: number } {
  return job.inComp(() => {
    const transform = new Transform(job);
    const correct = corrections(job);
    const xf = Object.fromEntries(
      PROPS.map((prop) => {
        const value = transform.of(prop);
        const change = correct[prop.id] as ((one: PropValue) => PropValue) | undefined;
        if (!change) return [prop.id, value];
        const expr = value.expr === undefined ? {} : { expr: value.expr };
        return [prop.id, { ...mapValue(value, change), ...expr }];
      }),
    ) as unknown as AETransform;
    job.build.bakedProps += transform.baked;
    return { xf, baked: transform.baked };
  });
}
