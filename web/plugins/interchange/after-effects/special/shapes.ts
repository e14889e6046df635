/*
 * Turns a shape layer into editable groups of paths with fill, stroke, trim and transform for
 * After Effects, instead of pictures. One converter is made per layer: it reads the trim settings
 * once, converts the groups in list order and hands the same trim to each of them. Warnings come
 * last because they depend on the converted groups. Properties keep their keyframes where they
 * have some; otherwise a fixed value with a fallback is written.
 */
import { App } from "../../../../core/app";
import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import type { GroupTransform, ShapeApi, ShapeGroupEntry, ShapeStroke } from "../../../shapes/shape-layer-api";
import type {
  AEInk,
  AEKey,
  AEShape,
  AEShapeGroup,
  AEShapePath,
  AETransform,
  AETrim,
  AEValue,
} from "../../after-effects-api";
import type { LayerJob } from "../project/build-state";
import type { Content } from "../project/contents";
import { hexRGB, keyList, num, numberOf, pathOf, uniqueNames } from "../values";
import { carriedGroup } from "./carried-group";

/** Numbers per vertex in a stored path: the position and two handles. */
const NUMBERS_PER_VERTEX = 6;
const CAPS: Partial<Record<string, number>> = { butt: 1, square: 3 };
const JOINS: Partial<Record<string, number>> = { miter: 1, bevel: 3 };

/**
 * The fourth number stays 1, because opacity is exported as its own property, which can have
 * keyframes.
 */
const ink = (color: string): AEInk => [...hexRGB(color), 1];

/** Combines two separately keyframed numbers into one pair, with a keyframe wherever either number has one. */
function pairOf(layer: Layer, names: readonly [string, string], fallback: number): AEValue<Pair> {
  const [x, y] = names.map((name) => keyList<number>(layer, name));
  if (!x!.length && !y!.length)
    return { v: names.map((name) => num(Anim.getStatic(layer, name), fallback)) as Pair };
  // Keys at equal rounded times merge into one, and the second number's interpolation wins. With x
  // keyed at 0 and 1 and y at 0.5 and 1.5, the pair gets keys at 0, 0.5, 1 and 1.5.
  const times = new Map<number, AEKey<number>>();
  for (const key of [...x!, ...y!]) times.set(key.t, key);
  const keys = [...times.values()].sort((a, b) => a.t - b.t);
  return {
    keys: keys.map(({ t, i }) => ({
      t,
      v: names.map((name) => num(Anim.value(layer, name, t), fallback)) as Pair,
      i,
    })),
  };
}

/**
 * Compares texts, so the properties must stay in the same order as in `placeOf`; otherwise no
 * group would count as plain. A keyframed property has `keys` instead of `v` and therefore never
 * matches, even if its values stay at the defaults.
 */
const isPlain = (transform: AETransform): boolean =>
  JSON.stringify(transform) ===
  JSON.stringify({
    anchor: { v: [0, 0] },
    pos: { v: [0, 0] },
    scale: { v: [100, 100] },
    rotation: { v: 0 },
    opacity: { v: 100 },
  });

function placeOf(layer: Layer, group: ShapeGroupEntry): AETransform {
  const pair = (x: keyof GroupTransform, y: keyof GroupTransform, usual: number) =>
    pairOf(layer, [group.prop(x), group.prop(y)], usual);
  const single = (name: keyof GroupTransform, usual: number) => {
    const prop = group.prop(name);
    return numberOf(layer, prop, Anim.getStatic(layer, prop), usual);
  };
  const transform = {
    anchor: pair("anchorX", "anchorY", 0),
    pos: pair("posX", "posY", 0),
    scale: pair("scaleX", "scaleY", 100),
    rotation: single("rot", 0),
    opacity: single("opacity", 100),
  };
  return transform;
}

function strokeOf(layer: Layer, { stroke, prop }: ShapeGroupEntry) {
  const { color, width, opacity, cap, join }: ShapeStroke = stroke;
  // Missing or negative lengths count as 0. Dash 10 with gap 0 gives a gap of 10, while dash 0
  // also sets the gap to 0.
  const [dash, gap] = [stroke.dash, stroke.gap].map((one) => Math.max(0, num(one)));
  return {
    color: ink(color),
    width: numberOf(layer, prop("strokeWidth"), width, 6),
    opacity: numberOf(layer, prop("strokeOpacity"), opacity, 100),
    cap: CAPS[cap] ?? 2,
    join: JOINS[join] ?? 2,
    dash: dash!,
    gap: dash ? gap || dash : 0,
  };
}

function trimOf(layer: Layer, shape: ShapeApi): AETrim | null {
  const { trim } = shape.ensure(layer);
  if (!trim.on) return null;
  return {
    start: numberOf(layer, "shape:trimStart", trim.start),
    end: numberOf(layer, "shape:trimEnd", trim.end, 100),
    offset: numberOf(layer, "shape:trimOffset", trim.offset),
  };
}

/**
 * Converts a shape layer for After Effects. The names of its groups and paths must be unique, because the script that
 * creates the layer in After Effects finds groups and paths by their names.
 */
class Shapes {
  /**
   * Names are counted for the whole layer: two paths can't share a name even if they are in
   * different groups, but a path may be called like a group.
   */
  readonly #groupName = uniqueNames();
  readonly #pathName = uniqueNames();
  readonly #trim: AETrim | null;

  constructor(
    private readonly job: LayerJob,
    private readonly shape: ShapeApi,
  ) {
    this.#trim = trimOf(job.layer, shape);
  }

  #warn(text: string): void {
    this.job.warn("Lớp hình", text);
  }

  #paths({ paths }: ShapeGroupEntry): AEShapePath[] {
    return paths.flatMap((path, i) => {
      // Two vertices are 12 numbers. A path with 6 to 11 numbers is dropped with a warning, a
      // shorter one silently. Dropped paths still count in `i`, so the default name of the third
      // path ends in 3 even if the second is left out.
      if (path.path.length < 2 * NUMBERS_PER_VERTEX) {
        if (path.path.length >= NUMBERS_PER_VERTEX) this.#warn(": đường dẫn 1 đỉnh bị bỏ qua.");
        return [];
      }
      return {
        name: this.#pathName(path.name || `Đường dẫn ${i + 1}`),
        closed: path.closed !== false,
        path: pathOf(this.job.layer, App.Masks?.prop(path, "path") ?? "", path.path),
      };
    });
  }

  #place(group: ShapeGroupEntry): AETransform | null {
    const { layer } = this.job;
    const place = placeOf(layer, group);
    // Whether something carries the group is checked only at the layer's start. The baked
    // properties must be spread last so that they replace the group's own; the remaining ones come
    // from `placeOf`.
    if (!this.shape.groupPre(layer, group, layer.start)) return isPlain(place) ? null : place;
    this.#warn(
      `: nhóm "${group.name}" theo xương → Vị trí, Tỉ lệ, Xoay được bake thành keyframe từng khung.`,
    );
    return { ...place, ...carriedGroup(this.job, this.shape, group) };
  }

  #group(group: ShapeGroupEntry, place: number): AEShapeGroup {
    const { layer } = this.job;
    const { fill, stroke } = group;
    return {
      name: this.#groupName(group.name || `Hình ${place}`),
      hidden: group.hidden,
      paths: this.#paths(group),
      fill: fill.on
        ? { color: ink(fill.color), opacity: numberOf(layer, group.prop("fillOpacity"), fill.opacity, 100) }
        : null,
      stroke: stroke.on ? strokeOf(layer, group) : null,
      trim: this.#trim,
      xf: this.#place(group),
    };
  }

  #tell(groups: readonly AEShapeGroup[]): void {
    const count = groups.reduce((sum, { paths }) => sum + paths.length, 0);
    if (this.#trim && count > 1)
      this.#warn(`: Trim Paths áp dụng đồng thời cho ${count} đường dẫn (chế độ "Simultaneously" của AE).`);
    if (this.#trim && groups.some(({ fill }) => fill))
      this.#warn(": Trim Paths chỉ cắt NÉT VIỀN (cả trong app lẫn AE).");
    if (!count) this.#warn(" chưa có đường dẫn nào.");
    if (groups.some(({ fill, stroke }) => fill || stroke))
      this.#warn(": màu tô/viền được xuất theo giá trị tại thời điểm hiện tại (app không có keyframe màu).");
  }

  build(): AEShape {
    const groups = this.shape.groupList(this.job.layer).map((group, i) => this.#group(group, i + 1));
    this.#tell(groups);
    // The top-level paths, fill and stroke repeat those of the first group. A layer without groups
    // gets an empty list and nulls.
    const { paths = [], fill = null, stroke = null } = groups[0] ?? {};
    return { groups, paths, fill, stroke, trim: this.#trim };
  }
}

export function buildShape(job: LayerJob): Content | null {
  const { Shape } = App;
  if (!Shape) return null;
  return { kind: "shape", shape: job.inComp(() => new Shapes(job, Shape).build()) };
}
