/*
 * Carries a motion's path layer over to the id that `ref` finds, and turns the motion off without
 * its source if there is none.
 */
import { refs } from "../../../model/refs";
import "../motion-path-api";

refs.add({
  id: "motion-path",
  visit({ motion }, ref) {
    if (!motion?.src?.layerId) return;
    const layerId = ref("layer", motion.src.layerId);
    if (layerId) motion.src.layerId = layerId;
    else {
      motion.on = false;
      delete motion.src;
    }
  },
});
