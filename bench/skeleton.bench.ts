/*
 * Measures animated figures: drawing them, calculating where their layers stand, and moving a
 * joint while the attached layers follow. A figure is a skeleton with small drawings bound to its
 * bones, some of them bending and some rigid. The benchmarks share the open project and rebuild it
 * when it has the wrong number of layers, except the second, which uses the project that is
 * already open.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/tools";
import "../web/panels";
import "../web/shell/keyboard";
import "../web/plugins/rig/puppet";
import "../web/plugins/rig/skeleton";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { newLayer } from "../web/model/layer";
import { Skeleton } from "../web/plugins/rig/skeleton-api";
import type { Bench } from "./bench";
import { frame, open } from "./frame";

const LIMBS = [
  ["upperArmL", "lowerArmL"],
  ["upperArmR", "lowerArmR"],
  ["thighL", "shinL"],
];
const PARTS = ["head", "chest", "hips", "handL", "handR", "footL", "footR"];

App.UI.toast = () => {};

/** Returns a drawing of a body part, in the size that body parts have in a full-HD picture. */
function picture(hue: number): Layer {
  const source = document.createElement("canvas");
  [source.width, source.height] = [160, 300];
  const pen = source.getContext("2d")!;
  pen.fillStyle = `hsl(${hue} 60% 60%)`;
  // Leaves a transparent margin of 30 pixels at the sides and 10 at the top and bottom.
  pen.fillRect(30, 10, 100, 280);
  const layer = newLayer(App.Project.allocLayerId(), "drawing", "Phần", [0, 0]);
  Object.assign(layer, { dur: 10, data: { w: source.width, h: source.height } });
  Object.assign(layer.rt, { canvas: source, _ok: true });
  App.project.layers.push(layer);
  return layer;
}

/** Opens figures whose every joint is animated. Each has three bending limbs and seven rigid parts. */
function characters(figures: number): void {
  open([]);
  for (let i = 0; i < figures; i++) {
    const s = Skeleton.create("q34");
    s.pos = [400 + 500 * i, 560];
    for (const chain of LIMBS) {
      // Copies the position, so that the layer and the skeleton don't share one array. It is set
      // before the layer is attached.
      const layer = Object.assign(picture(30 * i), { pos: [...s.pos] });
      Skeleton.attachPuppet(layer, s, chain);
    }
    for (const bone of PARTS) {
      const layer = Object.assign(picture(30 * i + 90), { pos: [...s.pos] });
      Skeleton.attachRigid(layer, s, bone);
    }
    for (const { id } of Skeleton.BONES) {
      // Swings from -20 at even seconds to 20 at odd ones, so the joints move throughout the five
      // seconds.
      for (const t of [0, 1, 2, 3, 4, 5]) App.Anim.setKey(s, `bone:${id}`, t, t % 2 ? 20 : -20);
    }
  }
}

let t = 0;
let step = 0;
let frozen: ReturnType<typeof Skeleton.captureBindings>;

export default [
  {
    name: "A frame of 30 layers on 3 skeletons",
    goal: 1000 / 30,
    prepare() {
      // One figure has three limbs, seven parts and the skeleton itself, so three figures make 33
      // layers. Without an open project the comparison also fails, and the figures are built.
      if (App.project?.layers.length !== 33) characters(3);
    },
    // The clock itself keeps growing; just the time passed on wraps at 5.
    run: () => frame((t += 1 / 60) % 5),
  },
  {
    name: "Where 30 layers on 3 skeletons stand",
    goal: 2,
    run() {
      t += 1 / 60;
      for (const layer of App.project.layers) App.Renderer.worldMatrix(layer, t % 5);
    },
  },
  {
    name: "One move of a joint under 20 layers, before it is drawn",
    goal: 4,
    prepare() {
      if (App.project.layers.length !== 22) characters(2);
      // Recorded before the joint moves, because the run binds the layers again from this state.
      frozen = Skeleton.captureBindings(Skeleton.activeSkel());
    },
    run() {
      const s = Skeleton.activeSkel()!;
      // The second coordinate goes from -20 to -28 and starts over after nine runs, so the joint
      // really moves in each run and stays near its place.
      Skeleton.setJointRest(s, "waist", [0, -20 - (step++ % 9)]);
      Skeleton.rebindAttached(s, frozen);
    },
  },
] satisfies Bench[];
