/*
 * Gives the animation system access to the numbers of a shape layer by property name. A name
 * beginning with "shape:" is parsed into a group and a field, `storeOf` finds the record of that
 * group, and the accessor reads or writes the number there. The table of fields drives parsing,
 * labels and the list of properties alike, so a new number has to be entered there.
 */
import type { Layer, PropValue } from "../../../core/records";
import { accessors } from "../../../model/anim/api";
import { type GroupTransform, Shape, type ShapeGroupEntry } from "../shape-layer-api";
import { ROOT, TF_DEF } from "./data";

type Part = "fill" | "stroke" | "trim" | "tf";

interface Field {
  part: Part;
  key: string;
  label: string;
}

/** All animated numbers of a shape layer: the record and field that store them, and their labels. */
const FIELDS: Readonly<Record<string, Field>> = {
  fillOpacity: { part: "fill", key: "opacity", label: "Tô › Độ mờ" },
  strokeWidth: { part: "stroke", key: "width", label: "Viền › Độ dày" },
  strokeOpacity: { part: "stroke", key: "opacity", label: "Viền › Độ mờ" },
  trimStart: { part: "trim", key: "start", label: "Trim › Bắt đầu" },
  trimEnd: { part: "trim", key: "end", label: "Trim › Kết thúc" },
  trimOffset: { part: "trim", key: "offset", label: "Trim › Độ lệch" },
  posX: { part: "tf", key: "posX", label: "Vị trí X" },
  posY: { part: "tf", key: "posY", label: "Vị trí Y" },
  anchorX: { part: "tf", key: "anchorX", label: "Điểm neo X" },
  anchorY: { part: "tf", key: "anchorY", label: "Điểm neo Y" },
  scaleX: { part: "tf", key: "scaleX", label: "Tỉ lệ X" },
  scaleY: { part: "tf", key: "scaleY", label: "Tỉ lệ Y" },
  rot: { part: "tf", key: "rot", label: "Xoay" },
  opacity: { part: "tf", key: "opacity", label: "Độ mờ nhóm" },
};

const namesOf = (...parts: Part[]) =>
  Object.keys(FIELDS).filter((name) => parts.includes(FIELDS[name]!.part));
const LAYER_ROWS = namesOf("fill", "stroke", "trim");
const TRANSFORM = namesOf("tf");

/**
 * Trimming is left out because it is stored once for the whole layer and not per group.
 */
export const GFIELDS = [...TRANSFORM, ...namesOf("fill", "stroke")];

interface Named {
  group: string;
  name: string;
  field?: Field;
}

/**
 * Entries depend on nothing but the property name, so they never become outdated when layers or
 * groups change.
 */
const parsed = new Map<string, Named>();

/**
 * Splits the name of an animated property into a group id and a field. For example, the horizontal position is
 * "shape:posX" in the root group, and "shape:g:ID:posX" in other groups. The results are cached, because this runs in
 * every frame.
 */
function parse(prop: string): Named {
  let found = parsed.get(prop);
  if (!found) {
    // Without a match the defaults apply: "shape:posX" gives the root group and the text after the
    // first colon, "posX". "shape:g:ab:posX" matches and gives "ab" and "posX".
    const [, group = ROOT, name = prop.slice(prop.indexOf(":") + 1)] =
      /^shape:g:([^:]+):(\w+)$/.exec(prop) ?? [];
    // The own-property check keeps a name such as "constructor" from finding something inherited.
    // Unknown names get no field, which callers must handle.
    found = { group, name, field: Object.hasOwn(FIELDS, name) ? FIELDS[name] : undefined };
    parsed.set(prop, found);
  }
  return found;
}

type Numbers = Record<string, number>;
type Store = Partial<Record<Part, Numbers>>;

/**
 * The root group keeps its records directly in the layer's data. The result is undefined if the
 * group doesn't exist, for example when keyframes outlive it.
 */
function storeOf(layer: Layer, { group }: Named): Store | undefined {
  const shape = Shape.ensure(layer);
  const store = group === ROOT ? shape : shape.groups?.find(({ id }) => id === group);
  return store as unknown as Store | undefined;
}

const nameOf = (layer: Layer, id: string) => Shape.groupList(layer).find((group) => group.id === id)?.name;

function rowsOf(group: ShapeGroupEntry) {
  // Fill and stroke of the root group are already listed as rows of the layer, so just its
  // transform is added here.
  const fields = group.root ? TRANSFORM : GFIELDS;
  return fields.map((name) => ({
    prop: group.prop(name),
    label: `${group.name} › ${FIELDS[name]!.label}`,
  }));
}

accessors.add({
  id: "shape",
  order: 20,
  match: (prop) => prop.startsWith("shape:"),

  get(layer, prop): PropValue {
    const named = parse(prop);
    const { field } = named;
    const store = field && storeOf(layer, named);
    if (!store) return 0;
    // A root group may have no transform record yet. It then reads as the default transform, while
    // other missing numbers read as 0. A stored 0 is kept.
    const fallback = field.part === "tf" ? TF_DEF[field.key as keyof GroupTransform] : 0;
    return store[field.part]?.[field.key] ?? fallback;
  },

  set(layer, prop, value) {
    const named = parse(prop);
    const { field } = named;
    const store = field && storeOf(layer, named);
    if (!store) return;
    // The defaults are copied, since writing to `TF_DEF` itself would change them for every group.
    // Without a new record the value would be lost, because a missing record is skipped below.
    if (field.part === "tf") store.tf ??= { ...TF_DEF };
    const record = store[field.part];
    if (record) record[field.key] = Number(value);
  },

  label(layer, prop) {
    const { group, name, field } = parse(prop);
    if (!field) return prop;
    // Fill, stroke and trimming of the root group go without a group name, matching the labels in
    // `list`.
    if (group === ROOT && LAYER_ROWS.includes(name)) return field.label;
    return `${nameOf(layer, group) ?? (group === ROOT ? "Hình 1" : "Hình ?")} › ${field.label}`;
  },

  // Paths are listed here under "mask:" names, which `match` doesn't accept, so their values
  // aren't read or written by this accessor.
  list(layer) {
    if (layer.type !== "shape") return [];
    return [
      ...LAYER_ROWS.map((name) => ({ prop: `shape:${name}`, label: FIELDS[name]!.label })),
      ...Shape.ensure(layer).paths.map(({ id, name }) => ({
        prop: `mask:${id}:path`,
        label: `${name} › Đường dẫn`,
      })),
      ...Shape.groupList(layer).flatMap(rowsOf),
    ];
  },
});
