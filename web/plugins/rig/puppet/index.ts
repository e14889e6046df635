/** The user can set pins on a layer's picture, as on a puppet. When the pins are moved, the picture bends. */

import type { Pair } from "../../../core/geometry";
import { commands, sections } from "../../../core/registry";
import { accessors } from "../../../model/anim/api";
import "./puppet.css";
import "./attributes";
import { warmUps } from "../../../engine/frame-step/api";
import { Puppet } from "../puppet-api";
import { bending } from "./bending";
import { edits, pinLayers } from "./edits";
import { pinIK } from "./pin-ik";
import { pinRecords, propOf } from "./pins";
import "./drawing";
import { buildSection } from "./section";
import "./painting";
import "./tool";
import "./upgrade";

// Puts the functions of these modules on the shared `Puppet` object. `deletePin`, for example,
// reaches `edits.removePins` through it. If two sources had a member of the same name, the later
// one would win.
Object.assign(Puppet, pinRecords, bending, edits, { pinIK });

/**
 * `pinOf` cuts this prefix off to get the id, so `propOf` must put the id at the end of the name.
 */
const PREFIX = propOf("");
const pinOf = (layer: Parameters<typeof Puppet.findPin>[0], prop: string) =>
  Puppet.findPin(layer, prop.slice(PREFIX.length));

accessors.add({
  id: "pin",
  dim: 2,
  match: (prop) => prop.startsWith(PREFIX),
  // A property whose pin doesn't exist reads as [0, 0], and `set` ignores it.
  get: (layer, prop) => pinOf(layer, prop)?.pos ?? [0, 0],
  set(layer, prop, value) {
    const pin = pinOf(layer, prop);
    // The pin gets a new array, so it doesn't share one with the caller.
    const [x, y] = value as Pair;
    if (pin) pin.pos = [x, y];
  },
  label: (layer, prop) => `Ghim ${pinOf(layer, prop)?.n ?? "?"}`,
  list: (layer) => (layer.puppet?.pins ?? []).map(({ id, n }) => ({ prop: propOf(id), label: `Ghim ${n}` })),
});

warmUps.add({ id: "puppet", order: 10, run: (layer) => Puppet.warm(layer, 0) });

commands.add({
  id: "puppet.keyAll",
  menu: ["anim", 60],
  label: "Puppet: keyframe mọi ghim của lớp đang chọn tại đầu phát",
  shortcut: "Alt+Shift+P",
  category: "Hoạt ảnh",
  contexts: ["layer"],
  layerMenu: ["rig", 50],
  // The same condition as in `keyAll`, which shows a message and returns 0 if no selected layer
  // has pins.
  enabled: () => pinLayers().length > 0,
  explains: true,
  run: () => Puppet.keyAll(),
});
sections.add({
  id: "puppet",
  title: "Puppet (ghim biến dạng)",
  order: 60,
  appliesTo: (layer) => Puppet.supported(layer),
  build: buildSection,
});
