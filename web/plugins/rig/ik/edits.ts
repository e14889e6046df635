import { App } from "../../../core/app";
import { invMat, type Point, pointAt } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { pieceAt, piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import type { IKApi } from "../ik-api";
import { IK, type Segments } from "../ik-api";

const NO_CHAIN = "IK: chọn bàn tay (hoặc cẳng tay) đã nối cha-con: bắp tay → cẳng tay → bàn tay";
/**
 * A limb without a hand ends at the edge of its last layer. The program chooses the middle of one side, or a corner if
 * the corner is clearly farther from the joint. This is how much farther the corner must be, as a fraction of half the
 * layer's shorter side.
 */
const MIN_CORNER_LEAD = 0.3;

/** Returns the layer's parent at the playhead, if the parent lies in the open composition. */
const parentOf = (layer: Layer) => App.getLayer(Renderer.parentOf(layer)?.id);

/** Returns the segments of the limb that ends with the layer `tip`; null if `tip` has no parent. */
function limbEndingWith(tip: Layer): Segments | null {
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
  const pieces = piecesOf(upper);
  const { start } = pieces[0]!;
  const dur = Math.max(...pieces.map(Project.layerEnd)) - start;
  const target = Project.addLayer("null", { select: false, start, dur });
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
    for (const { ik } of piecesOf(lower)) if (ik) ik[field] = Boolean(value);
  });
  Renderer.request();
}

export const edits = {
  pickChain(layers) {
    // If a layer was cut into several clips, take the clip at the playhead.
    const clips = [...new Set(layers.map((layer) => pieceAt(layer, App.state.time)))];
    if (clips.length < 2) return clips[0] ? limbEndingWith(clips[0]) : null;
    const listedParent = (layer: Layer) => clips.find((one) => one === parentOf(layer));
    const tip = clips.find((one) => listedParent(one) && !clips.some((other) => parentOf(other) === one));
    if (!tip) return null;
    const parent = listedParent(tip)!;
    const grandparent = listedParent(parent);
    // `a` and `b` are the upper and the lower segment of the limb, and `c` is its end, for example a hand.
    return grandparent ? { a: grandparent, b: parent, c: tip } : { a: parent, b: tip, c: null };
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
      const ends = { upper: upper.id, end: end?.id ?? null, target: made.id };
      // The lower segment, such as the forearm, may have been cut into several clips. In older projects, some of these
      // clips may already have inverse kinematics. They keep their own.
      for (const clip of piecesOf(lower)) clip.ik ??= { on: true, ...ends, tip, flip: false };
      for (const clip of piecesOf(upper)) clip.ikLower = lower.id;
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
      const pieces = piecesOf(lower);
      for (const piece of pieces) delete piece.ik;
      for (const layer of App.project.layers)
        if (pieces.some(({ id }) => id === layer.ikLower)) delete layer.ikLower;
      if (delTarget && ik.target) Project.removeLayers([ik.target]);
    });
  },

  bake(lower) {
    const t = App.state.time;
    const shown = pieceAt(lower, t);
    const solved = IK.solve(shown, t);
    const upper = solved && IK.chainOf(shown)?.a;
    if (!upper) return;
    App.edit("Ghi tư thế IK thành keyframe", () => {
      Anim.setKey(upper, "rotation", t, (Anim.valueRaw(upper, "rotation", t) as number) + solved.da);
      Anim.setKey(shown, "rotation", t, (Anim.valueRaw(shown, "rotation", t) as number) + solved.db);
    });
  },

  setOn: (lower, value) => set(lower, "on", value, "Bật/tắt IK"),
  setFlip: (lower, value) => set(lower, "flip", value, "Đảo hướng gập IK"),
} satisfies Partial<IKApi>;
