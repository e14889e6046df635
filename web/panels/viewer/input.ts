import { App } from "../../core/app";
import type { PressDef, PressOwner, ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import { presses } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { UI } from "../../ui/api";
import { holdDrag } from "../../ui/drag";
import { inOrder, isBusy } from "../../ui/input-order";
import { wheelZoom } from "../../ui/wheel";
import { type InputKind, Viewer } from "./api";
import { fitIfDelayed } from "./view";

/**
 * A pointer move contains intermediate samples, which some screens report at an offset. Offsets of more than this
 * many pixels are corrected.
 */
const MAX_OFFSET = 0.75;

/** A notch of the mouse wheel changes the zoom by this factor. */
const WHEEL_FACTOR = 1.12;

/** The current press and the module that handles it. */
interface ActivePress {
  pointerId: number;
  button: number;
  owner: PressOwner;
  /** Ends the drag that began with this press. */
  release(): void;
}

let currentPress: ActivePress | null = null;

/** Returns the factor that corrects pointer positions if a parent element is scaled by CSS. */
function correction(layout: number, shown: number): number {
  const factor = shown > 0.5 && layout > 0 ? layout / shown : 1;
  return Math.abs(factor - 1) < 0.001 ? 1 : factor;
}

/**
 * Returns the intermediate samples of a pointer move. On some screens, all of them lie beside the pointer's real
 * path. If the last sample is more than `MAX_OFFSET` pixels away from the event's position, all samples are moved by
 * this distance.
 */
function earlierSamples(event: PointerEvent): ToolEvent[] {
  const samples = event.getCoalescedEvents?.() ?? [];
  if (samples.length < 2) return [];
  const last = samples[samples.length - 1];
  let [dx, dy] = [event.clientX - last.clientX, event.clientY - last.clientY];
  const close = Math.abs(dx) <= MAX_OFFSET && Math.abs(dy) <= MAX_OFFSET;
  if (close || !Number.isFinite(dx) || !Number.isFinite(dy)) dx = dy = 0;
  return samples.slice(0, -1).map((sample) => Viewer._mkEvent(sample, dx, dy));
}

/** Returns the handler of a press in the viewer: the first module that wants the press, or else the current tool. */
function ownerOf(press: ToolEvent): PressOwner {
  const isForTool = (def: PressDef) => !def.tools || def.tools.includes(App.state.tool);
  return presses.first((def) => isForTool(def) && def.press(press)) || pressTool(press);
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

/** Handles pointer moves without a pressed button: sets the cursor and highlights what is under the pointer. */
function hover(event: ToolEvent): void {
  const { tool } = App.state;
  const taken = presses.first((def) => (!def.tools || def.tools.includes(tool)) && def.hover?.(event));
  if (!taken) App.getTool()?.onPointerMove?.(event);
}

/** Ends the current press, if there is one. `notify` tells the module that handled the press how it has ended. */
function endPress(notify: (owner: PressOwner) => void): void {
  const ended = currentPress;
  currentPress = null;
  if (!ended) return;
  ended.release();
  notify(ended.owner);
  fitIfDelayed();
  Viewer.drawOverlay();
}

function hold(pointerId: number): void {
  try {
    Viewer.overlay?.setPointerCapture(pointerId);
  } catch {
    // A pointer that has just disappeared can't be captured. Its release event still arrives.
  }
}

export const input = {
  toolActive: () => !!currentPress && !currentPress.owner.viewOnly,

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
    const release = holdDrag(event, (why) => endPress((owner) => owner.end?.(why)));
    if (!release) return;
    // A module that takes the press may at once start playback, open another composition or change the tool. Each of
    // these may end the press, so `currentPress` is set first and checked afterwards.
    const press: ActivePress = { pointerId: event.pointerId, button: event.button, owner: {}, release };
    currentPress = press;
    press.owner = ownerOf(Viewer._mkEvent(event));
    if (currentPress !== press) press.owner.end?.("interrupt");
    Viewer.drawOverlay();
  },

  _move(event) {
    const own = Viewer._mkEvent(event);
    const owner = currentPress?.owner;
    Viewer.pointer = { x: own.sx, y: own.sy };
    if (!owner) hover(own);
    else if (owner.viewOnly) owner.move?.(own);
    else for (const sample of [...earlierSamples(event), own]) owner.move?.(sample);
    Viewer.drawOverlay();
  },

  _up: (event) => endPress((owner) => owner.up?.(Viewer._mkEvent(event))),
  _cancel: () => endPress((owner) => owner.end?.("cancel")),
  _interrupt: () => endPress((owner) => owner.end?.("interrupt")),
} satisfies Partial<ViewerApi>;

function openMenu(event: MouseEvent): void {
  event.preventDefault();
  // Don't open the menu during a drag. Only the press of the right button that opens the menu may still be active.
  if (currentPress && currentPress.button !== 2) return;
  const { x, y } = Viewer._mkEvent(event);
  const layer = Renderer.hitTest(x, y, App.state.time);
  if (!layer) return;
  if (!App.state.selection.includes(layer.id)) App.setSelection([layer.id]);
  if (App.LayerMenu) UI.popupMenu(App.LayerMenu.build(layer), event.clientX, event.clientY);
}

function wheel(event: WheelEvent): void {
  event.preventDefault();
  if (event.ctrlKey || event.metaKey || event.altKey) {
    const { x, y } = Viewer.clientToStage(event.clientX, event.clientY);
    Viewer.setZoom(Viewer.zoom * wheelZoom(event, WHEEL_FACTOR), x, y);
  } else if (event.shiftKey) Viewer.panBy(-(event.deltaX || event.deltaY), 0);
  else Viewer.panBy(-event.deltaX, -event.deltaY);
}

/** Number of delayed presses by pointer id. Their events wait until other work is finished. */
const delayedPresses = new Map<number, number>();

function runOrDelay(event: PointerEvent, kind: InputKind, run: () => void): void {
  const { pointerId } = event;
  if (kind === "down" && isBusy()) {
    delayedPresses.set(pointerId, (delayedPresses.get(pointerId) ?? 0) + 1);
    hold(pointerId);
  }
  if (!delayedPresses.get(pointerId)) {
    run();
    return;
  }
  inOrder(() => {
    if (kind === "up" || kind === "cancel") delayedPresses.set(pointerId, delayedPresses.get(pointerId)! - 1);
    run();
  });
}

/** Listens to pointer events on the overlay. `Viewer.inputHook` receives each event first. */
export function listen(overlay: HTMLCanvasElement): void {
  const follow = (name: string, kind: InputKind, route: "_down" | "_move" | "_up" | "_interrupt") => {
    overlay.addEventListener(name, (given) => {
      const event = given as PointerEvent;
      if (Viewer.inputHook?.(kind, event)) return;
      runOrDelay(event, kind, () => {
        // During a press, only the pointer that was pressed is followed. Otherwise a palm that rests beside a pen
        // would move things.
        if (!currentPress || currentPress.pointerId === event.pointerId || kind === "down")
          Viewer[route](event);
      });
    });
  };
  follow("pointerdown", "down", "_down");
  follow("pointermove", "move", "_move");
  follow("pointerup", "up", "_up");
  follow("pointercancel", "cancel", "_interrupt");
  overlay.addEventListener("lostpointercapture", (event) => {
    // The overlay no longer receives this pointer's events, for example because the panel was moved. The release
    // would be missed, so the press ends now.
    if (event.pointerId === currentPress?.pointerId) Viewer._interrupt();
  });
  overlay.addEventListener("pointerleave", () => {
    Viewer.pointer = null;
    Viewer.drawOverlay();
  });
  overlay.addEventListener("contextmenu", openMenu);
  overlay.addEventListener("wheel", wheel, { passive: false });
}
