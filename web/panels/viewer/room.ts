import { type Box, boxAt, overlap } from "../../core/box";
import type { Composition } from "../../core/records";
import { util } from "../../core/util";
import { Viewer } from "./api";

const MIN_ZOOM = 0.02;
const MAX_ZOOM = 16;
export const clampZoom = (zoom: number): number => util.clamp(zoom, MIN_ZOOM, MAX_ZOOM);

const MARGIN = 36;
/** Minimum margin around the picture in pixels. The handles of layers need this space even if the viewer is small. */
const MIN_MARGIN = 8;
/** If the viewer's width or height is at most this many pixels, the picture gets the smallest margin. */
const SMALL_STAGE = 200;
/**
 * Floating panels must not cover the picture, so the picture gets smaller to make space for them: at most by this
 * share of the viewer's width or height.
 */
const MAX_COVERED_SHARE = 1 / 3;

/**
 * Returns the zoom and position with which the picture fills a part of the viewer and is centred in it. The first
 * parameter is this part, in CSS pixels.
 */
function viewIn({ x0, y0, x1, y1 }: Box, { width, height }: Composition) {
  const zoom = clampZoom(Math.min((x1 - x0) / width, (y1 - y0) / height));
  return { zoom, panX: (x0 + x1 - width * zoom) / 2, panY: (y0 + y1 - height * zoom) / 2 };
}

/**
 * Whether a floating panel would cover a part of the picture if the picture were scaled to fit into `room`, a part of
 * the viewer. `box` is the panel's bounding box.
 */
function covers(box: Box, room: Box, comp: Composition): boolean {
  const { zoom, panX: x, panY: y } = viewIn(room, comp);
  return overlap(boxAt({ x, y, w: comp.width * zoom, h: comp.height * zoom }), box) !== null;
}

/**
 * Returns the view that shows the whole picture as large as possible. Floating panels must not cover the picture,
 * because no stroke can begin below them.
 */
export function fittedView(comp: Composition): { zoom: number; panX: number; panY: number } {
  const { stageW, stageH } = Viewer;
  const side = Math.min(stageW, stageH);
  const margin = Math.min(util.clamp((side - SMALL_STAGE) / 6, MIN_MARGIN, MARGIN), side / 6);
  const room: Box = { x0: margin, y0: margin, x1: stageW - margin, y1: stageH - margin };
  for (const { edge, box } of Viewer.floating?.() ?? []) {
    if (edge === "top") room.y0 = Math.max(margin, Math.min(box.y1, stageH * MAX_COVERED_SHARE));
    else if (!covers(box, room, comp)) continue;
    else if (edge === "left") room.x0 = Math.max(margin, Math.min(box.x1, stageW * MAX_COVERED_SHARE));
    else room.x1 = Math.min(stageW - margin, Math.max(box.x0, stageW * (1 - MAX_COVERED_SHARE)));
  }
  return viewIn(room, comp);
}
