/**
 * Files carry fields of features that this version does not run yet. Their ids must follow copies and merges all
 * the same, or a later version finds them pointing at strangers. The feature that uses a field takes the entry
 * over under the same id: a field in two entries would be changed twice.
 */
import type { Composition, Layer } from "../../core/records";
import { type RefVisitor, refs } from "../../model/refs";
import { ProjectFile } from "./api";

interface Bound {
  bone?: { s?: string };
}

interface Carried extends Bound {
  motion?: { on?: boolean; src?: { layerId?: string } };
  rig?: { parts?: Record<string, string> };
  links?: { amp?: string }[];
  wb?: { hl?: { id?: string }; ch?: { media?: string } };
  mblk?: { id: string }[];
  mstr?: { tr?: { c?: string; l?: string; blk?: string }[] };
  keys: Record<string, { mb?: string }[]>;
}

function add(id: string, visit: (layer: Carried, ref: RefVisitor) => void): void {
  refs.add({ id, visit: (layer, ref) => visit(layer as Layer & Carried, ref) });
}

add("motion-path", ({ motion }, ref) => {
  if (!motion?.src?.layerId) return;
  const layerId = ref("layer", motion.src.layerId);
  if (layerId) motion.src.layerId = layerId;
  else {
    motion.on = false;
    delete motion.src;
  }
});

add("rig", ({ rig }, ref) => {
  for (const [part, id] of Object.entries(rig?.parts ?? {})) rig!.parts![part] = ref("layer", id) ?? id;
});

add("amplitude-links", (layer, ref) => {
  if (!layer.links) return;
  layer.links = layer.links.filter((link) => {
    if (!link.amp) return true;
    const amp = ref("layer", link.amp);
    if (amp) link.amp = amp;
    return Boolean(amp);
  });
});

add("whiteboard", ({ wb }, ref) => {
  if (wb?.hl?.id) wb.hl.id = ref("layer", wb.hl.id) ?? undefined;
  if (wb?.ch?.media) wb.ch.media = ref("media", wb.ch.media) ?? undefined;
});

add("bone", (layer, ref) => {
  ProjectFile.remapBoneRefs(layer as Layer & Carried, { get: (id) => ref("layer", id) ?? undefined });
});

refs.add({
  id: "motion-blocks",
  renew(layer, renew) {
    const { mblk } = layer as Layer & Carried;
    for (const block of mblk ?? []) block.id = renew("block", block.id, "mb");
  },
  visit(layer, ref) {
    const { mstr, keys } = layer as Layer & Carried;
    for (const key of Object.values(keys).flat()) if (key.mb) key.mb = ref("block", key.mb) ?? undefined;
    for (const track of mstr?.tr ?? []) {
      if (track.c) track.c = ref("comp", track.c) ?? undefined;
      if (track.l) track.l = ref("layer", track.l) ?? undefined;
      if (track.blk) track.blk = ref("block", track.blk) ?? undefined;
    }
  },
});

refs.add({
  id: "character",
  visit() {},
  visitComp(comp, ref) {
    const { rig } = comp as Composition & { rig?: { rootId?: string | null } };
    if (rig?.rootId) rig.rootId = ref("layer", rig.rootId);
  },
});

export const bones = {
  remapBoneRefs(layer, layers) {
    const bound: (Bound | undefined)[] = [layer as Layer & Carried];
    if (layer.type === "shape") {
      const { groups } = layer.data as { groups?: Record<string, Bound> };
      bound.push(layer.data as Bound, ...Object.values(groups ?? {}));
    }
    for (const { bone } of bound.filter((one) => one !== undefined)) {
      if (bone?.s) bone.s = layers.get(bone.s) ?? bone.s;
    }
  },
} satisfies Partial<typeof ProjectFile>;
