/*
 * Changes the groups and paths in a shape layer's record. The current order is read through
 * `Shape.groupList`, while changes go to the record that `Shape.ensure` returns. The root needs
 * its own branch in several methods, because its name and visibility are fields of the layer's
 * data and it can't be removed.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { FlatPath } from "../../../model/path/bezier";
import { newId } from "../../../model/refs";
import { Shape, type ShapeApi, type ShapePath } from "../shape-layer-api";
import { newFill, newStroke, ROOT, TF_DEF } from "./data";

const listed = (layer: Layer) => Shape.groupList(layer).map(({ id }) => id);
const groupOf = (layer: Layer, id: string) => Shape.ensure(layer).groups?.find((group) => group.id === id);

/** Returns a name for a new group, such as "Hình 2", with a number that isn't used yet. */
function freeName(layer: Layer): string {
  const names = Shape.groupList(layer).map(({ name }) => name);
  // Starts after the number of groups. With "Hình 1" and "Hình 3", it tries 3, finds it taken and
  // returns "Hình 4".
  let n = names.length + 1;
  while (names.includes(`Hình ${n}`)) n++;
  return `Hình ${n}`;
}

/** Removes the record of a group with its keyframes and expressions. */
function dropGroup(layer: Layer, id: string): void {
  const shape = Shape.ensure(layer);
  // The closing colon prevents a match with a longer id that begins with this one.
  const isOwn = (prop: string) => prop.startsWith(`shape:g:${id}:`);
  shape.groups = shape.groups?.filter((group) => group.id !== id);
  shape.order = shape.order?.filter((one) => one !== id);
  for (const prop of Object.keys(layer.keys).filter(isOwn)) delete layer.keys[prop];
  for (const prop of Object.keys(layer.expr ?? {}).filter(isOwn)) delete layer.expr![prop];
}

/** Functions that change the groups and paths of shape layers. */
export const edits = {
  addGroup(layer: Layer, { name }: { name?: string } = {}): string {
    const shape = Shape.ensure(layer);
    const style = Shape.toolStyle();
    // Read before the group is added. Afterwards, the list would already contain the new id, and
    // it would be entered twice.
    const order = listed(layer);
    const group = {
      id: newId("sg"),
      name: name || freeName(layer),
      hidden: false,
      tf: { ...TF_DEF },
      fill: newFill({ on: style.fillOn, color: style.fill }),
      stroke: newStroke({ on: style.strokeOn, color: style.stroke, width: style.width }),
    };
    shape.groups = [...(shape.groups ?? []), group];
    shape.order = [...order, group.id];
    return group.id;
  },

  renameGroup(layer: Layer, id: string, given: string): void {
    const name = String(given).trim();
    const group = groupOf(layer, id);
    // A blank name is ignored, so the group keeps its old one.
    if (!name) return;
    if (id === ROOT) Shape.ensure(layer).rootName = name;
    else if (group) group.name = name;
  },

  setGroupHidden(layer: Layer, id: string, hidden: boolean): void {
    const group = groupOf(layer, id);
    if (id === ROOT) Shape.ensure(layer).rootHidden = hidden;
    else if (group) group.hidden = hidden;
  },

  moveGroup(layer: Layer, id: string, direction: 1 | -1): boolean {
    const order = listed(layer);
    const from = order.indexOf(id);
    const to = from + direction;
    // An unknown id, or a step beyond either end, changes nothing.
    if (from < 0 || to < 0 || to >= order.length) return false;
    // Swaps two neighbours: moving b by 1 in [a, b, c] gives [a, c, b].
    [order[from], order[to]] = [order[to]!, order[from]!];
    Shape.ensure(layer).order = order;
    return true;
  },

  removeGroup(layer: Layer, id: string): void {
    // The entry has its own list of paths, so the loop isn't disturbed when paths disappear from
    // the layer.
    const group = Shape.groupList(layer).find((one) => one.id === id);
    for (const path of group?.paths ?? []) App.Masks?.remove(layer, path.id);
    // For the root, only the paths are removed.
    if (group && !group.root) dropGroup(layer, id);
  },

  pruneGroups(layer: Layer): void {
    const { paths, groups = [] } = Shape.ensure(layer);
    // The empty groups are collected first, because `dropGroup` replaces the list of groups.
    const empty = groups.filter(({ id }) => !paths.some(({ g }) => g === id));
    for (const { id } of empty) dropGroup(layer, id);
  },

  addPath(
    layer: Layer,
    path: FlatPath,
    { closed, group }: { closed?: boolean; group?: string } = {},
  ): ShapePath {
    const { paths } = Shape.ensure(layer);
    // A path is closed unless `closed` is explicitly false. The points are copied, so the new path
    // doesn't share the caller's array.
    const made: ShapePath = {
      id: newId("sp"),
      name: `Đường dẫn ${util.nextNumber(paths.map(({ name }) => name))}`,
      closed: closed !== false,
      path: [...path],
    };
    // A path of the root carries no group id; `groupList` assigns such paths to the root.
    if (group && group !== ROOT) made.g = group;
    paths.push(made);
    return made;
  },
} satisfies Partial<ShapeApi>;
