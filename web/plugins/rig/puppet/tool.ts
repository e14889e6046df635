import { App } from "../../../core/app";
import type { DragBreak, SchemaItem, ToolEvent } from "../../../core/defs";
import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { tools } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { keyTime } from "../../../model/anim/keys";
import { History, type HistoryTx } from "../../../model/history/api";
import { shownClip } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { pick, selectedKinds } from "../../../shell/commands/targets";
import { changedOnCanvas, endStep, targetAt } from "../../../tools/edited-layers";
import { UI } from "../../../ui/api";
import { Puppet, type PuppetPin } from "../puppet-api";
import { clearPins, currentLayer, deletePin, type Setting, setSetting, toggleJoint } from "./edits";
import { drawPins, pinScreen } from "./overlay";
import { movePin } from "./pin-ik";
import { DEFAULTS, JOINT_SOFTNESS, propOf } from "./pins";

const PIN_REACH_PX = 10;
/** Maximum distance from the picture in pixels at which a pin can still be added. */
const MARGIN_PX = 40;
const WRONG_LAYER = "Hãy chọn một lớp ảnh / lớp vẽ / video để đặt ghim";
const CLOSED = "Lớp đang khóa hoặc không nằm tại thời điểm hiện tại";

interface PinDrag {
  tx: HistoryTx;
  layerId: string;
  pinId: string;
}

let drag: PinDrag | null = null;
let newJoint = false;

Puppet.hitPin = (layer, { sx, sy, viewer }) =>
  layer.puppet?.pins.findLast((pin) => {
    const { x, y } = pinScreen(layer, pin, viewer);
    return Math.hypot(x - sx, y - sy) <= PIN_REACH_PX;
  }) ?? null;

/** Returns the layer to which a press with the pin tool applies. If there is none, tells the user why. */
function pressedLayer(event: ToolEvent): Layer | null {
  const selected = currentLayer();
  const shown = selected && shownClip(selected);
  if (selected && (!shown || shown.locked)) {
    UI.toast(CLOSED, "warn");
    return null;
  }
  return targetAt(event, Puppet.supported, { reason: WRONG_LAYER })[0] ?? null;
}

/** Adds a pin. Its original position is computed from the present deformation, so that the picture doesn't change. */
function addPin(layer: Layer, event: ToolEvent): PuppetPin | null {
  const t = keyTime("pin", App.state.time);
  const { x, y } = Renderer.toLocal(layer, t, event.x, event.y);
  const { w, h } = Renderer.layerSize(layer, t);
  if (Math.abs(x) > w / 2 + MARGIN_PX || Math.abs(y) > h / 2 + MARGIN_PX) return null;
  const data = Puppet.ensure(layer);
  const pin: PuppetPin = {
    id: util.uid("p"),
    n: data.nextN++,
    rest: Puppet.restFor(layer, t, x, y),
    pos: [x, y],
  };
  if (newJoint || event.alt) pin.joint = true;
  data.pins.push(pin);
  Anim.setKey(layer, propOf(pin.id), t, [x, y]);
  History.announce({ structure: true });
  return pin;
}

function onPointerDown(event: ToolEvent): void {
  if (event.button !== 0) return;
  const layer = pressedLayer(event);
  if (!layer) return;
  const hit = Puppet.hitPin(layer, event);
  if (hit && event.shift) {
    deletePin(layer, hit);
    return;
  }
  const tx = History.begin("Ghim Puppet");
  const pin = hit ?? addPin(layer, event);
  if (!pin) {
    tx.cancel();
    return;
  }
  layer.rt.pinSel = pin.id;
  pick("pins");
  drag = { tx, layerId: layer.id, pinId: pin.id };
  Renderer.request();
}

function onPointerMove(event: ToolEvent): void {
  if (!drag) {
    const layer = currentLayer();
    event.viewer.setCursor(layer && Puppet.hitPin(layer, event) ? "move" : "crosshair");
    return;
  }
  const layer = App.getLayer(drag.layerId);
  const pin = layer && Puppet.findPin(layer, drag.pinId);
  if (!pin) return;
  const t = App.state.time;
  const { x, y } = Renderer.toLocal(layer, t, event.x, event.y);
  const target: Pair = [x, y];
  if (!Puppet.pinIK(layer, pin, target, t)) movePin(layer, pin, target, t);
  changedOnCanvas();
}

function endDrag(why?: DragBreak): void {
  const ended = drag;
  drag = null;
  endStep(ended?.tx, why);
}

/** Returns the selected pin of the selected layer. */
function selectedPin(): { layer: Layer; pin: PuppetPin } | null {
  const layer = App.getSelectedLayer();
  const pin = layer?.rt.pinSel ? Puppet.findPin(layer, layer.rt.pinSel) : null;
  return layer && pin ? { layer, pin } : null;
}

selectedKinds.add({
  id: "pins",
  order: 40,
  name: "ghim",
  // Other tools don't show the pins.
  has: () => App.state.tool === "puppet" && selectedPin() !== null,
  leave() {
    for (const layer of Project.allLayers()) delete layer.rt.pinSel;
  },
  delete() {
    const { layer, pin } = selectedPin()!;
    deletePin(layer, pin);
  },
});

const number = (
  key: Setting,
  label: string,
  min: number,
  max: number,
  step: number,
  standard: number,
): SchemaItem => ({
  type: "number",
  label,
  min,
  max,
  step,
  decimals: step < 0.1 ? 2 : step < 1 ? 1 : 0,
  get: () => currentLayer()?.puppet?.[key] ?? standard,
  set: (value) => setSetting(key, value),
});

const check = (key: Setting, label: string): SchemaItem => ({
  type: "checkbox",
  label,
  get: () => currentLayer()?.puppet?.[key] !== false,
  set: (value: boolean) => setSetting(key, value),
});

/**
 * Number fields for the settings of the puppet tool, which bends pictures with pins. Each has a name, a label, the
 * minimum, the maximum, the step and the default value.
 */
export const NUMBERS = [
  number("density", "Mật độ lưới", 6, 90, 1, DEFAULTS.density),
  number("expand", "Mở rộng (ô)", 0, 6, 1, DEFAULTS.expand),
  number("stiffness", "Độ cứng", 0.5, 4, 0.1, DEFAULTS.stiffness),
  number("jointSoft", "Độ mềm khớp", 0, 1, 0.05, JOINT_SOFTNESS),
] as const;
const [density, expand, stiffness, jointSoft] = NUMBERS;

App.registerIcon(
  "puppet",
  '<path d="M8 2v6M16 2v6M8 8l4 3 4-3"/><circle cx="12" cy="8" r="2.4"/><path d="M12 11v5M12 16l-3 5M12 16l3 5"/>',
);
tools.add({
  id: "puppet",
  label: "Puppet (ghim biến dạng)",
  icon: "puppet",
  shortcut: "Ctrl+P",
  group: "anim",
  order: 60,
  cursor: "crosshair",
  hint: "Chọn lớp ảnh/vẽ • bấm để đặt ghim • kéo ghim để uốn • Shift+bấm ghim: xóa",
  dynamicOptions: true,
  options: [
    density,
    expand,
    stiffness,
    check("showMesh", "Hiện lưới"),
    {
      type: "checkbox",
      label: "Ghim mới là KHỚP",
      get: () => newJoint,
      set: (value: boolean) => {
        newJoint = value;
      },
    },
    { type: "button", label: "Đổi ghim chọn: thường ↔ khớp", run: () => toggleJoint(currentLayer()) },
    jointSoft,
    check("ik", "IK khi kéo ghim cuối"),
    { type: "button", label: "Xóa tất cả ghim", run: clearPins },
  ],
  onPointerDown,
  onPointerMove,
  onPointerUp: () => endDrag(),
  onCancel: endDrag,
  drawOverlay: drawPins,
});
