/*
 * Repairs the stored record of a shape layer and presents its groups as one uniform list. `ensure`
 * completes a record the first time it meets it. `groupList` then assigns the paths to groups and
 * puts the groups in drawing order, and `groupOfPath` searches that list. The root group has no
 * record of its own, since its fields lie directly in the layer's data; `store` and `prop` of an
 * entry hide this difference. Entries are built anew on each call but refer to the stored fill and
 * stroke, so writing to those changes the layer.
 */
import type { Layer } from "../../../core/records";
import { mend } from "../../../model/mend";
import type { EditablePath } from "../masks-api";
import {
  type GroupTransform,
  Shape,
  type ShapeApi,
  type ShapeData,
  type ShapeFill,
  type ShapeGroup,
  type ShapeGroupEntry,
  type ShapePath,
  type ShapeStroke,
} from "../shape-layer-api";

export const ROOT = "root";

export const TF_DEF: Readonly<GroupTransform> = {
  posX: 0,
  posY: 0,
  anchorX: 0,
  anchorY: 0,
  scaleX: 100,
  scaleY: 100,
  rot: 0,
  opacity: 100,
};

const FILL: Readonly<ShapeFill> = { on: true, color: "#4f8cff", opacity: 100 };
const STROKE: Readonly<ShapeStroke> = {
  on: true,
  color: "#ffffff",
  width: 6,
  opacity: 100,
  cap: "round",
  join: "round",
  dash: 0,
  gap: 0,
};

export const newFill = (fields: Partial<ShapeFill> = {}): ShapeFill => ({ ...FILL, ...fields });
export const newStroke = (fields: Partial<ShapeStroke> = {}): ShapeStroke => ({ ...STROKE, ...fields });

/** Adds missing fields to the data of a shape layer and repairs damaged ones. Complete data stay unchanged. */
function complete(data: ShapeData): void {
  const { fill, stroke, trim } = Shape.defaults();
  // The optional chaining lets null entries fail the test instead of throwing, so they are dropped
  // too.
  const isPath = (path: Partial<ShapePath> | null) => Array.isArray(path?.path);
  if (!Array.isArray(data.paths)) data.paths = [];
  if (!data.paths.every(isPath)) data.paths = data.paths.filter(isPath);
  data.fill = mend(data.fill ?? {}, fill);
  data.stroke = mend(data.stroke ?? {}, stroke);
  data.trim = mend(data.trim ?? {}, trim);
  const isGroup = (group: Partial<ShapeGroup> | null) => typeof group?.id === "string";
  // A missing list stays missing, while a damaged value that isn't an array becomes an empty list.
  if (data.groups) data.groups = Array.isArray(data.groups) ? data.groups.filter(isGroup) : [];
  if (data.order && !Array.isArray(data.order)) delete data.order;
  for (const group of data.groups ?? []) {
    group.fill = mend(group.fill ?? {}, fill);
    group.stroke = mend(group.stroke ?? {}, stroke);
    group.tf = mend(group.tf ?? {}, TF_DEF);
  }
}

/**
 * Remembers records by identity. An object that replaces a layer's data, for example after undo,
 * is therefore checked again.
 */
const completed = new WeakSet<object>();

/** Returns the ids of all groups in the order in which they are drawn. */
function orderOf({ groups = [], order = [] }: ShapeData): string[] {
  // The sets remove duplicates and unknown ids. With groups a and b and the order [b, x, b], the
  // result is root, b, a: an unlisted root goes to the bottom, other unlisted groups to the top.
  const ids = new Set([ROOT, ...groups.map(({ id }) => id)]);
  const listedIds = new Set(order.filter((id) => ids.has(id)));
  return [...new Set([...(listedIds.has(ROOT) ? [] : [ROOT]), ...listedIds, ...ids])];
}

function rootEntry(data: ShapeData, paths: ShapePath[]): ShapeGroupEntry {
  return {
    id: ROOT,
    root: true,
    // Unnamed groups are numbered by their position from the lowest to the topmost. The root group is called "Hình 1"
    // wherever it is.
    name: data.rootName || "Hình 1",
    hidden: Boolean(data.rootHidden),
    fill: data.fill,
    stroke: data.stroke,
    paths,
    store: data,
    prop: (field) => `shape:${field}`,
  };
}

function entryOf(group: ShapeGroup, paths: ShapePath[], place: number): ShapeGroupEntry {
  const { id, name, hidden, fill, stroke } = group;
  // The colon at the end keeps the properties of one id apart from those of a longer id that
  // starts the same. `dropGroup` relies on the same prefix.
  const prefix = `shape:g:${id}:`;
  return {
    id,
    root: false,
    name: name || `Hình ${place}`,
    hidden: Boolean(hidden),
    fill,
    stroke,
    paths,
    store: group,
    prop: (field) => prefix + field,
  };
}

export const data = {
  TF_DEF,

  defaults: (): ShapeData => ({
    paths: [],
    fill: newFill(),
    stroke: newStroke(),
    trim: { on: false, start: 0, end: 100, offset: 0 },
  }),

  ensure(layer: Layer): ShapeData {
    layer.data ??= {};
    const found = layer.data as unknown as ShapeData;
    if (!completed.has(found)) {
      complete(found);
      completed.add(found);
    }
    return found;
  },

  isShape: (layer: Layer | null | undefined): boolean => layer?.type === "shape",

  groupList(layer: Layer): ShapeGroupEntry[] {
    if (!Shape.isShape(layer)) return [];
    const shape = Shape.ensure(layer);
    const groups = new Map((shape.groups ?? []).map((group) => [group.id, group]));
    const paths = new Map<string, ShapePath[]>();
    for (const path of shape.paths) {
      // A path without a group, or whose group no longer exists, belongs to the root.
      const owner = path.g && groups.has(path.g) ? path.g : ROOT;
      const own = paths.get(owner);
      if (own) own.push(path);
      else paths.set(owner, [path]);
    }
    // An empty root is left out as soon as there are other groups. Without any, it stays, so the
    // list of a shape layer is never empty.
    const listed = orderOf(shape).filter((id) => id !== ROOT || paths.has(ROOT) || !groups.size);
    return listed.map((id, i) => {
      const group = groups.get(id);
      const own = paths.get(id) ?? [];
      return group ? entryOf(group, own, i + 1) : rootEntry(shape, own);
    });
  },

  groupOfPath: (layer: Layer, path: EditablePath): ShapeGroupEntry | null =>
    Shape.groupList(layer).find(({ paths }) => paths.includes(path as ShapePath)) ?? null,
} satisfies Partial<ShapeApi>;
