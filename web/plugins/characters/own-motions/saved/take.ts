import { App } from "../../../../core/app";
import { mulMat, type Pair, pointAt } from "../../../../core/geometry";
import type { Keyframe, Layer } from "../../../../core/records";
import type { CharMotionKey, MotionSelection } from "../../own-motions-api";

const [WIDTH, HEIGHT] = [160, 120];
const FIGURE_AREA_PX: Pair = [140, 104];
const THUMBNAIL_POSES = 5;

export const isMotionProp = (prop: string): boolean =>
  prop.startsWith("bone:") || prop === "pos" || prop === "rotation" || prop === "scale";

const rounded = (t: number): number => Math.round(t * 1e6) / 1e6;

/** Converts a value to the form in which motions store it, relative to the first keyframe. */
function relative(prop: string, v: Keyframe["v"], first: Keyframe["v"]): number | number[] {
  if (prop === "rotation") return Number(v) - Number(first);
  if (!Array.isArray(v) || !Array.isArray(first)) return v;
  if (prop === "pos") return v.map((one, i) => one - (first[i] ?? 0));
  return prop === "scale" ? v.map((one, i) => one / (first[i] || 100)) : v;
}

/** Returns the selected keyframes of a skeleton by property, and the times of the first and the last one. */
export function selectedKeys(
  skeleton: Layer,
): { t0: number; t1: number; lists: [string, Keyframe[]][] } | null {
  const selected = new Set(App.state.selectedKeys);
  const lists = Object.entries(skeleton.keys)
    .filter(([prop]) => isMotionProp(prop))
    .map(([prop, keys]): [string, Keyframe[]] => [prop, keys.filter(({ id }) => selected.has(id))])
    .filter(([, keys]) => keys.length);
  const times = lists.flatMap(([, keys]) => keys.map(({ t }) => t));
  return times.length ? { t0: Math.min(...times), t1: Math.max(...times), lists } : null;
}

export function selectedMotion(skeleton: Layer | null): MotionSelection | null {
  const found = skeleton && selectedKeys(skeleton);
  if (!found) return null;
  const { t0, t1, lists } = found;
  const track = ([prop, keys]: [string, Keyframe[]]): [string, CharMotionKey[]] => {
    const sorted = [...keys].sort((a, b) => a.t - b.t);
    const take = ({ t, v, interp, smooth }: Keyframe): CharMotionKey => ({
      t: rounded(t - t0),
      v: relative(prop, v, sorted[0]!.v),
      ...(interp && { interp }),
      ...(smooth !== undefined && { smooth }),
    });
    return [prop, sorted.map(take)];
  };
  return {
    tracks: Object.fromEntries(lists.map(track)),
    dur: Math.max(0, t1 - t0),
    n: lists.reduce((sum, [, keys]) => sum + keys.length, 0),
  };
}

type Line = [Pair, Pair];

/** Returns the skeleton's bones as lines in the composition at the time `t`. */
function stickFigure(skeleton: Layer, t: number): Line[] {
  const { solve, onBones, jointWorld, joints } = App.Skeleton!;
  const pose = solve(skeleton, t);
  const { pose: boneMatrices, SW: skeletonToComp } = pose;
  const rest = joints(skeleton);
  return onBones(skeleton).flatMap(({ id, root, tip }): Line[] => {
    const [from, end, matrix] = [jointWorld(pose, root), rest[tip], boneMatrices[id]];
    if (!from || !end || !matrix) return [];
    const { x, y } = pointAt(mulMat(skeletonToComp, matrix), ...end);
    return [[from, [x, y]]];
  });
}

function drawing(pen: CanvasRenderingContext2D, poses: readonly Line[][]): void {
  const points = poses.flat(2);
  const [xs, ys] = [0, 1].map((axis) => points.map((point) => point[axis]!)) as [number[], number[]];
  const [left, top, right, bottom] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  const scale = Math.min(
    FIGURE_AREA_PX[0] / Math.max(1, right - left),
    FIGURE_AREA_PX[1] / Math.max(1, bottom - top),
  );
  pen.fillStyle = "#1b1d22";
  pen.fillRect(0, 0, WIDTH, HEIGHT);
  pen.translate(WIDTH / 2, HEIGHT / 2);
  pen.scale(scale, scale);
  pen.translate(-(left + right) / 2, -(top + bottom) / 2);
  pen.lineCap = "round";
  for (const [i, lines] of poses.entries()) {
    const last = i === THUMBNAIL_POSES - 1;
    pen.strokeStyle = last ? "#18d8ff" : `rgba(224,160,48,${0.25 + 0.15 * i})`;
    pen.lineWidth = (last ? 3 : 2) / scale;
    pen.beginPath();
    for (const [from, to] of lines) {
      pen.moveTo(...from);
      pen.lineTo(...to);
    }
    pen.stroke();
  }
}

/**
 * Draws a thumbnail with five poses of the motion and returns it as a data URL; an empty string if nothing can be
 * drawn.
 */
export function motionThumb(skeleton: Layer, start: number, duration: number): string {
  if (!App.Skeleton) return "";
  try {
    const moments = Array.from(
      { length: THUMBNAIL_POSES },
      (_, i) => start + (duration * i) / (THUMBNAIL_POSES - 1),
    );
    const poses = moments.map((t) => stickFigure(skeleton, t));
    if (!poses.flat().length) return "";
    const canvas = Object.assign(document.createElement("canvas"), { width: WIDTH, height: HEIGHT });
    drawing(canvas.getContext("2d")!, poses);
    return canvas.toDataURL("image/png");
  } catch (error) {
    console.warn("[Chuyển động]", error);
    return "";
  }
}
