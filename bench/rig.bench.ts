/*
 * Measures frames in which layers are bent or posed by rigging: arms that follow moving targets,
 * and pictures deformed by pins. The arms are built anew in the open project by their preparation.
 * The pinned layers are created while the module loads, one set per benchmark, and are just opened
 * later. Keyframes at 0 and 5 seconds make the pose differ from frame to frame.
 */
import type { Pair } from "../web/core/geometry";
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/panels";
import "../web/plugins/rig/ik";
import "../web/plugins/rig/puppet";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { newLayer } from "../web/model/layer";
import { IK } from "../web/plugins/rig/ik-api";
import { Puppet } from "../web/plugins/rig/puppet-api";
import type { Bench } from "./bench";
import { detailedLayers, drawNextFrame, drawNextReducedFrame, open } from "./frame";

App.UI.toast = () => {};

function limb(id: string, parent: Layer | null, x: number, y: number): Layer {
  const layer = newLayer(id, "solid", id, [x, y]);
  layer.data = { color: "#88aacc", w: 60, h: 20 };
  layer.parent = parent?.id ?? null;
  // Adds the layer to the open project, so a project has to be open first, and a parent has to be
  // created before its child.
  App.project.layers.push(layer);
  return layer;
}

function arms(): void {
  open([]);
  for (let i = 0; i < 20; i++) {
    const upper = limb(`A${i}`, null, 100 + i * 85, 500);
    // The inner call creates the middle part, so a chain runs from A to B to C. Arm 19 starts at x
    // = 1715.
    const hand = limb(`C${i}`, limb(`B${i}`, upper, 60, 5), 60, 0);
    const { target } = IK.create({ layers: [hand] })!;
    App.Anim.setKey(target, "pos", 0, target.pos);
    // The target goes 60 pixels to the left and to a height of 600 within five seconds, so the arm
    // has to be solved again for each new time.
    App.Anim.setKey(target, "pos", 5, [target.pos[0]! - 60, 600]);
  }
}

/** Opens ten full-frame pictures or videos, each bent back and forth by four pins. */
function swaying(density: number): () => void {
  const layers = detailedLayers(10, (layer, i) => {
    const data = Puppet.ensure(layer);
    data.density = density;
    for (const rest of [
      [-900, -500],
      [900, -500],
      [0, 0],
      [0, 500],
    ] as Pair[]) {
      // The id is read before nextN goes up in the next line, so the id and n carry the same
      // number.
      const id = `p${data.nextN}`;
      data.pins.push({ id, n: data.nextN++, rest, pos: rest });
      App.Anim.setKey(layer, `pin:${id}`, 0, rest);
      // The sideways shift depends on the layer: 60 for the first, 0 for the seventh and -30 for
      // the tenth.
      App.Anim.setKey(layer, `pin:${id}`, 5, [rest[0] + 60 - 10 * i, rest[1] + 30]);
    }
  });
  return () => open(layers);
}

export default [
  {
    name: "A frame of 20 arms bent towards their targets",
    goal: 1000 / 60,
    prepare: arms,
    run: drawNextFrame,
  },
  {
    name: "A frame of 10 layers bent by pins, mesh density 24",
    goal: 1000 / 30,
    prepare: swaying(24),
    run: drawNextFrame,
  },
  {
    name: "… in the light preview: 10 layers bent by pins",
    goal: 1000 / 30,
    prepare: swaying(24),
    run: drawNextReducedFrame,
  },
  { name: "A frame of 10 layers bent by pins, mesh density 90", prepare: swaying(90), run: drawNextFrame },
] satisfies Bench[];
