import { mulMat, type Point } from "../../core/geometry";
import type { SavedView, ViewerApi } from "../../core/ports";
import type { Composition, Matrix } from "../../core/records";
import { Inplace } from "../../model/inplace/api";
import { Viewer } from "./api";
import { showZoom } from "./bar";
import { fitReduced } from "./reduced";
import { clampZoom, fittedView } from "./room";

/**
 * If the viewer is narrower than this many pixels, its panel is hidden or not laid out yet, so the view isn't saved.
 */
const SMALLEST_STAGE = 10;

const round = (v: number, digits: number) => Math.round(v * 10 ** digits) / 10 ** digits;

function rotated(x: number, y: number, degrees: number): Point {
  if (!degrees) return { x, y };
  const r = (degrees * Math.PI) / 180;
  return { x: Math.cos(r) * x - Math.sin(r) * y, y: Math.sin(r) * x + Math.cos(r) * y };
}

/** Pixels of the picture that must stay visible in each direction. */
const MIN_VISIBLE = 40;

/**
 * Returns how many pixels a picture between the positions `low` and `high` must move to be visible in a viewer of the
 * given size.
 */
function shiftIntoView(low: number, high: number, size: number): number {
  const mustShow = Math.min(MIN_VISIBLE, high - low, size);
  return Math.max(0, mustShow - high) - Math.max(0, low - (size - mustShow));
}

function keepInSight(): void {
  const { width, height } = Viewer.dispComp();
  const corners = [0, width].flatMap((x) => [0, height].map((y) => Viewer._c2s(x, y)));
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  Viewer.panX += shiftIntoView(Math.min(...xs), Math.max(...xs), Viewer.stageW);
  Viewer.panY += shiftIntoView(Math.min(...ys), Math.max(...ys), Viewer.stageH);
}

function currentView(): SavedView {
  return {
    zoom: Viewer.zoom,
    cx: (Viewer.stageW / 2 - Viewer.panX) / Viewer.zoom,
    cy: (Viewer.stageH / 2 - Viewer.panY) / Viewer.zoom,
    fit: Viewer.fitMode,
  };
}

/** Reads a saved view from a project file. Numbers may be stored as texts. Returns null if a value is unreadable. */
function readView(raw: unknown): SavedView | null {
  const view = (raw ?? {}) as Record<keyof SavedView, unknown>;
  const [zoom, cx, cy] = [view.zoom, view.cx, view.cy].map((v) =>
    v === null || v === "" ? Number.NaN : Number(v),
  );
  if (![zoom, cx, cy].every(Number.isFinite)) return null;
  return { zoom: clampZoom(zoom), cx, cy, fit: !!view.fit };
}

/** Rounds a position to a whole device pixel. Between two of them, the picture would look blurred. */
const onPixel = (at: number) => Math.round(at * devicePixelRatio) / devicePixelRatio;

/**
 * Whether the picture must be fitted into the viewer when the current drag ends, because the viewer's size has
 * changed meanwhile.
 */
let isFitDelayed = false;

export function fitIfDelayed(): void {
  if (isFitDelayed && Viewer.fitMode) Viewer.fit();
  isFitDelayed = false;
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
    const { x: a, y: b } = rotated(Viewer.zoom, 0, Viewer.rot);
    const matrix: Matrix = [a, b, -b, a, Viewer.panX, Viewer.panY];
    const inner = Inplace.matrix();
    return inner ? mulMat(matrix, inner.m) : matrix;
  },

  effZoom() {
    const [a, b, c, d] = Viewer.viewMatrix();
    return Math.sqrt(Math.abs(a * d - b * c)) || Viewer.zoom;
  },

  _c2s(x, y) {
    const point = rotated(x * Viewer.zoom, y * Viewer.zoom, Viewer.rot);
    return { x: point.x + Viewer.panX, y: point.y + Viewer.panY };
  },

  _s2c(sx, sy) {
    const point = rotated(sx - Viewer.panX, sy - Viewer.panY, -Viewer.rot);
    return { x: point.x / Viewer.zoom, y: point.y / Viewer.zoom };
  },

  setViewAt(zoom, rot, px, py, sx, sy) {
    Viewer.zoom = clampZoom(zoom);
    Viewer.rot = rot || 0;
    const point = rotated(px * Viewer.zoom, py * Viewer.zoom, Viewer.rot);
    Viewer.panX = sx - point.x;
    Viewer.panY = sy - point.y;
    Viewer.fitMode = false;
    Viewer.applyView();
  },

  setZoom(zoom, sx = Viewer.stageW / 2, sy = Viewer.stageH / 2) {
    // Moving the picture during a stroke would make the line jump.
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
    if (Viewer.toolActive()) isFitDelayed = true;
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
