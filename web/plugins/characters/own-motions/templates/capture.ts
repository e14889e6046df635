import { App } from "../../../../core/app";
import type { Keyframe, Layer } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import type { CharHandle, CharPart, Facing, MotionKey, MotionTrack } from "../../auto-rig-api";
import type { MotionCapture } from "../../own-motions-api";
import { asCharacter, builtinTarget } from "./target";

const TIME_TOLERANCE_S = 1e-6;
const MIN_SPAN = 1e-4;
const DEFAULT_HEIGHT_PX = 400;
/** Smaller differences from the pose at rest count as 0. */
const MIN_DISTANCE_FROM_REST = 1e-5;

const NO_TARGET = "Chọn nhân vật đã rig hoặc lớp Bộ xương đã có keyframe cử động.";
const NO_KEYS =
  "Không có keyframe cử động để lưu. Áp một mẫu hoặc tự dựng keyframe rồi thử lại (hoặc quét chọn keyframe trên timeline).";
const NO_MOTION = "Keyframe trong khoảng không có độ lệch (xoay / dời / tỉ lệ) để lưu thành động tác.";

const round = (value: number, digits: number): number => Number(value.toFixed(digits)) || 0;

interface Span {
  t0: number;
  t1: number;
  selected: boolean;
}

function spanOf(keys: readonly Keyframe[]): [number, number] | null {
  const times = keys.map(({ t }) => t);
  const [first, last] = [Math.min(...times), Math.max(...times)];
  return last - first > MIN_SPAN ? [first, last] : null;
}

/**
 * The user can save a character's keyframes as a motion for other characters. Returns the time span to save: that of
 * the selected keyframes. Without a selection, that of the keyframes after the playhead, or else that of all
 * keyframes.
 */
function collectSpan(character: CharHandle): Span | null {
  const keys = Object.values(character.parts).flatMap((part) => Object.values(part.keys).flat());
  const ids = new Set(App.state.selectedKeys);
  const selected = spanOf(keys.filter(({ id }) => ids.has(id)));
  if (selected) return { t0: selected[0], t1: selected[1], selected: true };
  const now = App.CharRig!.localTime(character.cl);
  const later = spanOf(keys.filter(({ t }) => t >= now - TIME_TOLERANCE_S));
  if (later) return { t0: Math.min(now, later[0]), t1: later[1], selected: false };
  const all = spanOf(keys);
  return all && { t0: all[0], t1: all[1], selected: false };
}

/**
 * A saved motion must begin and end with the pose at rest. Adds the missing keyframes. Each keyframe is a pair: the
 * position within the motion from 0 to 1, and the difference from the pose at rest.
 */
function withRestAtEnds(points: MotionKey[]): MotionKey[] {
  const list = [...points];
  if (list[0]![0] > MIN_SPAN) list.unshift([0, 0]);
  if (list.at(-1)![0] < 1 - MIN_SPAN) list.push([1, 0]);
  return list;
}

type Conversion = [
  kind: string,
  digits: number,
  deviation: (value: Keyframe["v"], rest: Keyframe["v"]) => number,
];

const axisValue = (value: Keyframe["v"], axis: number, missing = 0): number =>
  Array.isArray(value) ? (value[axis] ?? missing) : missing;

/**
 * Tells how the keyframes of a property are converted to those of a saved motion, which fits characters of every
 * size. Each entry contains the kind of movement, the number of decimals and the function that converts a value.
 *
 * `turn` is −1 if the body part is mirrored, because it then appears to turn the opposite way.
 */
function conversionsFor(prop: string, height: number, turn: number): Conversion[] {
  if (prop === "rotation") return [["rotation", 3, (v, rest) => turn * (Number(v) - (Number(rest) || 0))]];
  if (prop === "scale")
    return [["scaleY", 4, (v, rest) => axisValue(v, 1, 100) / (axisValue(rest, 1, 100) || 100) - 1]];
  return [
    ["posX", 4, (v, rest) => (axisValue(v, 0) - axisValue(rest, 0)) / height],
    ["posY", 4, (v, rest) => (axisValue(v, 1) - axisValue(rest, 1)) / height],
  ];
}

function tracksOf(character: CharHandle, name: string, part: CharPart, { t0, t1 }: Span): MotionTrack[] {
  const { height = 0 } = character.root.rig ?? {};
  const turn = App.CharRig!.turnOf?.(character, part, t0) ?? 1;
  return ["rotation", "pos", "scale"].flatMap((prop) => {
    const layer = part as unknown as Layer;
    const keys = Anim.sorted(layer, prop).filter(
      ({ t }) => t >= t0 - TIME_TOLERANCE_S && t <= t1 + TIME_TOLERANCE_S,
    );
    if (!keys.length) return [];
    const rest = Anim.valueRaw(layer, prop, t0) ?? 0;
    return conversionsFor(prop, height >= 1 ? height : DEFAULT_HEIGHT_PX, turn).flatMap(
      ([kind, digits, deviation]): MotionTrack[] => {
        // Templates are stored in the size for an adult. They are made larger when they are applied to a character with
        // a large head.
        const size = App.CharRig!.sizeOf?.(character, kind) ?? 1;
        const points = keys.map(
          ({ t, v }): MotionKey => [round((t - t0) / (t1 - t0), 5), round(deviation(v, rest) / size, digits)],
        );
        const moves = kind === "rotation" || points.some(([, d]) => Math.abs(d) > MIN_DISTANCE_FROM_REST);
        return moves ? [[name, kind, withRestAtEnds(points)]] : [];
      },
    );
  });
}

/**
 * Converts the character's movement to a template that fits every character. Returns an error text if there is
 * nothing to capture.
 */
export function captureMotion(facing: Facing): MotionCapture | { error: string } {
  const target = App.CharRig && builtinTarget();
  if (!target) return { error: NO_TARGET };
  const character = asCharacter(target);
  const span = collectSpan(character);
  if (!span) return { error: NO_KEYS };
  const tracks = Object.entries(character.parts).flatMap(([name, part]) =>
    tracksOf(character, name, part, span),
  );
  if (!tracks.length) return { error: NO_MOTION };
  const n = tracks.reduce((sum, [, , keys]) => sum + (keys as readonly MotionKey[]).length, 0);
  return { ...span, dur: round(span.t1 - span.t0, 3), tracks, n, facing, kind: target.kind };
}
