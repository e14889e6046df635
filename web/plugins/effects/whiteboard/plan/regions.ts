import { type Box, union } from "../../../../core/box";
import { boundsOf } from "../../../../model/path/polyline";
import type { Rect, Stroke } from "../../whiteboard-api";

export interface Region {
  rect: Rect;
  /** Bounding box of the region's strokes. */
  drawn: Rect;
  strokes: Stroke[];
}

interface Item {
  stroke: Stroke;
  box: Box;
}

type Axis = "x" | "y";
/** Width and height of the picture that is divided into regions. */
type Size = readonly [w: number, h: number];

/** A possible cut that divides a region of the picture in two. The cut with the lowest `cost` is made. */
interface Cut {
  /** The strokes on both sides of the cut. */
  sides: [Item[], Item[]];
  /** Where the region is cut: the x coordinate of a vertical cut, or the y coordinate of a horizontal one. */
  at: number;
  /** How unsuitable the cut is, for example because it is far from the middle of the region. */
  cost: number;
}

/**
 * An animated hand draws a picture region by region. Regions are divided further only if they are larger than this
 * fraction of the picture. `MIN_PART_SHARE` is the minimum size of the resulting parts.
 */
const MIN_DIVIDED_SHARE = 0.3;
const MIN_PART_SHARE = 0.1;
/**
 * A region of a picture is divided in two if its strokes form two separate groups. The bounding boxes of these groups
 * may overlap a little: at most by this fraction of the smaller box.
 */
const MAX_OVERLAP = 0.25;
/**
 * To divide a region of the picture in two, vertical and horizontal cuts are compared at every 1/16 of its size.
 * `OFF_CENTRE_COST` makes cuts far from the middle less likely.
 */
const CUTS_PER_DIRECTION = 16;
const OFF_CENTRE_COST = 0.2;

const areaOf = ({ x0, y0, x1, y1 }: Box): number => Math.max(0, x1 - x0) * Math.max(0, y1 - y0);

const rectOf = ({ x0, y0, x1, y1 }: Box): Rect => {
  return { x: x0, y: y0, w: Math.max(1, x1 - x0), h: Math.max(1, y1 - y0) };
};

const common = (a: Box, b: Box): Box => ({
  x0: Math.max(a.x0, b.x0),
  y0: Math.max(a.y0, b.y0),
  x1: Math.min(a.x1, b.x1),
  y1: Math.min(a.y1, b.y1),
});

const boxAround = (items: readonly Item[]): Box => items.map(({ box }) => box).reduce(union<Box>);

function cutAt(items: readonly Item[], axis: Axis, share: number, [w, h]: Size): Cut | null {
  const box = boxAround(items);
  const [low, high] = [`${axis}0`, `${axis}1`] as const;
  const line = box[low] + (box[high] - box[low]) * share;
  const isBefore = ({ box: own }: Item) => own[low] + own[high] < 2 * line;
  const sides: Cut["sides"] = [items.filter(isBefore), items.filter((item) => !isBefore(item))];
  if (!sides[0].length || !sides[1].length) return null;
  const [a, b] = sides.map(boxAround) as [Box, Box];
  if ([a, b].some(({ x0, y0, x1, y1 }) => x1 - x0 < MIN_PART_SHARE * w || y1 - y0 < MIN_PART_SHARE * h))
    return null;
  const shared = areaOf(common(a, b)) / Math.min(areaOf(a), areaOf(b));
  if (shared > MAX_OVERLAP) return null;
  return { sides, at: (a[high] + b[low]) / 2, cost: shared + OFF_CENTRE_COST * Math.abs(share - 0.5) };
}

/**
 * Divides a picture into regions, which an animated hand draws one after another. Cuts are made where the strokes on
 * both sides overlap least. `cell` is the rectangle that the regions must cover.
 */
function divide(items: readonly Item[], cell: Box, size: Size): Region[] {
  const [w, h] = size;
  const box = boxAround(items);
  const isSmall = { x: box.x1 - box.x0 < MIN_DIVIDED_SHARE * w, y: box.y1 - box.y0 < MIN_DIVIDED_SHARE * h };
  const cuts = (["x", "y"] as const)
    .filter((axis) => !isSmall[axis])
    .flatMap((axis) =>
      Array.from({ length: CUTS_PER_DIRECTION - 1 }, (_, i) => ({
        axis,
        cut: cutAt(items, axis, (i + 1) / CUTS_PER_DIRECTION, size),
      })),
    );
  let best: { axis: Axis; cut: Cut } | null = null;
  for (const { axis, cut } of cuts) if (cut && cut.cost < (best?.cut.cost ?? Infinity)) best = { axis, cut };
  if (!best) {
    return [
      { rect: rectOf(union(cell, box)), drawn: rectOf(box), strokes: items.map(({ stroke }) => stroke) },
    ];
  }
  const { axis, cut } = best;
  return [
    ...divide(cut.sides[0], { ...cell, [`${axis}1`]: cut.at }, size),
    ...divide(cut.sides[1], { ...cell, [`${axis}0`]: cut.at }, size),
  ];
}

/**
 * Divides a picture into the regions that a person would draw one after another. Each stroke belongs to one region,
 * whose rectangle contains it.
 *
 * Together the rectangles cover all strokes with a margin, limited to the picture. The origin is the picture's
 * centre.
 */
export function clusters(strokes: readonly Stroke[], w: number, h: number, gap: number): Region[] {
  if (!strokes.length) return [];
  const items = strokes.map((stroke) => ({ stroke, box: boundsOf(stroke)! }));
  const { x0, y0, x1, y1 } = boxAround(items);
  const margins = { x0: x0 - gap, y0: y0 - gap, x1: x1 + gap, y1: y1 + gap };
  return divide(items, common(margins, { x0: -w / 2, y0: -h / 2, x1: w / 2, y1: h / 2 }), [w, h]);
}
