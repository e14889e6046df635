import { refs } from "../../../model/refs";

declare module "../../../core/records" {
  interface Layer {
    /** The layer follows a path of another layer. */
    motion?: { on?: boolean; src?: { layerId: string; pathId?: string } };
  }
}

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
