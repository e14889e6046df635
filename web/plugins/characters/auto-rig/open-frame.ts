import type { CompData, Layer } from "../../../core/records";
import { openFrames } from "../../../engine/renderer/api";

const belongs = ({ rig, parent }: Layer): boolean => Boolean(rig || parent);

/** Figures fill their compositions, and raise their hands above them. A street with a figure in it keeps its frame. */
openFrames.add({
  id: "characters",
  isOpen: ({ comp, layers }: CompData) =>
    layers.some(({ rig }) => rig?.root) && (Boolean(comp.rig) || layers.every(belongs)),
});
