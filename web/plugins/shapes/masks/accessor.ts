import type { Layer, PropValue } from "../../../core/records";
import { accessors } from "../../../model/anim/api";
import { type EditablePath, type MaskField, Masks } from "../masks-api";

/** Returns the path and the field to which a property belongs. Properties have names such as "mask:ID:feather". */
function parse(layer: Layer, prop: string) {
  const [, id = "", field = ""] = prop.split(":");
  return { path: Masks.find(layer, id), field: field as MaskField };
}

/** Gives access to the animated fields of a path by their names. Paths of shape layers have only the field `path`. */
const fields = (path: EditablePath) => path as unknown as Record<MaskField, PropValue | undefined>;

const title = (name: string | undefined, field: string) =>
  `${name ?? "Mặt nạ ?"} › ${Masks.FIELDS.find(([id]) => id === field)?.[1] ?? field}`;

accessors.add({
  id: "masks",
  order: 10,
  match: (prop) => prop.startsWith("mask:"),

  get(layer, prop) {
    const { path, field } = parse(layer, prop);
    return (path && fields(path)[field]) ?? (field === "path" ? [] : 0);
  },

  set(layer, prop, value) {
    const { path, field } = parse(layer, prop);
    if (path) fields(path)[field] = Array.isArray(value) ? [...value] : Number(value);
  },

  label(layer, prop) {
    const { path, field } = parse(layer, prop);
    return title(path?.name, field);
  },

  list(layer, all) {
    const shown = Masks.FIELDS.filter(([field]) => all || field === "path" || layer.rt.reveal !== "path");
    return Masks.list(layer).flatMap((mask) =>
      shown.map(([field]) => ({ prop: Masks.prop(mask, field), label: title(mask.name, field) })),
    );
  },
});
