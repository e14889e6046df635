import { frameFollowers, pointSteps } from "../../../layers/drawing/api";
import { moved, moveKeys } from "../../../layers/drawing/frame";
import { Puppet } from "../puppet-api";
import { propOf } from "./pins";

/** Strokes land under the pen, also on a bent drawing. */
pointSteps.add({
  id: "puppet",
  order: 20,
  toRest: (layer, { x, y }, t) => Puppet.toRest(layer, t, x, y),
});

frameFollowers.add({
  id: "pins",
  order: 40,
  saved: true,
  move(layer, { local }) {
    for (const pin of layer.puppet?.pins ?? []) {
      pin.rest = moved(pin.rest, local);
      pin.pos = moved(pin.pos, local);
      moveKeys(layer, propOf(pin.id), local);
    }
  },
});
