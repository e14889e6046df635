import { type Box, boxAt, overlap } from "../../core/box";
import type { Composition } from "../../core/records";
import { util } from "../../core/util";
import { Viewer } from "./api";

const MIN_ZOOM = 0.02;
const MAX_ZOOM = 16;
export const clampZoom = (zoom: number): number => util.clamp(zoom, MIN_ZOOM, MAX_ZOOM);

const MARGIN = 36;
/** On a low stage every pixel belongs to the picture; handles beside it need this much. */
const LEAST_MARGIN = 8;
const LOW_STAGE = 200;
/** What floats over the stage takes at most this share of it from the picture. */
const MOST_COVERED = 1 / 3;

/** The picture as large as it fits into a part of the stage, in the middle of that part. */
function placeIn({ x0, y0, x1, y1 }: Box, { width, height }: Composition) {
  const zoom = clampZoom(Math.min((x1 - x0) / width, (y1 - y0) / height));
  return { zoom, panX: (x0 + x1 - width * zoom) / 2, panY: (y0 + y1 - height * zoom) / 2 };
}

function covers(box: Box, room: Box, comp: Composition): boolean {
  const { zoom, panX: x, panY: y } = placeIn(room, comp);
  return overlap(boxAt({ x, y, w: comp.width * zoom, h: comp.height * zoom }), box) !== null;
}

/** The view that shows the whole picture beside what floats over the stage: no stroke can begin below that. */
export function fittedView(comp: Composition): { zoom: number; panX: number; panY: number } {
  const { stageW, stageH } = Viewer;
  const side = Math.min(stageW, stageH);
  const margin = Math.min(util.clamp((side - LOW_STAGE) / 6, LEAST_MARGIN, MARGIN), side / 6);
  const room: Box = { x0: margin, y0: margin, x1: stageW - margin, y1: stageH - margin };
  for (const { edge, box } of Viewer.floating?.() ?? []) {
    if (edge === "top") room.y0 = Math.max(margin, Math.min(box.y1, stageH * MOST_COVERED));
    else if (!covers(box, room, comp)) continue;
    else if (edge === "left") room.x0 = Math.max(margin, Math.min(box.x1, stageW * MOST_COVERED));
    else room.x1 = Math.min(stageW - margin, Math.max(box.x0, stageW * (1 - MOST_COVERED)));
  }
  return placeIn(room, comp);
}
