import { App } from "../../../core/app";
import { invMat, type Point, pointAt } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import type { IKApi } from "../ik-api";
import { IK, type Segments } from "../ik-api";

const NO_CHAIN = "IK: chọn bàn tay (hoặc cẳng tay) đã nối cha-con: bắp tay → cẳng tay → bàn tay";
/**
 * The end of a limb usually lies in the middle of one side of its layer's frame. A corner of the frame is only used
 * instead if it is clearly farther from the joint. This is the required difference, as a fraction of half the frame's
 * shorter side.
 */
const MIN_CORNER_LEAD = 0.3;

const parentOf = (layer: Layer) => App.getLayer(layer.parent);

function fromOne(tip: Layer): Segments | null {
  const parent = parentOf(tip);
  if (!parent) return null;
  const upper = parentOf(parent);
  return upper ? { a: upper, b: parent, c: tip } : { a: parent, b: tip, c: null };
}

/**
 * Returns the end of a limb: the point on the edge of the layer's frame that is farthest from the layer's anchor. The
 * result is in the layer's coordinates.
 */
function farTip(layer: Layer, t: number): [number, number] {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const [ax, ay] = Anim.value(layer, "anchor", t) as number[];
  const middles = [
    [0, -1],
    [0, 1],
    [-1, 0],
    [1, 0],
  ];
  const corners = [
    [-1, -1],
    [1, -1],
    [-1, 1],
    [1, 1],
  ];
  const rate = ([i, j]: number[], less: number) => {
    const point: [number, number] = [cx + (i! * w) / 2, cy + (j! * h) / 2];
    return { point, score: Math.hypot(point[0] - ax!, point[1] - ay!) - less };
  };
  const all = [
    ...middles.map((one) => rate(one, 0)),
    ...corners.map((one) => rate(one, MIN_CORNER_LEAD * Math.min(w / 2, h / 2))),
  ];
  return all.reduce((best, one) => (one.score > best.score ? one : best)).point;
}

/**
 * Adds an invisible layer at the end of a limb, such as an arm. When the user moves this layer, the end of the limb
 * follows. `limbEnd` is the position of this end in the composition.
 */
function addTarget({ a: upper, b: lower, c: end }: Segments, limbEnd: Point): Layer {
  const { layers } = App.project;
  const index = Math.min(
    ...[upper, lower, end].filter((one) => one !== null).map((one) => layers.indexOf(one)),
  );
  const target = Project.addLayer("null", { select: false, start: upper.start, dur: upper.dur });
  target.name = `Đích IK - ${(end ?? lower).name}`;
  target.data.size = 40;
  Project.moveLayer(target.id, index);
  const parent = parentOf(upper);
  target.parent = parent?.id ?? null;
  const outside = parent && Renderer.childMatrix(parent, App.state.time);
  const { x, y } = outside ? pointAt(invMat(outside), limbEnd.x, limbEnd.y) : limbEnd;
  target.pos = [x, y];
  return target;
}

function set(lower: Layer, field: "on" | "flip", value: boolean, label: string): void {
  if (!lower.ik) return;
  App.edit(label, () => {
    lower.ik![field] = Boolean(value);
  });
  Renderer.request();
}

export const edits = {
  pickChain(layers) {
    if (layers.length < 2) return layers[0] ? fromOne(layers[0]) : null;
    const listed = (id: string | null | undefined) => layers.find((layer) => layer.id === id);
    const tip = layers.find((one) => listed(one.parent) && !layers.some((other) => other.parent === one.id));
    const below = listed(tip?.parent);
    if (!tip || !below) return null;
    const upper = listed(below.parent);
    return upper ? { a: upper, b: below, c: tip } : { a: below, b: tip, c: null };
  },

  create({ layers = App.getSelectedLayers() } = {}) {
    const chain = IK.pickChain(layers);
    if (!chain) {
      UI.toast(NO_CHAIN, "warn");
      return null;
    }
    const { a: upper, b: lower, c: end } = chain;
    if (lower.ik) {
      UI.toast(`Lớp "${lower.name}" đã có IK`, "warn");
      return null;
    }
    const t = App.state.time;
    const target = App.edit("Tạo IK 2 khúc", () => {
      const tip = end ? null : farTip(lower, t);
      const hand = end ? Renderer.anchorWorld(end, t) : Renderer.toComp(lower, t, ...tip!);
      const made = addTarget(chain, hand);
      lower.ik = { on: true, upper: upper.id, end: end?.id ?? null, target: made.id, tip, flip: false };
      upper.ikLower = lower.id;
      App.setSelection([made.id]);
      return made;
    });
    UI.toast(`Đã tạo IK: kéo "${target.name}" (hoặc kéo bàn tay) để gập khuỷu`, "ok");
    return { target, a: upper, b: lower, c: end };
  },

  remove(lower, delTarget) {
    const { ik } = lower;
    if (!ik) return;
    App.edit("Gỡ IK", () => {
      const upper = App.getLayer(ik.upper);
      if (upper?.ikLower === lower.id) delete upper.ikLower;
      delete lower.ik;
      if (delTarget && ik.target) Project.removeLayers([ik.target]);
    });
  },

  bake(lower) {
    const t = App.state.time;
    const solved = IK.solve(lower, t);
    const upper = solved && IK.chainOf(lower)?.a;
    if (!upper) return;
    App.edit("Ghi tư thế IK thành keyframe", () => {
      Anim.setKey(upper, "rotation", t, (Anim.valueRaw(upper, "rotation", t) as number) + solved.da);
      Anim.setKey(lower, "rotation", t, (Anim.valueRaw(lower, "rotation", t) as number) + solved.db);
    });
  },

  setOn: (lower, value) => set(lower, "on", value, "Bật/tắt IK"),
  setFlip: (lower, value) => set(lower, "flip", value, "Đảo hướng gập IK"),
} satisfies Partial<IKApi>;
