import { layerTypes } from "../../../core/registry";
import { documentUpgrades } from "../../../model/project/api";
import { Shape } from "../shape-layer-api";
import { draw, paintsOnce } from "./draw";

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
  isStill: ({ keys, expr }) =>
    !expr && !Object.entries(keys).some(([prop, list]) => prop.startsWith("shape") && list.length),
  hit: (layer, t, x, y) => Shape.hitGroup(layer, t, x, y) !== null,
});

/** Once, on loading: what is filled in later would make an untouched document differ from itself. */
documentUpgrades.add({
  id: "shapes",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers))
      if (layer.type === "shape") Shape.ensure(layer);
  },
});
