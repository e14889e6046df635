/** A field in the settings where the user tries the pen. It shows how pressure changes the thickness of a line. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Brush } from "../../../tools/brush/api";

const { h } = util;
const MAX_LINE_WIDTH = 14;
/**
 * The 46 points include both ends: `i / 45` runs from 0 to exactly 1, so the curve covers the
 * whole pressure range in 45 segments.
 */
const CURVE_POINTS = 46;

/** Returns the factor for the brush size at a pen pressure, with the user's settings. */
function sizeFactor(pressure: number): number {
  // Reads the settings on each call, so the curve and the next stroke follow a moved slider
  // without rebuilding the field.
  const { pSens, pMin, pSmooth } = App.Touch!.st;
  return Brush.mapPressure(pressure, { sens: pSens, min: pMin, smooth: pSmooth });
}

/**
 * Returns a reader for CSS variables. A canvas context can't resolve `var(...)` itself, so the
 * theme's colours must be looked up as plain values first.
 */
function colours(canvas: HTMLElement): (name: string) => string {
  const style = getComputedStyle(canvas);
  return (name) => style.getPropertyValue(name);
}

function drawCurve(canvas: HTMLCanvasElement): void {
  const ctx = canvas.getContext("2d")!;
  const colour = colours(document.documentElement);
  ctx.clearRect(0, 0, 90, 90);
  ctx.strokeStyle = colour("--line-strong");
  // The half pixel offset puts the 1 px frame exactly on one row of pixels instead of blurring it
  // over two. This relies on the line width being 1 here.
  ctx.strokeRect(0.5, 0.5, 89, 89);
  ctx.strokeStyle = colour("--accent-text");
  ctx.lineWidth = 2;
  ctx.beginPath();
  for (let i = 0; i < CURVE_POINTS; i++) {
    const x = i / (CURVE_POINTS - 1);
    // Maps pressure to 1–89 px from the left and the factor to the height, upside down because y
    // grows downwards. Pressure 0.5 with factor 0.75 gives x = 45 and y = 23. The first `lineTo`
    // on an empty path merely sets the starting point.
    ctx.lineTo(x * 88 + 1, 89 - sizeFactor(x) * 88);
  }
  ctx.stroke();
  // The canvas hands out the same context again on the next call. Without this reset, the frame
  // would be 2 px thick after a refresh.
  ctx.lineWidth = 1;
}

function clearPad(pad: HTMLCanvasElement): void {
  const ctx = pad.getContext("2d")!;
  const colour = colours(document.documentElement);
  ctx.fillStyle = colour("--bg-field");
  ctx.fillRect(0, 0, pad.width, pad.height);
  ctx.fillStyle = colour("--text-dim");
  ctx.font = `12px ${colour("--font")}`;
  ctx.fillText("Vẽ thử ở đây (bút)", 8, 16);
}

function drawOn(pad: HTMLCanvasElement): void {
  const ctx = pad.getContext("2d")!;
  let last: { x: number; y: number } | null = null;
  let pressure = 0.5;
  const draw = (event: PointerEvent) => {
    // Bit 1 means that the pen tip, finger or main mouse button is down. Hovering and other
    // buttons draw nothing.
    if (!(event.buttons & 1)) return;
    const box = pad.getBoundingClientRect();
    // Converts from the size on screen to the canvas's own pixels, as CSS may scale it. If 460
    // canvas pixels are shown 230 px wide, a point 100 px from the left edge becomes x = 200.
    const x = ((event.clientX - box.left) * pad.width) / box.width;
    const y = ((event.clientY - box.top) * pad.height) / box.height;
    // Mouse and finger count as half pressure. A pen sample with pressure 0 keeps the previous
    // value, so the line doesn't suddenly become thin.
    if (event.pointerType !== "pen") pressure = 0.5;
    else if (event.pressure > 0) pressure = event.pressure;
    const width = MAX_LINE_WIDTH * sizeFactor(pressure);
    ctx.fillStyle = ctx.strokeStyle = "#fff";
    ctx.lineCap = "round";
    ctx.lineWidth = width;
    ctx.beginPath();
    // The circle makes a single tap visible, because the line below has no length for the first
    // point. It also rounds the joints between pieces of different width.
    ctx.arc(x, y, width / 2, 0, 2 * Math.PI);
    ctx.fill();
    ctx.beginPath();
    ctx.moveTo(last?.x ?? x, last?.y ?? y);
    ctx.lineTo(x, y);
    ctx.stroke();
    last = { x, y };
  };
  pad.addEventListener("pointerdown", (event) => {
    // Keeps the stroke's events coming to this canvas when the pointer leaves it.
    pad.setPointerCapture(event.pointerId);
    last = null;
    pressure = 0.5;
    draw(event);
  });
  pad.addEventListener("pointermove", (event) => {
    // The browser may merge several pen samples into one event. Drawing the merged ones too keeps
    // fast curves round. `last` is null before a press, so such moves are skipped.
    if (last) for (const sample of [...event.getCoalescedEvents(), event]) draw(sample);
  });
  for (const type of ["pointerup", "pointercancel"] as const) {
    pad.addEventListener(type, () => {
      last = null;
    });
  }
}

/** Creates the test field. Call `refresh` after a change of the settings to update the curve. */
export function penTest(): { el: HTMLElement; refresh(): void } {
  const pad = h("canvas", { class: "svl-pen-pad", width: 460, height: 90 });
  const curve = h("canvas", { class: "svl-pen-curve", width: 90, height: 90 });
  const clear = h("button", { class: "btn", type: "button", onclick: () => clearPad(pad) }, "Xóa nét thử");
  clearPad(pad);
  drawOn(pad);
  drawCurve(curve);
  const el = h("div", { class: "svl-pen-test" }, pad, curve, clear);
  // Redraws just the curve. Strokes already on the pad keep the thickness they were drawn with.
  return { el, refresh: () => drawCurve(curve) };
}
