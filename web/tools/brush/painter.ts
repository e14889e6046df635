import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { type PictureChange, Renderer } from "../../engine/renderer/api";
import { Draw, type PaintEdit } from "../../layers/drawing/api";
import { Brush, type BrushKind, type Stroke } from "./api";
import { PenReader } from "./pen";

const TICK_MS = 16;
/** A smoothed stroke lags behind the pointer. It catches up when the pointer has rested for this many milliseconds. */
const REST_MS = 70;
const MIN_TIP_MOVE = 0.001;

const timeOf = ({ raw }: ToolEvent) => raw.timeStamp || performance.now();

/** A stroke from press to release, recorded as one edit of the drawing. */
export class Painter {
  readonly stroke: Stroke;
  readonly layer: Layer;
  readonly #edit: PaintEdit;
  readonly #pen = new PenReader();
  readonly #timer: ReturnType<typeof setInterval>;
  readonly #change: PictureChange;
  #last: ToolEvent;
  #movedAt = performance.now();

  constructor(
    readonly kind: BrushKind,
    edit: PaintEdit,
    press: ToolEvent,
  ) {
    const params = Brush.get(kind);
    if (params.tip.data) Brush.tipImage(params.tip.data);
    const { layer } = edit;
    this.layer = layer;
    this.#edit = edit;
    this.stroke = Brush.stroke(this.#edit.canvas, params, {
      unit: Draw.sizeFor(layer, 1),
      color: App.state.fg,
      lineFrom: Brush.lastEnd?.layerId === layer.id ? Brush.lastEnd : null,
      alphaLock: layer.alphaLock,
      room: this.#edit.room,
      touch: (box) => this.#edit.under.keep(box),
      paint: (box, pieces) => Draw.paint(this.#edit, box, pieces),
    });
    this.#edit.erase = kind === "eraser" || this.stroke.erase;
    this.#last = press;
    layer.rt.stroke = this.stroke;
    this.#change = { layer, goesOn: true, take: () => this.stroke.take() };
    const { x, y } = this.#placeOf(press);
    this.stroke.down(x, y, timeOf(press), this.#pen.read(press, "press"));
    for (const type of ["keydown", "keyup"] as const) window.addEventListener(type, this.#key, true);
    this.#timer = setInterval(this.#settle, TICK_MS);
    this.#show();
  }

  #placeOf(event: ToolEvent): Point {
    const at = Draw.toLocal(this.layer, event.x, event.y);
    Draw.tellBeyond(this.#edit, event, at);
    return at;
  }

  #show(): void {
    Renderer.request(this.#change);
  }

  /** Applies Ctrl and Shift immediately, even if the pointer rests. */
  readonly #key = ({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): void => {
    if (!["Control", "Shift", "Meta"].includes(key)) return;
    const { x, y } = Draw.toLocal(this.layer, this.#last.x, this.#last.y);
    const pressure = this.#pen.pressure ?? 1;
    this.stroke.move(x, y, timeOf(this.#last), { ctrl: ctrlKey || metaKey, shift: shiftKey, pressure });
    this.#show();
  };

  readonly #settle = (): void => {
    const { stroke } = this;
    const smooth = stroke._effSmooth(stroke.lastMods);
    if (smooth <= 0 || performance.now() - this.#movedAt <= REST_MS) return;
    if (stroke.settle(0.18 + 0.2 * (1 - smooth / 100))) this.#show();
  };

  move(event: ToolEvent): void {
    const moved = Math.hypot(event.x - this.#last.x, event.y - this.#last.y);
    if (moved > MIN_TIP_MOVE) this.#movedAt = performance.now();
    this.#last = event;
    const { x, y } = this.#placeOf(event);
    this.stroke.move(x, y, timeOf(event), this.#pen.read(event, "move"));
    this.#show();
  }

  #leave(): void {
    clearInterval(this.#timer);
    for (const type of ["keydown", "keyup"] as const) window.removeEventListener(type, this.#key, true);
    this.layer.rt.stroke = null;
    this.#change.goesOn = false;
    this.#show();
  }

  /** Finishes the stroke. Without a release event, it ends at the last known position of the pointer. */
  finish(release?: ToolEvent): void {
    const { kind, layer, stroke } = this;
    const event = release ?? this.#last;
    const { x, y } = Draw.toLocal(layer, event.x, event.y);
    const mods = release ? this.#pen.read(release, "release") : stroke.lastMods;
    const box = stroke.up(x, y, timeOf(event), mods);
    this.#leave();
    if (box) this.#record();
    else Draw.cancelGrow(layer);
    App.emit("brush:stroke", { kind, box, layerId: layer.id, stroke });
  }

  #record(): void {
    const edit = this.#edit;
    const { color, sizePx, p, pts, endPt } = this.stroke;
    edit.stroke = { erase: edit.erase, color, sizePx, opacity: p.opacity, points: pts };
    const { x, y } = edit.shift ?? { x: 0, y: 0 };
    // Set `lastEnd` before the edit ends, because ending the edit may enlarge the bitmap and then also shifts
    // `lastEnd`.
    if (endPt) Brush.lastEnd = { layerId: this.layer.id, x: endPt.x - x, y: endPt.y - y };
    if (edit.erase && Draw.missed(edit)) Draw.cancelGrow(this.layer);
    else Draw.end(edit, edit.erase ? "Tẩy" : "Nét cọ");
  }

  /** Removes the stroke without an undo step. */
  discard(): void {
    this.stroke.cancel();
    this.#leave();
    Draw.cancelGrow(this.layer);
  }
}
