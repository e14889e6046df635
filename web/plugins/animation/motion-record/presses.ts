import { App } from "../../../core/app";
import type { PressOwner, ToolEvent } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { presses } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { MotionRec, type TakeKind, type TakeTarget } from "../motion-record-api";

const isFree = (layer: Layer) => !layer.locked && Renderer.isActive(layer, App.state.time);

/** Returns all selected layers if the pointer is over one of them. They are recorded together. */
function layersUnder({ x, y }: ToolEvent): TakeTarget[] {
  const movable = App.getSelectedLayers().filter(isFree);
  const hit = Renderer.hitTest(x, y, App.state.time);
  return hit && movable.includes(hit) ? movable.map((layer) => ({ layer, prop: "pos" })) : [];
}

function pinUnder(event: ToolEvent): TakeTarget[] {
  const layer = App.getSelectedLayer();
  const pin = layer?.puppet && isFree(layer) ? App.Puppet?.hitPin(layer, event) : null;
  if (!layer || !pin) return [];
  layer.rt.pinSel = pin.id;
  return [{ layer, prop: `pin:${pin.id}`, pinId: pin.id }];
}

function takeBy(kind: TakeKind, targets: TakeTarget[], press: ToolEvent): PressOwner | null {
  if (!targets.length) return null;
  MotionRec.begin(kind, targets, press);
  return {
    move: ({ x, y }) => MotionRec.move(x, y),
    up: () => void MotionRec.finish(true),
    end: (why) => void (why === "cancel" ? MotionRec.cancel() : MotionRec.finish(true)),
  };
}

presses.add({
  id: "motion-record",
  order: 15,
  tools: ["select", "puppet"],
  press(event) {
    if (!MotionRec.isOn() || MotionRec.isRecording() || event.button !== 0 || event.shift) return null;
    if (App.state.tool === "puppet") return takeBy("pin", pinUnder(event), event);
    return event.ctrl ? null : takeBy("pos", layersUnder(event), event);
  },
});
