import { App } from "../../../core/app";
import type { Pair } from "../../../core/geometry";
import { pairOf } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { isPiece } from "../../../model/pieces";
import { changeAll } from "../../../model/project/standing";
import type { LayerRole } from "../../../model/refs";
import { IK } from "../ik-api";

const turn = (layer: Layer, degrees: number): void =>
  changeAll(layer, "rotation", ([angle]) => [angle! + degrees]);

/**
 * The upper or lower segment of a limb can be replaced by another layer, for example when two drawings are merged. The
 * limb is then taken apart in its present pose, and put together again with the new layer.
 */
export const segmentRole: LayerRole = {
  has: (layer) => Boolean(layer.ik || App.getLayer(layer.ikLower)?.ik),

  release(layer, t) {
    const lower = layer.ik ? layer : App.getLayer(layer.ikLower)!;
    const data = lower.ik!;
    const upper = App.getLayer(data.upper);
    const end = IK.chainOf(lower, t)?.c;
    const tip = end ? (Anim.value(end, "pos", t) as Pair) : data.tip;
    const wrist = tip && pairOf(Renderer.toComp(lower, t, ...tip));
    const solved = IK.solve(lower, t);
    delete lower.ik;
    delete upper?.ikLower;
    if (upper && solved) {
      turn(upper, solved.da);
      turn(lower, solved.db);
    }
    return (to) => {
      const [newUpper, newLower] = layer === lower ? [upper, to] : [to, lower];
      if (!newUpper) return;
      const newTip = wrist && pairOf(Renderer.toLocal(newLower, t, ...wrist));
      // `flip` bends the elbow or knee to the side opposite to the pose of the segments. If `solved` is set, the
      // segments were just turned into the pose that was seen on the screen, so `flip` isn't needed any more.
      newLower.ik = { ...data, upper: newUpper.id, tip: newTip, flip: solved ? false : data.flip };
      newUpper.ikLower = newLower.id;
    };
  },
};

/**
 * Returns the lower segment of a limb whose end is the layer `end`: for a hand, the forearm. If this segment was cut
 * into several clips, returns all of them.
 */
const lowerSegmentOf = (end: Layer): Layer[] =>
  App.project.layers.filter((lower) => {
    const [named, parent] = [App.getLayer(lower.ik?.end), App.getLayer(end.parent)];
    return named && parent && isPiece(named, end) && isPiece(parent, lower);
  });

/**
 * The hand or foot of a limb can be replaced by another layer, for example by one that shows an open hand or a fist.
 * Before the old layer is removed, `release` stores its position as the end of the limb (`tip`). Otherwise the limb
 * would move, and the new layer would be attached in the wrong pose.
 */
export const endRole: LayerRole = {
  has: (layer) => lowerSegmentOf(layer).length > 0,

  release(layer, t) {
    const [x, y] = Anim.value(layer, "pos", t) as Pair;
    for (const lower of lowerSegmentOf(layer)) lower.ik = { ...lower.ik!, tip: [x, y] };
    return () => {};
  },
};
