import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { mend } from "../../../model/mend";
import { documentUpgrades, Project } from "../../../model/project/api";
import { type RefVisitor, refs } from "../../../model/refs";
import { isSwitch, type KnownPicture, Switch, type SwitchCompatItem, switchData } from "../switch-layer-api";

/** Calls `ref` for each id of a picture or medium that the switch layer stores, and stores the returned id instead. */
function visit(layer: Layer, ref: RefVisitor): void {
  if (!isSwitch(layer)) return;
  const data = switchData(layer);
  const { items } = data;
  for (const item of (Array.isArray(items) ? items : []) as (Partial<SwitchCompatItem> | null)[]) {
    // This code also runs on damaged files that haven't been repaired yet, so an entry may be of any type.
    if (!util.isRecord(item)) continue;
    // A picture whose medium is missing stays in the list, so that the other pictures keep their index.
    if (item.mediaId) item.mediaId = ref("media", item.mediaId) ?? undefined;
    if (item.layerId) item.layerId = ref("layer", item.layerId, "anywhere") ?? undefined;
  }
  // Keyframes select pictures by the ids in `knownPictures`. When the user cuts and pastes a picture, it gets a new
  // id. `ref` returns this new id.
  const known = Array.isArray(data.knownPictures) ? data.knownPictures.filter(util.isRecord) : [];
  for (const picture of known) {
    picture.id = ref("layer", picture.id, "remembered") ?? "";
    if (picture.replacedBy) picture.replacedBy = ref("layer", picture.replacedBy, "remembered") ?? undefined;
  }
  const keys = layer.keys?.[Switch.PROP];
  for (const choice of [data, ...(Array.isArray(keys) ? keys : [])])
    if (choice?.deletedPicture)
      choice.deletedPicture = ref("layer", choice.deletedPicture, "remembered") ?? undefined;
}

refs.add({
  id: "switch",
  visit,
  nest({ moved, host }) {
    // If pictures were moved into a nested composition, the clip that shows this composition is the picture now.
    const grouped = new Set(moved.map(({ id }) => id));
    const comp = Project.compIdOf(host);
    for (const layer of Project.allLayers().filter(isSwitch))
      if (switchData(layer).compId === comp)
        visit(layer, (kind, id) => (kind === "layer" && grouped.has(id) ? host.id : id));
  },
});

documentUpgrades.add({
  id: "switch",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers).filter(isSwitch)) {
      const data = switchData(layer);
      mend(data, { w: 200, h: 200, index: 0 });
      data.items = Array.isArray(data.items) ? data.items.filter(util.isRecord) : [];
      for (const item of data.items) mend(item, { name: "" });
      // In older files, the list contains only the ids.
      const saved: (string | KnownPicture)[] = Array.isArray(data.knownPictures) ? data.knownPictures : [];
      const known = saved
        .map((one) => (typeof one === "string" ? { id: one, name: "" } : one))
        .filter(util.isRecord);
      if (known.length) data.knownPictures = known.map((picture) => mend(picture, { id: "", name: "" }));
      else delete data.knownPictures;
    }
  },
});
