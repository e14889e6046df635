import { App } from "../../core/app";
import type { DragBreak, ToolEvent } from "../../core/defs";
import type { Layer } from "../../core/records";
import { tools } from "../../core/registry";
import { util } from "../../core/util";
import { Renderer } from "../../engine/renderer/api";
import { Project } from "../../model/project/api";
import { openableComp } from "../../model/project/nesting";
import { pickLayers } from "../../shell/commands/targets";
import { editableSelection, now } from "../edited-layers";
import { type Drag, handleDrag, moveDrag } from "./drags";
import { drawFrames, handleAt } from "./handles";

let drag: Drag | null = null;

const isSelected = (layer: Layer | null) => !!layer && App.state.selection.includes(layer.id);

/**
 * Whether this press completes a double click on the layer. Must be called for each press, because it remembers the
 * press for the next call.
 */
export const isSecondPress = ({ id }: Layer, { sx, sy }: ToolEvent): boolean =>
  util.isDouble(`vw${id}`, sx, sy);

function toggle(layer: Layer): void {
  const ids = App.state.selection;
  pickLayers(isSelected(layer) ? ids.filter((id) => id !== layer.id) : [...ids, layer.id], { adds: true });
}

/** Returns what a double click on the layer does: open its composition or edit its text. */
function doubleClickAction(layer: Layer): (() => void) | undefined {
  const compId = openableComp(layer);
  if (compId) return () => void Project.openComp(compId, { fromLayer: layer });
  const { startTyping } = App.layerType(layer) ?? {};
  if (!startTyping) return undefined;
  return () => {
    App.setSelection([layer.id]);
    startTyping();
  };
}

function pressLayer(event: ToolEvent, hit: Layer): void {
  const adding = event.shift || event.ctrl;
  if (adding) toggle(hit);
  else if (!isSelected(hit)) App.setSelection([hit.id]);
  drag = moveDrag(event, editableSelection(), adding ? undefined : hit.id);
}

function onPointerDown(event: ToolEvent): void {
  if (event.button !== 0) return;
  const handle = handleAt({ x: event.sx, y: event.sy });
  if (handle) {
    drag = handleDrag(event, handle);
    return;
  }
  const hit = Renderer.hitTest(event.x, event.y, now());
  const into = hit && !event.shift && doubleClickAction(hit);
  if (into && isSecondPress(hit, event)) {
    into();
    return;
  }
  if (hit && event.ctrl && isSelected(hit)) {
    toggle(hit);
    return;
  }
  // Selected layers can be dragged from anywhere. A click without movement selects the layer under the pointer.
  const shown = editableSelection().filter((layer) => Renderer.isActive(layer, now()));
  if (shown.length && !event.shift && !event.ctrl && !isSelected(hit)) {
    drag = moveDrag(event, shown, App.state.lockSel ? undefined : (hit?.id ?? null));
  } else if (hit) pressLayer(event, hit);
  else if (!event.shift) pickLayers([]);
}

function hover(event: ToolEvent): void {
  const handle = handleAt({ x: event.sx, y: event.sy });
  const over = !handle && Renderer.isOver(event.x, event.y, now());
  const cursor = handle ? (handle.mode === "rot" ? "grab" : "nwse-resize") : over ? "move" : "default";
  event.viewer.setCursor(cursor);
}

function endDrag(why?: DragBreak): void {
  const ended = drag;
  drag = null;
  ended?.end(why);
}

tools.add({
  id: "select",
  label: "Chọn / Di chuyển",
  icon: "select",
  shortcut: "V",
  group: "basic",
  order: 10,
  hint: "Kéo để di chuyển (đã chọn lớp => kéo ở đâu cũng dời lớp đang chọn; chỉ bấm lớp khác = chọn lớp đó) • kéo góc để phóng • núm tròn để xoay • Shift/Ctrl+bấm: thêm/bớt lớp khỏi vùng chọn • F2 / Esc: bỏ chọn",
  onPointerDown,
  onPointerMove: (event) => (drag ? drag.move(event) : hover(event)),
  onPointerUp: () => endDrag(),
  onCancel: endDrag,
  drawOverlay: drawFrames,
});
