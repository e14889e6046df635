/*
 * Moves the path connection along when a layer's place is taken over by another layer, and removes
 * it completely when it is given up. `leavePath` is shared by the release, the handover and
 * detaching.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { copyAnimation } from "../../../model/anim/copying";
import { pieceAt } from "../../../model/pieces";
import { placeSources } from "../../../model/project/api";
import { Motion, PROGRESS } from "../motion-path-api";

export function leavePath(layer: Layer): void {
  delete layer.motion;
  // Keys and expression go too, so that no progress animation outlives the connection.
  delete layer.keys[PROGRESS];
  if (layer.expr) delete layer.expr[PROGRESS];
}

placeSources.add({
  id: "motion-path",
  holds: (layer) => Motion.evalAt(layer, layer.start) !== null,
  handOn(from, to) {
    // Clears `to` first, so that it ends up without a connection if `from` has none.
    leavePath(to);
    if (!from.motion) return;
    to.motion = util.clone(from.motion);
    copyAnimation(from, to, PROGRESS);
  },
  release: leavePath,
  // Position depends on the source's piece at `t`; rotation only with `orient`.
  carrier({ motion }, t, prop) {
    const follows = motion?.on && (prop === "pos" || (prop === "rotation" && motion.orient));
    const source = follows ? App.getLayer(motion.src?.layerId) : null;
    return source && pieceAt(source, t);
  },
});
