import { App } from "../../../core/app";
import type { PressOwner, ToolEvent } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { presses } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { outermost } from "../../../model/project/carriers";
import { pick } from "../../../shell/commands/targets";
import { leadersOf } from "../../../tools/edited-layers";
import { MotionRec, type RecordedKind, type RecordedProperty } from "../motion-record-api";

const isMovable = (layer: Layer) => !layer.locked && Renderer.isActive(layer, App.state.time);

/**
 * Returns the properties to record if the user starts dragging at the pointer's position.
 *
 * If a selected layer is under the pointer, these are the positions of all selected layers, except those that are moved
 * along by another selected layer. Otherwise returns nothing.
 */
function layersUnder({ x, y }: ToolEvent): RecordedProperty[] {
  const movable = App.getSelectedLayers().filter(isMovable);
  const hit = Renderer.hitTest(x, y, App.state.time);
  if (!hit || !movable.includes(hit)) return [];
  return outermost(leadersOf(movable), App.state.time).map((layer) => ({ layer, prop: "pos" }));
}

function pinUnder(event: ToolEvent): RecordedProperty[] {
  const layer = App.getSelectedLayer();
  const pin = layer?.puppet && isMovable(layer) ? App.Puppet?.hitPin(layer, event) : null;
  if (!layer || !pin) return [];
  layer.rt.pinSel = pin.id;
  pick("pins");
  return [{ layer, prop: `pin:${pin.id}`, pinId: pin.id }];
}

function startRecording(
  kind: RecordedKind,
  targets: RecordedProperty[],
  press: ToolEvent,
): PressOwner | null {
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
    if (App.state.tool === "puppet") return startRecording("pin", pinUnder(event), event);
    return event.ctrl ? null : startRecording("pos", layersUnder(event), event);
  },
});
