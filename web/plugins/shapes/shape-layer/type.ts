import type { Layer } from "../../../core/records";
import { layerTypes } from "../../../core/registry";
import { documentUpgrades } from "../../../model/project/api";
import { Shape } from "../shape-layer-api";
import { draw, paintsOnce } from "./draw";
import { groupsNow } from "./evaluate";

/**
 * Whether the property belongs to the paths of the shape layer and not to a mask. Paths use the same property names
 * as masks, and a shape layer can have both.
 */
const isShapeProperty = ({ masks }: Layer, prop: string): boolean =>
  prop.startsWith("shape") ||
  (prop.startsWith("mask:") && !masks?.some(({ id }) => prop.startsWith(`mask:${id}:`)));

layerTypes.add({
  id: "shape",
  label: "Lớp hình",
  icon: "shape",
  color: "#3fb6a8",
  creatable: true,
  defaultDuration: 5,
  lastsToEnd: true,
  originAtCenter: false,
  create(layer) {
    layer.name = "Lớp hình";
    Object.assign(layer.data, Shape.defaults());
  },
  getSize: (layer, t) => Shape.bounds(layer, t),
  draw,
  paintsOnce,
  isStill: (layer) =>
    !layer.expr &&
    !Object.entries(layer.keys).some(([prop, list]) => list.length && isShapeProperty(layer, prop)),
  fromOthers: (layer, t) => groupsNow(layer, t).map(({ matrix }) => matrix),
  hit: (layer, t, x, y) => Shape.hitGroup(layer, t, x, y) !== null,
});

/**
 * Adds missing fields to shape layers when a file is loaded. If the fields were added later, an unchanged document
 * would count as changed.
 */
documentUpgrades.add({
  id: "shapes",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers))
      if (layer.type === "shape") Shape.ensure(layer);
  },
});
