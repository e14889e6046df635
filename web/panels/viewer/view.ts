import { mulMat, type Point } from "../../core/geometry";
import type { SavedView, ViewerApi } from "../../core/ports";
import type { Composition, Matrix } from "../../core/records";
import { Inplace } from "../../model/inplace/api";
import { Viewer } from "./api";
import { showZoom } from "./bar";
import { fitReduced } from "./reduced";
import { clampZoom, fittedView } from "./room";

/** A stage narrower than this is hidden or not laid out yet: its views mean nothing. */
const SMALLEST_STAGE = 10;

const round = (v: number, digits: number) => Math.round(v * 10 ** digits) / 10 ** digits;

function turn(x: number, y: number, degrees: number): Point {
  if (!degrees) return { x, y };
  const r = (degrees * Math.PI) / 180;
  return { x: Math.cos(r) * x - Math.sin(r) * y, y: Math.sin(r) * x + Math.cos(r) * y };
}

/** So much of the picture stays on the stage each way, in pixels of the screen. */
const CORNER = 40;

/** How far a picture from `low` to `high` has to go back to be seen on a stage of that size. */
function wayBack(low: number, high: number, size: number): number {
  const part = Math.min(CORNER, high - low, size);
  return Math.max(0, part - high) - Math.max(0, low - (size - part));
}

function keepInSight(): void {
  const { width, height } = Viewer.dispComp();
  const corners = [0, width].flatMap((x) => [0, height].map((y) => Viewer._c2s(x, y)));
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  Viewer.panX += wayBack(Math.min(...xs), Math.max(...xs), Viewer.stageW);
  Viewer.panY += wayBack(Math.min(...ys), Math.max(...ys), Viewer.stageH);
}

function currentView(): SavedView {
  return {
    zoom: Viewer.zoom,
    cx: (Viewer.stageW / 2 - Viewer.panX) / Viewer.zoom,
    cy: (Viewer.stageH / 2 - Viewer.panY) / Viewer.zoom,
    fit: Viewer.fitMode,
  };
}

/** A saved view from a file: numbers may be texts, anything unreadable is dropped. */
function readView(raw: unknown): SavedView | null {
  const view = (raw ?? {}) as Record<keyof SavedView, unknown>;
  const [zoom, cx, cy] = [view.zoom, view.cx, view.cy].map((v) =>
    v === null || v === "" ? Number.NaN : Number(v),
  );
  if (![zoom, cx, cy].every(Number.isFinite)) return null;
  return { zoom: clampZoom(zoom), cx, cy, fit: !!view.fit };
}

/** To whole pixels of the screen, as the stage itself lies on them: between two of them a picture is blurred. */
const onPixel = (at: number) => Math.round(at * devicePixelRatio) / devicePixelRatio;

/** The stage has changed while a tool was at work: the picture is fitted again once the tool has finished. */
let fitsLater = false;

export function fitLate(): void {
  if (fitsLater && Viewer.fitMode) Viewer.fit();
  fitsLater = false;
}

export const view = {
  dispComp: (): Composition => Inplace.dispComp(),

  saveView() {
    const id = Viewer.curComp;
    if (!id || id !== Viewer.dispComp()?.id || Viewer.stageW < SMALLEST_STAGE) return;
    Viewer.views.set(id, currentView());
  },

  switchComp() {
    const id = Viewer.dispComp()?.id;
    if (!id || id === Viewer.curComp) return false;
    Viewer.curComp = id;
    const saved = Viewer.views.get(id);
    if (!saved || saved.fit || Viewer.stageW < SMALLEST_STAGE) {
      Viewer.fit();
      return true;
    }
    Viewer.zoom = saved.zoom;
    Viewer.panX = Viewer.stageW / 2 - saved.cx * saved.zoom;
    Viewer.panY = Viewer.stageH / 2 - saved.cy * saved.zoom;
    Viewer.fitMode = false;
    Viewer.applyView();
    return true;
  },

  exportViews() {
    Viewer.saveView();
    if (!Viewer.views.size) return undefined;
    return Object.fromEntries(
      [...Viewer.views].map(([id, { zoom, cx, cy, fit }]) => [
        id,
        { zoom: round(zoom, 4), cx: round(cx, 2), cy: round(cy, 2), fit },
      ]),
    );
  },

  resetViews(saved) {
    Viewer.views.clear();
    Viewer.curComp = null;
    if (!saved || typeof saved !== "object") return;
    for (const [id, raw] of Object.entries(saved)) {
      const read = readView(raw);
      if (read) Viewer.views.set(id, read);
    }
  },

  compToScreen(x, y) {
    const host = Inplace.toHost(x, y);
    return Viewer._c2s(host.x, host.y);
  },

  screenToComp(sx, sy) {
    const point = Viewer._s2c(sx, sy);
    return Inplace.toChild(point.x, point.y);
  },

  viewMatrix(): Matrix {
    const { x: a, y: b } = turn(Viewer.zoom, 0, Viewer.rot);
    const matrix: Matrix = [a, b, -b, a, Viewer.panX, Viewer.panY];
    const inner = Inplace.matrix();
    return inner ? mulMat(matrix, inner.m) : matrix;
  },

  effZoom() {
    const [a, b, c, d] = Viewer.viewMatrix();
    return Math.sqrt(Math.abs(a * d - b * c)) || Viewer.zoom;
  },

  _c2s(x, y) {
    const point = turn(x * Viewer.zoom, y * Viewer.zoom, Viewer.rot);
    return { x: point.x + Viewer.panX, y: point.y + Viewer.panY };
  },

  _s2c(sx, sy) {
    const point = turn(sx - Viewer.panX, sy - Viewer.panY, -Viewer.rot);
    return { x: point.x / Viewer.zoom, y: point.y / Viewer.zoom };
  },

  setViewAt(zoom, rot, px, py, sx, sy) {
    Viewer.zoom = clampZoom(zoom);
    Viewer.rot = rot || 0;
    const point = turn(px * Viewer.zoom, py * Viewer.zoom, Viewer.rot);
    Viewer.panX = sx - point.x;
    Viewer.panY = sy - point.y;
    Viewer.fitMode = false;
    Viewer.applyView();
  },

  setZoom(zoom, sx = Viewer.stageW / 2, sy = Viewer.stageH / 2) {
    // If the picture moved below the pen, the line of its stroke would jump.
    if (Viewer.toolActive()) {
      showZoom();
      return;
    }
    const { x, y } = Viewer._s2c(sx, sy);
    Viewer.setViewAt(zoom, Viewer.rot, x, y, sx, sy);
  },

  fit() {
    const comp = Viewer.dispComp();
    if (!comp || Viewer.stageW < SMALLEST_STAGE) return;
    if (Viewer.toolActive()) fitsLater = true;
    else Object.assign(Viewer, fittedView(comp), { rot: 0, fitMode: true });
    Viewer.applyView();
  },

  panBy(dx, dy) {
    if (Viewer.toolActive()) return;
    Viewer.panX += dx;
    Viewer.panY += dy;
    Viewer.fitMode = false;
    keepInSight();
    Viewer.applyView();
  },

  applyView() {
    if (!Viewer.wrap) return;
    const rotation = Viewer.rot ? ` rotate(${Viewer.rot}deg)` : "";
    const place = `translate(${onPixel(Viewer.panX)}px, ${onPixel(Viewer.panY)}px)`;
    Viewer.wrap.style.transform = `${place}${rotation} scale(${Viewer.zoom})`;
    fitReduced();
    Viewer.curComp ??= Viewer.dispComp()?.id ?? null;
    Viewer.saveView();
    showZoom();
    Viewer.drawOverlay();
  },
} satisfies Partial<ViewerApi>;
