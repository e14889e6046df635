import { refs } from "../../../model/refs";

declare module "../../../core/records" {
  interface Layer {
    /** On the root of a character: its layers by the name of the part. */
    rig?: { parts?: Record<string, string> };
  }

  interface Composition {
    /** The character that the composition holds. */
    rig?: { rootId?: string | null };
  }
}

refs.add({
  id: "character",
  visit({ rig }, ref) {
    for (const [part, id] of Object.entries(rig?.parts ?? {})) rig!.parts![part] = ref("layer", id) ?? id;
  },
  visitComp({ rig }, ref) {
    if (rig?.rootId) rig.rootId = ref("layer", rig.rootId);
  },
});
