import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { placeSources } from "../../../model/project/api";
import { Motion, PROGRESS } from "../motion-path-api";

export function leavePath(layer: Layer): void {
  delete layer.motion;
  delete layer.keys[PROGRESS];
  if (layer.expr) delete layer.expr[PROGRESS];
}

placeSources.add({
  id: "motion-path",
  holds: (layer) => Motion.evalAt(layer, layer.start) !== null,
  handOn({ motion, keys, expr }, to) {
    leavePath(to);
    if (!motion) return;
    to.motion = util.clone(motion);
    if (keys[PROGRESS]) to.keys[PROGRESS] = util.clone(keys[PROGRESS]);
    if (expr?.[PROGRESS]) to.expr = { ...to.expr, [PROGRESS]: util.clone(expr[PROGRESS]) };
  },
  release: leavePath,
});
