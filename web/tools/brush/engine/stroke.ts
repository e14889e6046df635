import type { Bitmap } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import { Brush, type Stroke, type StrokeMods, type StrokeOptions } from "../api";
import { type Dab, type DabContext, dabAt, sizeFactor, type Tilt } from "./dab";
import { type BrushParams, norm } from "./params";
import { type DabPosition, type PathPoint, PathWalker, pathLength } from "./path";
import { Random } from "./random";
import { Stabiliser } from "./stabiliser";
import { StrokePicture } from "./stroke-picture";

const ANGLE_STEP = Math.PI / 12;
const MIN_END_DISTANCE_PX = 0.05;
const UPRIGHT: Tilt = { tl: 0, az: 0 };

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
const still = (x: number, y: number): PathPoint => ({ x, y, speed: 0, pr: 1, tl: 0, az: 0 });

/** Converts samples of the pointer into a smooth path and paints dabs along it. */
export class BrushStroke implements Stroke {
  readonly p: BrushParams;
  readonly color: string;
  readonly sizePx: number;
  readonly erase: boolean;
  /** Points of the smoothed freehand path. */
  readonly free: PathPoint[] = [];
  /** Points of the path that is painted: the freehand path, or the two ends of a straight line. */
  pts: PathPoint[] = this.free;
  mode: "free" | "line" = "free";
  endPt: Point | null = null;
  lastMods: StrokeMods = {};
  done = false;

  readonly #unit: number;
  readonly #seed: number;
  readonly #spacing: number;
  readonly #lineFrom: Point | null;
  readonly #picture: StrokePicture;
  #hand!: Stabiliser;
  #start: Point = { x: 0, y: 0 };
  /** Actual position of the pointer, ahead of the smoothed path. */
  #pointer: Point | null = null;
  #speed = 0;
  #time = 0;
  #pressure = 0;

  #walk!: PathWalker;
  #random!: Random;
  /**
   * Length of the whole stroke, which is needed to make the stroke thinner towards its end. Infinite while the user
   * is still drawing and the length isn't known.
   */
  #total = Number.POSITIVE_INFINITY;
  /** Number of segments of the path that are painted, apart from the preview. */
  #paintedSegments = 0;
  #tilt = UPRIGHT;
  /** Whether the preview of the newest part of the stroke (its tail) must be painted again. */
  #tailStale = false;
  /** Whether the straight line must be painted again, because its end has moved. */
  #lineStale = false;

  constructor(target: Bitmap, params: unknown, options: StrokeOptions = {}) {
    const {
      unit = 1,
      color = "#000000",
      seed,
      lineFrom = null,
      alphaLock = false,
      room,
      touch,
      paint,
    } = options;
    this.p = norm(params);
    this.color = color;
    this.sizePx = this.p.size * unit;
    this.erase = this.p.blend === "erase";
    this.#unit = unit;
    this.#seed = seed ?? Math.floor(Math.random() * 2147483647);
    this.#spacing = Math.max(0.8, (this.p.spacing / 100) * this.sizePx);
    this.#lineFrom = lineFrom;
    this.#picture = new StrokePicture(target, this.p, this.sizePx, { color, alphaLock, room, touch, paint });
    this.#restart();
  }

  get brush(): Point | null {
    return this.#hand?.tip ?? null;
  }

  /** Whether the stroke is thin at its beginning or end. */
  get #tapers(): boolean {
    return this.p.taperIn > 0 || this.p.taperOut > 0;
  }

  get #context(): DabContext {
    return { p: this.p, unit: this.#unit, pen: Brush };
  }

  _effSmooth({ shift }: StrokeMods): number {
    return shift ? Math.max(this.p.smooth, Brush.shiftEff(Brush.shiftSmooth())) : this.p.smooth;
  }

  /**
   * Returns the pen's pressure. Samples without a value repeat the last one, because full pressure would leave a
   * blot.
   */
  #pressureOf({ pressure }: StrokeMods): number {
    if (pressure && pressure > 0 && Number.isFinite(pressure)) this.#pressure = pressure;
    return this.#pressure || 1;
  }

  #add({ x, y }: Point, speed: number, mods: StrokeMods): void {
    this.free.push({ x, y, speed, pr: this.#pressureOf(mods), tl: mods.tilt ?? 0, az: mods.az ?? 0 });
    this.#flush();
  }

  down(x: number, y: number, t: number, mods: StrokeMods = {}): void {
    this.#start = this.#pointer = { x, y };
    this.#hand = new Stabiliser(this.#start, this.#unit);
    this.#time = t || 0;
    this.lastMods = mods;
    this.#tailStale = true;
    this.#add(this.#start, 0, mods);
    if (mods.ctrl) this.#line(this.#start, { x, y }, mods);
  }

  move(x: number, y: number, t: number, mods: StrokeMods = {}): void {
    this.lastMods = mods;
    if (this.done || !this.#pointer) return;
    const before = this.#pointer;
    this.#pointer = { x, y };
    if (mods.ctrl) {
      this.#line(this.#start, this.#pointer, mods);
      return;
    }
    if (this.mode === "line") this.#backToFree();
    const passed = Math.max(1, t - this.#time);
    this.#time = t;
    this.#speed += (distance(before, this.#pointer) / this.#unit / passed - this.#speed) * 0.4;
    this.#tailStale = true;
    if (this.#hand.follow(this.#pointer, this._effSmooth(mods)) < MIN_END_DISTANCE_PX) return;
    this.#add(this.#hand.tip, this.#speed, mods);
  }

  settle(k = 0.22): boolean {
    if (this.done || this.mode === "line" || !this.#pointer) return false;
    if (!this.#hand.settle(this.#pointer, k)) return this.#picture.dropTail();
    const { pr, tl, az } = this.free.at(-1)!;
    this.free.push({ ...this.#hand.tip, speed: 0, pr, tl, az });
    this.#flush();
    this.#tailStale = true;
    return true;
  }

  up(x: number, y: number, _t: number, mods: StrokeMods = this.lastMods): Box | null {
    if (this.done || !this.#pointer) return null;
    const end = { x, y };
    this.#picture.dropTail();
    if (mods.ctrl || this.mode === "line") this.#endLine(end, { ...mods, ctrl: true });
    else this.#endFree(end, mods);
    this.#drawLine();
    this.done = true;
    return this.#picture.commit();
  }

  #endLine(end: Point, mods: StrokeMods): void {
    const dragged = distance(end, this.#start) > 3 * this.#unit;
    this.#line(dragged ? this.#start : (this.#lineFrom ?? this.#start), end, mods);
    const { x, y } = this.pts.at(-1)!;
    this.endPt = { x, y };
  }

  /** Ends the stroke exactly where the pointer was released, however far the smoothed path lags behind. */
  #endFree(end: Point, mods: StrokeMods): void {
    const last = this.free.at(-1)!;
    if (distance(end, last) > MIN_END_DISTANCE_PX) {
      this.#add(end, this.#speed, mods.penUp ? { ...mods, pressure: this.#pressure || last.pr } : mods);
    }
    const whole = this.p.taperOut > 0 || !this.#paintedSegments;
    if (whole) this.#redraw(this.free, true);
    else this.#paintSegmentsTo(this.free.length - 1);
    const { x, y } = this.free.at(-1)!;
    this.endPt = { x, y };
  }

  cancel(): void {
    if (this.done) return;
    this.done = true;
    // `clear` marks the area of the stroke as changed, so that the preview is redrawn there.
    this.#picture.clear();
    this.#picture.release();
  }

  #restart(): void {
    this.#random = new Random(this.#seed);
    this.#total = Number.POSITIVE_INFINITY;
    this.#paintedSegments = 0;
    this.#walk = new PathWalker(this.#spacing, (position) => this.#stamp(position));
  }

  /** Paints a dab at a position of the stroke. If `previewDabs` is given, the dab is added to this list instead. */
  #stamp(
    position: DabPosition,
    factor = this.#factor(position),
    random = this.#random,
    previewDabs?: Dab[],
  ): void {
    const dab = dabAt(this.#context, position, factor, this.#tilt, random);
    if (dab && previewDabs) previewDabs.push(dab);
    else if (dab) this.#picture.stamp(dab);
  }

  #factor(position: DabPosition): number {
    return sizeFactor(this.#context, position, this.#total);
  }

  #paintSegmentsTo(count: number): void {
    for (; this.#paintedSegments < count; this.#paintedSegments++) {
      this.#tilt = this.pts[this.#paintedSegments + 1]!;
      this.#walk.segment(this.pts, this.#paintedSegments);
    }
  }

  /** Paints all segments of the stroke except the newest one, whose curve still depends on the next point. */
  #flush(): void {
    if (this.mode === "free") this.#paintSegmentsTo(this.free.length - 2);
  }

  /**
   * Repaints the whole stroke with the same random numbers as before. `finished`: all points are known, so the end of
   * the stroke can be tapered, which requires the total length. `roughly`: paint at low resolution, for a preview
   * that is visible only for a moment.
   */
  #redraw(points: PathPoint[], finished: boolean, roughly = false): void {
    this.pts = points;
    this.#lineStale = false;
    this.#picture.clear(roughly);
    this.#restart();
    if (finished) this.#total = pathLength(points);
    if (finished && points.length === 1) this.#dot(points[0]!);
    else this.#paintSegmentsTo(points.length - (finished ? 1 : 2));
  }

  /**
   * Paints a single dab when the user taps without moving. If strokes become thinner towards their ends (`#tapers`),
   * this dab would be almost invisible, so it gets its full size. A light press of a pen still makes the dab smaller.
   *
   * If `previewDabs` is given, the dab is only added to this list.
   */
  #dot(point: PathPoint, random = this.#random, previewDabs?: Dab[]): void {
    const light = Brush.usePressure && point.pr < 1;
    const position = { ...point, dir: 0, arc: 0 };
    this.#tilt = UPRIGHT;
    this.#stamp(position, this.#tapers && !light ? 1 : this.#factor(position), random, previewDabs);
  }

  /**
   * Sets the end of a straight line. The line is painted only once per frame, because a long line with a large brush
   * takes a while.
   */
  #line(from: Point, to: Point, { shift }: StrokeMods): void {
    let end = to;
    if (shift) {
      const length = distance(from, to);
      const angle = Math.round(Math.atan2(to.y - from.y, to.x - from.x) / ANGLE_STEP) * ANGLE_STEP;
      end = { x: from.x + length * Math.cos(angle), y: from.y + length * Math.sin(angle) };
    }
    this.mode = "line";
    const first = still(from.x, from.y);
    this.pts = distance(from, end) < 0.000001 ? [first] : [first, still(end.x, end.y)];
    this.#lineStale = true;
  }

  #drawLine(roughly = false): void {
    if (this.#lineStale) this.#redraw(this.pts, true, roughly);
  }

  #backToFree(): void {
    this.mode = "free";
    this.#redraw(this.free, false);
  }

  /**
   * Paints a preview of the stroke's newest part (its tail): the dabs that would be added if the pointer were released
   * now.
   */
  #drawTail(): void {
    this.#tailStale = false;
    this.#picture.dropTail();
    if (this.done || this.mode === "line" || !this.#pointer) return;
    const previewDabs: Dab[] = [];
    const random = this.#random.copy();
    const last = this.free.at(-1)!;
    const from = Math.max(0, this.#paintedSegments - 1);
    const remainingPath = this.free.slice(from);
    if (distance(this.#pointer, last) > MIN_END_DISTANCE_PX)
      remainingPath.push({ ...last, ...this.#pointer, speed: this.#speed });
    const walk = this.#walk.copy((position) =>
      this.#stamp(position, this.#factor(position), random, previewDabs),
    );
    for (let i = this.#paintedSegments - from; i < remainingPath.length - 1; i++) {
      this.#tilt = remainingPath[i + 1]!;
      walk.segment(remainingPath, i);
    }
    // Until the pointer moves, the preview is a single dot. If the stroke begins thin, no dot is shown, because it
    // would be too thick and disappear with the first movement.
    if (remainingPath.length === 1 && this.free.length === 1 && !this.#tapers)
      this.#dot(last, random, previewDabs);
    this.#picture.addTail(previewDabs);
  }

  #refresh(): void {
    this.#drawLine(true);
    if (this.#tailStale) this.#drawTail();
  }

  get bleed(): number {
    return this.#picture.bleed;
  }

  take(): Box | null {
    this.#refresh();
    return this.#picture.take();
  }

  preview(ctx: CanvasRenderingContext2D, ox: number, oy: number): void {
    this.#refresh();
    this.#picture.preview(ctx, ox, oy);
  }
}
