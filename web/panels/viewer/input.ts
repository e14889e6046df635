import { App } from "../../core/app";
import type { PressDef, PressOwner, ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import { presses } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { UI } from "../../ui/api";
import { holdDrag } from "../../ui/drag";
import { inOrder, isBusy } from "../../ui/input-order";
import { type InputKind, Viewer } from "./api";
import { fitLate } from "./view";

/** Displaced samples further away than this are moved under the pointer. */
const DISPLACED = 0.75;

/** The press under way. */
interface Held {
  pointerId: number;
  button: number;
  owner: PressOwner;
  /** Ends it as a drag. */
  release(): void;
}

let held: Held | null = null;

/** Layout size over size on screen, so that scaled parents do not shift the pointer. */
function correction(layout: number, shown: number): number {
  const factor = shown > 0.5 && layout > 0 ? layout / shown : 1;
  return Math.abs(factor - 1) < 0.001 ? 1 : factor;
}

/** The samples of a move that lie before its own point; some screens report them displaced. */
function earlierSamples(event: PointerEvent): ToolEvent[] {
  const samples = event.getCoalescedEvents?.() ?? [];
  if (samples.length < 2) return [];
  const last = samples[samples.length - 1];
  let [dx, dy] = [event.clientX - last.clientX, event.clientY - last.clientY];
  const close = Math.abs(dx) <= DISPLACED && Math.abs(dy) <= DISPLACED;
  if (close || !Number.isFinite(dx) || !Number.isFinite(dy)) dx = dy = 0;
  return samples.slice(0, -1).map((sample) => Viewer._mkEvent(sample, dx, dy));
}

/** The first who wants the press; the current tool comes last. */
function ownerOf(press: ToolEvent): PressOwner {
  const asked = (def: PressDef) => !def.tools || def.tools.includes(App.state.tool);
  return presses.first((def) => asked(def) && def.press(press)) || pressTool(press);
}

function pressTool(press: ToolEvent): PressOwner {
  const tool = App.getTool();
  if (!tool?.onPointerDown) return { viewOnly: true, move: hover };
  tool.onPointerDown(press);
  return {
    move: (event) => tool.onPointerMove?.(event),
    up: (event) => tool.onPointerUp?.(event),
    end: (why) => tool.onCancel?.(why),
  };
}

/** A move without a press sets the cursor and marks what lies under the pointer. */
function hover(event: ToolEvent): void {
  const { tool } = App.state;
  const taken = presses.first((def) => (!def.tools || def.tools.includes(tool)) && def.hover?.(event));
  if (!taken) App.getTool()?.onPointerMove?.(event);
}

/** Ends the press under way, if there is one. */
function letGo(use: (owner: PressOwner) => void): void {
  const ended = held;
  held = null;
  if (!ended) return;
  ended.release();
  use(ended.owner);
  fitLate();
  Viewer.drawOverlay();
}

function hold(pointerId: number): void {
  try {
    Viewer.overlay?.setPointerCapture(pointerId);
  } catch {
    // A pointer that is already gone cannot be captured; its release still comes.
  }
}

export const input = {
  toolActive: () => !!held && !held.owner.viewOnly,

  clientToStage(x, y) {
    const overlay = Viewer.overlay!;
    const box = overlay.getBoundingClientRect();
    const kx = correction(overlay.offsetWidth || box.width, box.width);
    const ky = correction(overlay.offsetHeight || box.height, box.height);
    return { x: (x - box.left) * kx, y: (y - box.top) * ky };
  },

  _mkEvent(event, dx = 0, dy = 0) {
    const stage = Viewer.clientToStage(event.clientX + dx, event.clientY + dy);
    const { x, y } = Viewer.screenToComp(stage.x, stage.y);
    const pen = event as Partial<PointerEvent>;
    return {
      x,
      y,
      sx: stage.x,
      sy: stage.y,
      button: event.button,
      shift: event.shiftKey || !!Viewer.mods?.shift,
      ctrl: event.ctrlKey || event.metaKey || !!Viewer.mods?.ctrl,
      alt: event.altKey || !!Viewer.mods?.alt,
      pressure: pen.pressure ?? 0,
      tiltX: pen.tiltX ?? 0,
      tiltY: pen.tiltY ?? 0,
      viewer: Viewer,
      raw: event,
    };
  },

  _down(event) {
    hold(event.pointerId);
    const release = holdDrag(event, (why) => letGo((owner) => owner.end?.(why)));
    if (!release) return;
    // Who is asked may already play, open another composition or change the tool.
    const press: Held = { pointerId: event.pointerId, button: event.button, owner: {}, release };
    held = press;
    press.owner = ownerOf(Viewer._mkEvent(event));
    if (held !== press) press.owner.end?.("interrupt");
    Viewer.drawOverlay();
  },

  _move(event) {
    const own = Viewer._mkEvent(event);
    const owner = held?.owner;
    Viewer.pointer = { x: own.sx, y: own.sy };
    if (!owner) hover(own);
    else if (owner.viewOnly) owner.move?.(own);
    else for (const sample of [...earlierSamples(event), own]) owner.move?.(sample);
    Viewer.drawOverlay();
  },

  _up: (event) => letGo((owner) => owner.up?.(Viewer._mkEvent(event))),
  _cancel: () => letGo((owner) => owner.end?.("cancel")),
  _interrupt: () => letGo((owner) => owner.end?.("interrupt")),
} satisfies Partial<ViewerApi>;

function openMenu(event: MouseEvent): void {
  event.preventDefault();
  // The right button's own press may still be down.
  if (held && held.button !== 2) return;
  const { x, y } = Viewer._mkEvent(event);
  const layer = Renderer.hitTest(x, y, App.state.time);
  if (!layer) return;
  if (!App.state.selection.includes(layer.id)) App.setSelection([layer.id]);
  if (App.LayerMenu) UI.popupMenu(App.LayerMenu.build(), event.clientX, event.clientY);
}

function wheel(event: WheelEvent): void {
  event.preventDefault();
  if (event.ctrlKey || event.metaKey || event.altKey) {
    const { x, y } = Viewer.clientToStage(event.clientX, event.clientY);
    Viewer.setZoom(event.deltaY < 0 ? Viewer.zoom * 1.12 : Viewer.zoom / 1.12, x, y);
  } else if (event.shiftKey) Viewer.panBy(-(event.deltaX || event.deltaY), 0);
  else Viewer.panBy(-event.deltaX, -event.deltaY);
}

/** How many presses of a pointer wait in line, with all that follows them, until something else is finished. */
const late = new Map<number, number>();

function inLine(event: PointerEvent, kind: InputKind, run: () => void): void {
  const { pointerId } = event;
  if (kind === "down" && isBusy()) {
    late.set(pointerId, (late.get(pointerId) ?? 0) + 1);
    hold(pointerId);
  }
  if (!late.get(pointerId)) {
    run();
    return;
  }
  inOrder(() => {
    if (kind === "up" || kind === "cancel") late.set(pointerId, late.get(pointerId)! - 1);
    run();
  });
}

/** Listens on the overlay; the input hook is offered every event first. */
export function listen(overlay: HTMLCanvasElement): void {
  const follow = (name: string, kind: InputKind, route: "_down" | "_move" | "_up" | "_interrupt") => {
    overlay.addEventListener(name, (given) => {
      const event = given as PointerEvent;
      if (Viewer.inputHook?.(kind, event)) return;
      inLine(event, kind, () => {
        // The hand that lies down beside the pen moves nothing.
        if (!held || held.pointerId === event.pointerId || kind === "down") Viewer[route](event);
      });
    });
  };
  follow("pointerdown", "down", "_down");
  follow("pointermove", "move", "_move");
  follow("pointerup", "up", "_up");
  follow("pointercancel", "cancel", "_interrupt");
  overlay.addEventListener("lostpointercapture", (event) => {
    // The release will go elsewhere, for example because the panel was moved.
    if (event.pointerId === held?.pointerId) Viewer._interrupt();
  });
  overlay.addEventListener("pointerleave", () => {
    Viewer.pointer = null;
    Viewer.drawOverlay();
  });
  overlay.addEventListener("contextmenu", openMenu);
  overlay.addEventListener("wheel", wheel, { passive: false });
}
