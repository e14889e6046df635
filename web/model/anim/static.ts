import type { Layer, PropValue } from "../../core/records";
import { canSound } from "../../model/layer";
import { type AccessorDef, Anim, type AnimApi, accessors, type PropDef, type PropRow } from "./api";

/**
 * The accessor that reads and writes each property; null for properties without one. Cached because accessors are
 * needed for every value of every frame.
 */
const accessorsByProp = new Map<string, AccessorDef | null>();

export function accessorOf(prop: string): AccessorDef | null {
  let found = accessorsByProp.get(prop);
  if (found === undefined) {
    found = accessors.sorted().find((def) => def.match(prop)) ?? null;
    accessorsByProp.set(prop, found);
  }
  return found;
}

accessors.onAdd = () => {
  Anim.accessors = accessors.sorted();
  accessorsByProp.clear();
};

const field = (layer: Layer) => layer as unknown as Record<string, PropValue | undefined>;

const PROPS: Record<string, PropDef> = {
  anchor: { label: "Điểm neo", dim: 2, def: [0, 0] },
  pos: { label: "Vị trí", dim: 2 },
  scale: { label: "Tỉ lệ", dim: 2 },
  rotation: { label: "Xoay", dim: 1 },
  opacity: { label: "Độ mờ", dim: 1 },
  volume: {
    label: "Âm lượng",
    dim: 1,
    def: 100,
    show: canSound,
  },
};

function tableRows(layer: Layer, all: boolean): PropRow[] {
  return Object.entries(Anim.PROPS)
    .filter(([, def]) => !def.show || def.show(layer, all))
    .sort(([, a], [, b]) => (a.order ?? 0) - (b.order ?? 0))
    .map(([prop, def]) => ({ prop, label: def.label }));
}

/**
 * Part of `Anim` that lists the properties of layers and their names. Also reads and writes the value that a property
 * has while it isn't animated ("static" value).
 */
export const statics = {
  PROPS,

  accessors: accessors.sorted(),

  registerAccessor(def: AccessorDef): void {
    accessors.add(Object.assign(def, { id: def.id ?? `#${accessors.size + 1}` }));
  },

  getStatic(layer: Layer, prop: string): PropValue | undefined {
    const accessor = accessorOf(prop);
    if (accessor) return accessor.get(layer, prop);
    const own = field(layer)[prop];
    if (own !== undefined) return own;
    const def = Anim.PROPS[prop]?.def;
    return def === undefined ? undefined : Anim._copy(def);
  },

  setStatic(layer: Layer, prop: string, value: PropValue): void {
    const accessor = accessorOf(prop);
    if (accessor) accessor.set(layer, prop, value);
    else field(layer)[prop] = Anim._copy(value);
  },

  propLabel(layer: Layer, prop: string): string {
    return Anim.PROPS[prop]?.label ?? accessorOf(prop)?.label(layer, prop) ?? prop;
  },

  listProps(layer: Layer, all = false): PropRow[] {
    let rows = tableRows(layer, all);
    for (const accessor of accessors.sorted()) rows.push(...accessor.list(layer, all));
    if (all) return rows;
    if (layer.rt.show && Anim.revealFilter) rows = Anim.revealFilter(layer, rows);
    const masksOnly = layer.rt.reveal === "path" || layer.rt.reveal === "all";
    return masksOnly ? rows.filter((row) => row.prop.startsWith("mask:")) : rows;
  },
} satisfies Partial<AnimApi>;
