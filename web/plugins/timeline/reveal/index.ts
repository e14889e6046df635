import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import type { Layer, LayerRuntime } from "../../../core/records";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Reveal, type RevealApi } from "../reveal-api";
import { revealed } from "./filter";

const changed = () => History.announce({ structure: true });

/**
 * Unfolds a clip in the timeline and shows the property rows that `what` describes. If `what` is undefined, folds the
 * clip. This only changes the view, so it is no undo step.
 */
function show(layer: Layer, what: LayerRuntime["show"]): void {
  layer.rt.show = what;
  layer.rt.reveal = null;
  layer.expanded = Boolean(what);
}

const chosen = ({ expanded, rt }: Layer): Record<string, 1> =>
  expanded && rt.show?.mode === "set" ? rt.show.props : {};

function only(layer: Layer, prop: string): void {
  const alone = Object.keys(chosen(layer)).join() === prop;
  show(layer, alone ? null : { mode: "set", props: { [prop]: 1 } });
}

function toggle(layer: Layer, prop: string): void {
  const { [prop]: was, ...props } = chosen(layer);
  if (!was) props[prop] = 1;
  show(layer, Object.keys(props).length ? { mode: "set", props } : null);
}

const members: RevealApi = {
  DEFS: [
    { prop: "pos", name: "Vị trí", key: "P" },
    { prop: "scale", name: "Tỉ lệ", key: "S" },
    { prop: "rotation", name: "Xoay", key: "R" },
    { prop: "opacity", name: "Độ mờ", key: "T" },
    { prop: "anchor", name: "Điểm neo", key: "A" },
  ],

  prop(prop, add) {
    const layers = App.getSelectedLayers();
    for (const layer of layers) (add ? toggle : only)(layer, prop);
    if (layers.length) changed();
  },

  mode(mode) {
    for (const layer of App.getSelectedLayers()) {
      const shown = layer.expanded && layer.rt.show?.mode === mode;
      show(layer, shown ? null : { mode, props: {} });
    }
    changed();
  },

  clear() {
    for (const { rt } of App.getSelectedLayers()) rt.show = rt.reveal = null;
    changed();
  },
};
Object.assign(Reveal, members);
Anim.revealFilter = revealed;

/**
 * Handles the U key. The first press shows animated properties. A quick second press shows the properties that the
 * user has changed.
 */
function pressU(): void {
  Reveal.mode(util.isDouble("U") ? "modified" : "keyed");
}

function showAll(): void {
  Reveal.clear();
  for (const layer of App.getSelectedLayers()) layer.expanded = true;
  changed();
}

const command = (def: CommandDef) =>
  commands.add({
    category: "Hoạt ảnh",
    layerMenu: ["keys", 50],
    enabled: () => App.getSelectedLayers().length > 0,
    ...def,
  });
const contexts = ["layer"];

for (const { prop, name, key } of Reveal.DEFS) {
  command({
    id: `reveal.${prop}`,
    label: `Hiện thuộc tính ${name} trong timeline (chỉ thuộc tính này)`,
    shortcut: key,
    contexts,
    run: () => Reveal.prop(prop, false),
  });
  command({
    id: `reveal.add.${prop}`,
    label: `Thêm / bỏ ${name} khỏi các thuộc tính đang hiện`,
    shortcut: `Shift+${key}`,
    run: () => Reveal.prop(prop, true),
  });
}
command({
  id: "reveal.keyed",
  menu: ["anim", 90, "line"],
  layerMenu: ["keys", 20],
  label: "Hiện thuộc tính có keyframe (U; U hai lần = thuộc tính đã sửa)",
  shortcut: "U",
  contexts,
  run: pressU,
});
command({
  id: "reveal.modified",
  menu: ["anim", 91],
  layerMenu: ["keys", 30],
  label: "Hiện thuộc tính đã sửa (UU)",
  contexts,
  run: () => Reveal.mode("modified"),
});
command({
  id: "reveal.all",
  menu: ["anim", 92],
  layerMenu: ["keys", 40],
  label: "Hiện lại mọi thuộc tính của clip đang chọn",
  contexts,
  run: showAll,
});
