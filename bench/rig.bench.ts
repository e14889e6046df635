import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/plugins/rig/ik";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import { IK } from "../web/plugins/rig/ik/api";
import type { Bench } from "./bench";

App.UI.toast = () => {};
const canvas = document.createElement("canvas");
canvas.width = 1920;
canvas.height = 1080;
const ctx = canvas.getContext("2d")!;
let t = 0;

function frame(): void {
  App.Renderer.render(ctx, (t += 1 / 60) % 5);
  ctx.getImageData(0, 0, 1, 1);
}

function limb(id: string, parent: Layer | null, x: number, y: number): Layer {
  const layer = newLayer(id, "solid", id, [x, y]);
  layer.data = { color: "#88aacc", w: 60, h: 20 };
  layer.parent = parent?.id ?? null;
  App.project.layers.push(layer);
  return layer;
}

function arms(): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
  for (let i = 0; i < 20; i++) {
    const upper = limb(`A${i}`, null, 100 + i * 85, 500);
    const hand = limb(`C${i}`, limb(`B${i}`, upper, 60, 5), 60, 0);
    const { target } = IK.create({ layers: [hand] })!;
    App.Anim.setKey(target, "pos", 0, target.pos);
    App.Anim.setKey(target, "pos", 5, [target.pos[0]! - 60, 600]);
  }
}

export default [
  { name: "A frame of 20 arms bent towards their targets", goal: 1000 / 60, prepare: arms, run: frame },
] satisfies Bench[];
