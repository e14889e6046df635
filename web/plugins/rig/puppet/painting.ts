import type { LayerSize } from "../../../core/records";
import { util } from "../../../core/util";
import { frameFollowers, pixelEffects, pointSteps } from "../../../layers/drawing/api";
import { moved, moveKeys, multiplyKeys, times } from "../../../layers/drawing/frame";
import { Puppet } from "../puppet-api";
import { copyPinDrivers } from "./edits";
import { propOf } from "./pins";

/**
 * Makes strokes appear under the pen in drawings that are deformed by pins. `toRest` converts a point of the deformed
 * drawing to the original drawing, and `fromRest` converts points back.
 */
pointSteps.add({
  id: "puppet",
  order: 20,
  toRest: (layer, { x, y }, t) => Puppet.toRest(layer, t, x, y),
  fromRest: (layer, points, t) => Puppet.fromRest(layer, t, points),
});

pixelEffects.add({
  id: "puppet",
  copy(from, to) {
    if (!from.puppet?.pins.length) return false;
    to.puppet = util.clone(from.puppet);
    for (const pin of to.puppet.pins) copyPinDrivers(from, to, pin);
    return true;
  },
});

frameFollowers.add({
  id: "pins",
  order: 40,
  saved: true,
  needsTightBitmap: ({ puppet }) => Boolean(puppet?.pins.length),
  move(layer, { local, from }) {
    const { puppet } = layer;
    if (!puppet?.pins.length) {
      delete puppet?.frame;
      return;
    }
    const before = puppet.frame ?? from;
    if (before) {
      const { w, h, cx = 0, cy = 0 }: LayerSize = before;
      puppet.frame = { w, h, cx: cx + local.x, cy: cy + local.y };
    }
    for (const pin of puppet.pins) {
      pin.rest = moved(pin.rest, local);
      pin.pos = moved(pin.pos, local);
      moveKeys(layer, propOf(pin.id), local);
    }
  },
  fields: ["puppet"],
  enlarge(layer, factor) {
    for (const pin of layer.puppet?.pins ?? []) {
      pin.rest = times(pin.rest, factor);
      pin.pos = times(pin.pos, factor);
      multiplyKeys(layer, propOf(pin.id), factor);
    }
  },
});
