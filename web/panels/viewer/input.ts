import { App } from "../../core/app";
import type { ToolDef, ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import { Renderer } from "../../engine/renderer/api";
import { type InputKind, toolCursor, Viewer } from "./api";

/** Displaced samples further away than this are moved under the pointer. */
const DISPLACED = 0.75;

let panning: { x: number; y: number } | null = null;
let active = false;

function usesAlt(tool: ToolDef | undefined, event: PointerEvent): boolean {
  const uses = tool?.usesAlt;
  return typeof uses === "function" ? uses(event) : !!uses;
}

function startsPan(event: PointerEvent): boolean {
  if (event.button === 1) return true;
  return event.button === 0 && (Viewer.tempPan || (event.altKey && !usesAlt(App.getTool(), event)));
}

/** Layout size over size on screen, so that scaled parents do not shift the pointer. */
function correction(layout: number, shown: number): number {
  const factor = shown > 0.5 && layout > 0 ? layout / shown : 1;
  return Math.abs(factor - 1) < 0.001 ? 1 : factor;
}

/** The samples of a move that lie before its own point; some screens report them displaced. */
function earlierSamples(event: PointerEvent): ToolEvent[] {
  const samples = active ? (event.getCoalescedEvents?.() ?? []) : [];
  if (samples.length < 2) return [];
  const last = samples[samples.length - 1];
  let [dx, dy] = [event.clientX - last.clientX, event.clientY - last.clientY];
  const close = Math.abs(dx) <= DISPLACED && Math.abs(dy) <= DISPLACED;
  if (close || !Number.isFinite(dx) || !Number.isFinite(dy)) dx = dy = 0;
  return samples.slice(0, -1).map((sample) => Viewer._mkEvent(sample, dx, dy));
}

export const input = {
  toolActive: () => active,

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
    try {
      Viewer.overlay?.setPointerCapture(event.pointerId);
    } catch {
      // A pointer that is already gone cannot be captured; its release still comes.
    }
    if (startsPan(event)) {
      panning = { x: event.clientX, y: event.clientY };
      Viewer.setCursor("grabbing");
      event.preventDefault();
      return;
    }
    if (event.button === 2) {
      event.preventDefault();
      return;
    }
    const tool = App.getTool();
    if (!tool?.onPointerDown) return;
    active = true;
    tool.onPointerDown(Viewer._mkEvent(event));
    Viewer.drawOverlay();
  },

  _move(event) {
    if (panning) {
      Viewer.panBy(event.clientX - panning.x, event.clientY - panning.y);
      panning = { x: event.clientX, y: event.clientY };
      return;
    }
    const own = Viewer._mkEvent(event);
    Viewer.mouse = { x: own.x, y: own.y };
    const tool = App.getTool();
    if (tool?.onPointerMove) for (const sample of [...earlierSamples(event), own]) tool.onPointerMove(sample);
    Viewer.drawOverlay();
  },

  _up(event) {
    if (panning) {
      panning = null;
      Viewer.setCursor(Viewer.tempPan ? "grab" : toolCursor());
      return;
    }
    if (!active) return;
    active = false;
    App.getTool()?.onPointerUp?.(Viewer._mkEvent(event));
    Viewer.drawOverlay();
  },
} satisfies Partial<ViewerApi>;

function openMenu(event: MouseEvent): void {
  event.preventDefault();
  if (active || panning) return;
  const { x, y } = Viewer._mkEvent(event);
  const layer = Renderer.hitTest(x, y, App.state.time);
  if (!layer) return;
  if (!App.state.selection.includes(layer.id)) App.setSelection([layer.id]);
  if (App.LayerMenu) App.UI.popupMenu(App.LayerMenu.build(), event.clientX, event.clientY);
}

function wheel(event: WheelEvent): void {
  event.preventDefault();
  if (event.ctrlKey || event.metaKey || event.altKey) {
    const { x, y } = Viewer.clientToStage(event.clientX, event.clientY);
    Viewer.setZoom(event.deltaY < 0 ? Viewer.zoom * 1.12 : Viewer.zoom / 1.12, x, y);
  } else if (event.shiftKey) Viewer.panBy(-(event.deltaX || event.deltaY), 0);
  else Viewer.panBy(-event.deltaX, -event.deltaY);
}

/**
 * Listens on the overlay; the input hook is offered every event first. One drag belongs to one pointer: the hand
 * that lies down beside the pen neither ends it nor begins another.
 */
export function listen(overlay: HTMLCanvasElement): void {
  let owner: number | null = null;
  const follow = (name: string, kind: InputKind, route: "_down" | "_move" | "_up") => {
    overlay.addEventListener(name, (given) => {
      const event = given as PointerEvent;
      if (Viewer.inputHook?.(kind, event) || (owner !== null && owner !== event.pointerId)) return;
      Viewer[route](event);
      owner = active || panning ? event.pointerId : null;
    });
  };
  follow("pointerdown", "down", "_down");
  follow("pointermove", "move", "_move");
  follow("pointerup", "up", "_up");
  follow("pointercancel", "cancel", "_up");
  overlay.addEventListener("lostpointercapture", (event) => {
    // The release went elsewhere, for example because the panel was moved.
    if (event.pointerId !== owner) return;
    owner = null;
    Viewer._up(event);
  });
  overlay.addEventListener("pointerleave", () => {
    Viewer.mouse = null;
    Viewer.drawOverlay();
  });
  overlay.addEventListener("contextmenu", openMenu);
  overlay.addEventListener("wheel", wheel, { passive: false });
}
