import { util } from "../../../../core/util";
import type { PathPoint } from "../../../../model/path/bezier";
import type {
  FillOp,
  FillPath,
  InkOp,
  JumpOp,
  PlanOp,
  Rect,
  Stroke,
  StrokeLook,
  WhiteboardApi,
  WhiteboardPlan,
  WhiteboardTrace,
} from "../../whiteboard-api";
import { styleOf } from "../settings";
import { order, orderSweep } from "./order";
import { clusters } from "./regions";
import { zig, zigDiag, zigSpiral } from "./sweeps";
import { distance, withDistances } from "./track";

/**
 * An animated hand moves its lifted pen faster than it draws. The distance of such a move is multiplied by this
 * factor, so that the move gets less time.
 */
const JUMP_FACTOR = 0.3;
/**
 * An animated hand colours a picture in rows. This is the height of a row as a fraction of the picture's diagonal.
 */
const BAND_SHARE = 0.09;
/** Height of the rows in which an animated hand uncovers a video, as a fraction of the video's longer side. */
const VIDEO_BAND_SHARE = 0.13;
/**
 * An animated hand uncovers a video either in rows or along a spiral. The distance between two turns of the spiral is
 * the height of a row times this factor.
 */
const SPIRAL_BAND_FACTOR = 0.8;
/** Margin around the drawn lines that is coloured too, as a fraction of the picture's diagonal. */
const COLOURED_MARGIN_SHARE = 0.025;
/**
 * An animated hand colours a rectangle in columns, and not in rows, if the rectangle's height is more than its width
 * times this factor.
 */
const TALL_RATIO = 1.4;
/** A stroke with only one point is drawn as a line of this length. */
const DOT_LENGTH = 0.5;

function pathThrough(stroke: Stroke): Path2D {
  const path = new Path2D();
  path.moveTo(...stroke[0]!);
  for (const point of stroke.slice(1)) path.lineTo(...point);
  if (stroke.length === 1) path.lineTo(stroke[0]![0] + DOT_LENGTH, stroke[0]![1]);
  return path;
}

/**
 * Plans how an animated hand draws a picture. `ops` lists the movements of the hand's pen, and `ink` is the length of
 * all lines so far. To colour an area, the hand moves along rows of the height `band`.
 */
class Pen {
  readonly ops: PlanOp[] = [];
  ink = 0;

  constructor(
    public at: PathPoint,
    readonly band: number,
    readonly looks: ReadonlyMap<Stroke, StrokeLook>,
  ) {}

  move(to: PathPoint): void {
    const length = JUMP_FACTOR * distance(this.at, to);
    if (length > 0)
      this.ops.push({ k: "jump", len: length, a: this.at, b: to, t0: 0, w: 0 } satisfies JumpOp);
    this.at = to;
  }

  draw(strokes: readonly Stroke[]): void {
    for (const stroke of strokes) {
      this.move(stroke[0]!);
      const track = withDistances(stroke);
      const length = track.cum.at(-1)!;
      const op: InkOp = {
        k: "ink",
        ...track,
        len: Math.max(DOT_LENGTH, length),
        path: pathThrough(stroke),
        t0: 0,
        w: 0,
      };
      const look = this.looks.get(stroke);
      if (look) Object.assign(op, { col: look.c, lw: look.w, a: look.a });
      this.ops.push(op);
      this.ink += length;
      this.at = stroke.at(-1)!;
    }
  }

  sweep(path: FillPath): void {
    this.move(path.pts[0]!);
    this.ops.push({ k: "fill", len: path.len, z: path, t0: 0, w: 0 } satisfies FillOp);
    this.at = path.pts.at(-1)!;
  }

  colour(rect: Rect, vertical: boolean, without: Rect[] = []): void {
    this.sweep({ ...zig(rect, Math.min(this.band, Math.max(rect.w, rect.h)), vertical), without });
  }
}

function sweepVideo(pen: Pen, full: Rect, style: string): void {
  const band = VIDEO_BAND_SHARE * Math.max(full.w, full.h);
  if (style === "vdiag") pen.sweep(zigDiag(full, band));
  else if (style === "vspiral") pen.sweep(zigSpiral(full, SPIRAL_BAND_FACTOR * band));
  else pen.sweep(zig(full, band, false));
}

const meet = (a: Rect, b: Rect): boolean =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

function drawRegions(pen: Pen, strokes: readonly Stroke[], w: number, h: number): void {
  const left = clusters(strokes, w, h, COLOURED_MARGIN_SHARE * Math.hypot(w, h));
  while (left.length) {
    const far = left.map(({ rect }) => distance([rect.x, rect.y], pen.at));
    const [{ rect, strokes: own }] = left.splice(far.indexOf(Math.min(...far)), 1) as [(typeof left)[0]];
    pen.draw(order(own, pen.at));
    const later = left.map(({ drawn }) => drawn).filter((one) => meet(one, rect));
    pen.colour(rect, rect.h > TALL_RATIO * rect.w, later);
  }
}

/**
 * Assigns the start and duration of every pen movement. `share` is the fraction of the drawing time in which an
 * animated hand colours the picture.
 */
function assignTimes(ops: readonly PlanOp[], share: number): void {
  const lengthOf = (fills: boolean) =>
    ops.reduce((sum, { k, len }) => sum + ((k === "fill") === fills ? len : 0), 0);
  const [lines, fills] = [lengthOf(false), lengthOf(true)];
  const scale = lines && fills ? ((share / Math.max(0.05, 1 - share)) * lines) / fills : 1;
  const total = lines + fills * scale || 1;
  let lengthBefore = 0;
  for (const op of ops) {
    op.t0 = lengthBefore / total;
    op.w = (op.k === "fill" ? op.len * scale : op.len) / total;
    lengthBefore += op.w * total;
  }
}

/**
 * Returns the fraction of the drawing time in which an animated hand colours the picture. In the remaining time, the
 * hand draws lines.
 */
export const fillShare = (style: string, fillPct: number, video = false): number =>
  style === "paint" || video ? 1 : util.clamp((Number(fillPct) || 0) / 100, 0, 0.95);

function areaOf({ box, w: fullW, h: fullH }: WhiteboardTrace, w: number, h: number): Rect {
  if (!box) return { x: -w / 2, y: -h / 2, w, h };
  const [scaleX, scaleY] = [w / fullW, h / fullH];
  const [x0, y0, x1, y1] = box;
  const size = { w: Math.max(1, (x1 - x0) * scaleX), h: Math.max(1, (y1 - y0) * scaleY) };
  return { x: x0 * scaleX - w / 2, y: y0 * scaleY - h / 2, ...size };
}

export const planning = {
  buildPlan(trace, w, h, { style: id, fillPct }): WhiteboardPlan {
    const { id: style, video = false } = styleOf(id);
    const [scaleX, scaleY] = [w / trace.w, h / trace.h];
    const strokes = trace.strokes.map(
      (stroke): Stroke => stroke.map(([x, y]): PathPoint => [x * scaleX - w / 2, y * scaleY - h / 2]),
    );
    const thickness = Math.sqrt(Math.abs(scaleX * scaleY));
    const looks = new Map(trace.styles?.map((look, i) => [strokes[i]!, { ...look, w: look.w * thickness }]));
    const full = areaOf(trace, w, h);
    const pen = new Pen([full.x, full.y], BAND_SHARE * Math.hypot(full.w, full.h), looks);
    if (video) sweepVideo(pen, full, style);
    else if (style === "paint") pen.colour(full, false);
    else if (!trace.ordered && style === "region") drawRegions(pen, strokes, w, h);
    else {
      const sweep = style === "sweep";
      if (trace.ordered) pen.draw(strokes);
      else pen.draw(sweep ? orderSweep(strokes, w, pen.at) : order(strokes, pen.at));
      pen.colour(full, sweep);
    }
    assignTimes(pen.ops, fillShare(style, fillPct, video));
    return { w, h, strokes, ops: pen.ops, ink: pen.ink, diag: Math.hypot(w, h), style, end: pen.at, video };
  },
} satisfies Partial<WhiteboardApi>;
