import { App } from "../../../core/app";
import type { ToolEvent } from "../../../core/defs";
import type { Point } from "../../../core/geometry";
import { util } from "../../../core/util";
import { colourAt } from "../../../engine/colour-at";
import { Engine } from "../../../engine/playback/api";
import { Viewer } from "../../../panels/viewer/api";
import { Brush, type BrushKind } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { type PickedBy, QuickDraw, type QuickDrawApi } from "../quick-draw-api";
import { confirmPick } from "./mark";

export interface Pick {
  mode: "pick";
  via: PickedBy;
  /** `old` is the colour before the gesture, `colour` the last colour under the pointer. */
  old: string;
  colour: string | null;
  at: Point;
  touch: boolean;
}

export interface Sizing {
  mode: "size";
  kind: BrushKind;
  from: Point;
  startSize: number;
  startHardness: number;
  size: number;
  hardness: number;
}

/**
 * Users can drag sideways to change the size of the brush, and up or down to change its hardness. The first pixels up
 * or down are ignored, because nobody drags exactly sideways.
 */
const DEAD_ZONE_PX = 10;
const MAX_SIZE_PX: Record<BrushKind, number> = { brush: 300, eraser: 400 };

let gesture: Pick | Sizing | null = null;

/** Returns what the user is doing now: picking a colour from the picture, or changing the brush. Null if neither. */
export const running = (): Pick | Sizing | null => gesture;

const pointerOf = ({ raw }: { raw: Event }) => (raw as PointerEvent).pointerType;

function setColour(colour: string): void {
  if (colour === App.state.fg) return;
  App.state.fg = colour;
  App.emit("color:changed", {});
}

function pickColourAt(pick: Pick, { x, y, sx, sy }: { x: number; y: number; sx: number; sy: number }): void {
  pick.at = { x: sx, y: sy };
  const colour = QuickDraw.sample(x, y);
  if (colour) {
    pick.colour = colour;
    setColour(colour);
  }
  Viewer.drawOverlay();
}

function startPick(
  press: { x: number; y: number; sx: number; sy: number },
  via: PickedBy,
  touch: boolean,
): void {
  const pick: Pick = { mode: "pick", via, old: App.state.fg, colour: null, at: { x: 0, y: 0 }, touch };
  gesture = pick;
  pickColourAt(pick, press);
}

function startSizing({ sx, sy }: ToolEvent, kind: BrushKind): void {
  const { size, hardness } = Brush.get(kind);
  const from = { x: sx, y: sy };
  gesture = { mode: "size", kind, from, startSize: size, startHardness: hardness, size, hardness };
  Viewer.drawOverlay();
}

/**
 * Changes the brush's size and hardness while the user drags. The brush is shown as a circle, whose edge stays under
 * the pointer.
 */
function resize(sizing: Sizing, { sx, sy }: ToolEvent): void {
  const { clamp } = util;
  const { kind, from, startSize, startHardness } = sizing;
  const dy = sy - from.y;
  const up = Math.abs(dy) <= DEAD_ZONE_PX ? 0 : dy - Math.sign(dy) * DEAD_ZONE_PX;
  const size = clamp(Math.round(startSize + (2 * (sx - from.x)) / Viewer.effZoom()), 1, MAX_SIZE_PX[kind]);
  const hardness = clamp(Math.round(startHardness - 0.5 * up), 0, 100);
  Object.assign(sizing, { size, hardness });
  const now = Brush.get(kind);
  if (size !== now.size) Brush.set(kind, "size", size);
  if (hardness !== now.hardness) Brush.set(kind, "hardness", hardness);
  Viewer.drawOverlay();
}

function finishPick({ via, colour, old, at }: Pick): void {
  const color = colour ?? App.state.fg;
  confirmPick(at, color, old);
  UI.toast(`Đã lấy màu ${color.toUpperCase()}`);
  App.emit("quickdraw:picked", { color, via });
}

export const gestures = {
  busy: () => gesture !== null,
  mode: () => gesture?.mode ?? null,
  holdSlop: (event) => (pointerOf(event) === "touch" ? 12 : 8),

  holdEnabled: (event, kind) =>
    kind === "brush" && QuickDraw.st.holdPick !== false && ["pen", "touch"].includes(pointerOf(event)),

  sample(x, y) {
    try {
      // Draw pending changes first, so that the picked colour is up to date. If nothing has changed, skip drawing,
      // because pens report many positions per frame.
      if (Engine._dirty) Engine.render();
    } catch (error) {
      console.warn("[Lấy màu]", error);
    }
    return colourAt(x, y);
  },

  startHoldPick(press) {
    startPick(press, "hold", true);
    App.emit("quickdraw:hold", { color: (gesture as Pick).colour ?? undefined });
  },

  down(event, kind) {
    if (event.alt && event.ctrl) startSizing(event, kind);
    else if (event.alt && kind === "brush") startPick(event, "alt", pointerOf(event) !== "mouse");
    else return false;
    return true;
  },

  move(event) {
    if (gesture?.mode === "pick") pickColourAt(gesture, event);
    else if (gesture) resize(gesture, event);
  },

  up(event) {
    const ended = gesture;
    gesture = null;
    if (ended?.mode === "pick") {
      if (event) ended.at = { x: event.sx, y: event.sy };
      finishPick(ended);
    } else if (ended) {
      const what = ended.kind === "eraser" ? "Cỡ tẩy" : "Cỡ cọ";
      UI.toast(`${what} ${ended.size} px • độ cứng ${ended.hardness}%`);
    }
    Viewer.drawOverlay();
  },

  cancel() {
    const ended = gesture;
    gesture = null;
    if (ended?.mode === "pick") setColour(ended.old);
    if (ended) Viewer.drawOverlay();
  },
} satisfies Partial<QuickDrawApi>;
