/** Sets parents of layers: by dragging a line to the parent, from lists and by commands. */
import { commands } from "../../../core/registry";
import "./parenting.css";
import { App } from "../../../core/app";
import { Tracks } from "../../../model/tracks/api";
import { transformRows } from "../../../panels/properties/api";
import { headCells } from "../../../panels/timeline/api";
import { UI } from "../../../ui/api";
import { Parenting } from "../parenting-api";
import { assigning, unparent } from "./assign";
import { controls } from "./cell";
import { whipping } from "./whip";

Object.assign(Parenting, assigning, controls, whipping);

headCells.add({
  id: "parent",
  order: 130,
  shows({ clip }) {
    const parent = App.getLayer(clip.parent);
    return parent ? `${clip.id}:${Tracks.rowIndex(parent.row ?? "")}:${parent.name}` : clip.id;
  },
  build: ({ clip }) => Parenting.cell(clip),
});

transformRows.add({
  id: "parent",
  order: 10,
  build: (body, layer) => body.append(UI.row("Lớp cha", Parenting.select(layer))),
});

const above = () => {
  const [layer, ...others] = App.getSelectedLayers();
  return layer && !others.length ? App.project.layers[App.project.layers.indexOf(layer) - 1] : undefined;
};

commands.add({
  id: "layer.parentToPrev",
  menu: ["layer", 68, "line"],
  label: "Gán lớp cha = lớp ngay phía trên",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["nesting", 40],
  enabled: () => above() !== undefined,
  run: () => Parenting.set(App.state.selection[0]!, above()!.id),
});
commands.add({
  id: "layer.unparent",
  menu: ["layer", 69],
  label: "Bỏ lớp cha (giữ nguyên vị trí)",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["nesting", 50],
  enabled: () => App.getSelectedLayers().some((layer) => layer.parent),
  run: unparent,
});
