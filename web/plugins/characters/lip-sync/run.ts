import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { hasSound } from "../../../model/layer";
import { piecesOf, writeAlong } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { startJob } from "../../../ui/job";
import {
  type LipFeatures,
  LipSync,
  type LipSyncApi,
  type LipSyncOptions,
  type LipSyncResult,
  type MouthSegment,
} from "../lip-sync-api";
import { canShowMouthShapes, picturesOf } from "./mouths";
import { SPEECH_SAMPLE_RATE, speechOf } from "./speech";

/** Number of frames whose sound is analysed before the page may handle events again. */
const FRAMES_PER_TURN = 300;
const TIME_TOLERANCE_S = 1e-6;

/** The time in which the speech can be heard and the mouth can be seen: from `from` to `to`, in seconds. */
interface SpokenFrames {
  from: number;
  to: number;
  /** Time from which the mouth is seen, in seconds. The speech may begin later. */
  seenFrom: number;
  /**
   * Whether the recording itself ends at the time `to`. Otherwise it continues, but the mouth may no longer be seen.
   */
  isEnd: boolean;
  fps: number;
  /** Numbers of the composition's frames in which the speech can be heard and the mouth can be seen. */
  frames: number[];
  /**
   * For each entry of `frames`: the position in the sound file, in seconds, that is heard at the middle of the frame.
   * Negative infinity where nothing is heard, because the recording was cut and a part of it removed.
   */
  heard: number[];
}

/**
 * Returns when a clip starts and ends. If it was cut into parts, these are the start of the first and the end of the
 * last.
 */
function spanOf(clip: Layer, layers: readonly Layer[]): [start: number, end: number] {
  const pieces = piecesOf(clip, layers);
  return [pieces[0]!.start, Project.layerEnd(pieces.at(-1)!)];
}

function spokenFramesOf(source: Layer, target: Layer, { comp, layers }: CompData, limits: LipSyncOptions) {
  const fps = util.fpsOf(comp.fps);
  const [heardSpan, seenSpan] = [spanOf(source, layers), spanOf(target, layers)];
  const from = Math.max(heardSpan[0], seenSpan[0], limits.from ?? Number.NEGATIVE_INFINITY);
  const to = Math.min(heardSpan[1], seenSpan[1], limits.to ?? Number.POSITIVE_INFINITY);
  if (to - from < 1 / fps - TIME_TOLERANCE_S)
    throw new Error("Lớp âm thanh và lớp đổi hình không trùng thời gian");
  const begin = Math.round(from * fps);
  const frames = Array.from({ length: Math.round(to * fps) - begin }, (_, i) => begin + i);
  const pieces = piecesOf(source, layers);
  const heard = frames.map((frame) => {
    const t = (frame + 0.5) / fps;
    const piece = pieces.find(({ start, dur }) => start <= t && t < start + dur);
    return piece ? App.mediaTimeAt(piece, t) : Number.NEGATIVE_INFINITY;
  });
  const isEnd = heardSpan[1] < to + 0.5 / fps;
  return { from, to, seenFrom: Math.max(0, seenSpan[0]), isEnd, fps, frames, heard } satisfies SpokenFrames;
}

/**
 * Returns the layer with the speech and the layer with the mouth shapes. Undo may have replaced both objects since the
 * speech was analysed.
 */
function layersNow(
  compId: string | null,
  sourceId: string,
  targetId: string,
): [source: Layer, target: Layer] {
  const layers = Project.getCompData(compId)?.layers ?? [];
  const source = layers.find(({ id }) => id === sourceId);
  const target = layers.find(({ id }) => id === targetId);
  if (!canShowMouthShapes(target)) throw new Error("Lớp đổi hình không còn trong dự án");
  if (!source) throw new Error("Lớp âm thanh không còn trong dự án");
  return [source, target];
}

async function measure(source: Layer, { heard }: SpokenFrames): Promise<LipFeatures[]> {
  const item = Media.get(source.data.mediaId);
  if (!item?.file && !item?.url) throw new Error("Thiếu tệp âm thanh — hãy nhập lại");
  const stopped = new AbortController();
  const { signal } = stopped;
  const job = startJob("Khớp khẩu hình", () => stopped.abort());
  try {
    const progress = (done: number) => job.step(item.name, done * 0.8);
    const speech = await speechOf(item, ...rangeOf(heard), progress, signal);
    if (!speech) throw new Error("Không đọc được âm thanh của tệp");
    const measured: LipFeatures[] = [];
    while (measured.length < heard.length && !signal.aborted) {
      const times = heard
        .slice(measured.length, measured.length + FRAMES_PER_TURN)
        .map((t) => t - speech.from);
      measured.push(...LipSync.features(speech.samples, SPEECH_SAMPLE_RATE, times));
      job.step(item.name, 0.8 + (0.2 * measured.length) / heard.length);
      await new Promise((resolve) => setTimeout(resolve));
    }
    if (signal.aborted) throw new Error("Đã hủy");
    return measured;
  } finally {
    job.close();
  }
}

/** Returns the smallest and the largest of the positions in a sound file that are heard. */
const rangeOf = (heard: readonly number[]): [from: number, to: number] =>
  heard.reduce(
    ([from, to], t) => (Number.isFinite(t) ? [Math.min(from, t), Math.max(to, t)] : [from, to]),
    [Number.POSITIVE_INFINITY, 0],
  );

function removeOld(layer: Layer, { from, to, fps }: SpokenFrames): void {
  const inside = (t: number) => t >= from - TIME_TOLERANCE_S && t < to - 0.5 / fps;
  const { PROP } = App.Switch!;
  layer.keys[PROP] = (layer.keys[PROP] ?? []).filter(({ t }) => !inside(t));
}

/**
 * Writes a keyframe wherever the mouth must show another picture. `pictureOfShape` contains the index of the picture
 * for each mouth shape. Returns the number of keyframes.
 */
function writeKeys(
  target: Layer,
  { frames, fps, from, to, seenFrom, isEnd }: SpokenFrames,
  segments: readonly MouthSegment[],
  pictureOfShape: Record<string, number>,
): number {
  const rest = pictureOfShape["rest"]!;
  const pictures = segments.map(({ v }) => pictureOfShape[v] ?? rest);
  const { PROP, setKeyAt } = App.Switch!;
  const hasKey = (start: number, end: number) =>
    (target.keys[PROP] ?? []).some(({ t }) => t >= start && t < end);
  let shown: number | undefined;
  let count = 0;
  const show = (t: number, picture: number) => {
    if (picture === shown) return;
    setKeyAt(target, t, picture);
    shown = picture;
    count++;
  };
  const halfFrame = 0.5 / fps;
  // Before its first keyframe, the layer shows the same picture as at this keyframe. So if the voice begins at once,
  // the mouth would already be open before the recording starts. A keyframe with the mouth at rest prevents this.
  const isWaiting = seenFrom < from - halfFrame && !hasKey(Number.NEGATIVE_INFINITY, from - TIME_TOLERANCE_S);
  if (isWaiting && pictures[0] !== rest) show(seenFrom, rest);
  for (const [i, { f }] of segments.entries()) show(frames[f]! / fps, pictures[i]!);
  // If the voice can be heard until the end, the mouth would stay open until the next keyframe, so it is closed here.
  // That isn't necessary if keyframes for another recording, or for the next part of this one, follow at once.
  const end = isEnd ? to + halfFrame : Number.POSITIVE_INFINITY;
  const isFollowed = hasKey(to - halfFrame + TIME_TOLERANCE_S, end);
  if (!isFollowed) show(to, rest);
  return count;
}

async function sync(
  source: Layer,
  target: Layer,
  compId: string | null,
  options: LipSyncOptions,
): Promise<LipSyncResult> {
  const spokenFrames = spokenFramesOf(source, target, Project.getCompData(compId)!, options);
  const { mark } = App.project;
  const measured = await measure(source, spokenFrames);
  // The user may have opened another project while the speech was being analysed. `mark` identifies the project. In
  // another project, the ids of the two layers may belong to unrelated layers, so they aren't searched there.
  const [speechLayer, mouthLayer] = layersNow(
    App.project.mark === mark ? compId : null,
    source.id,
    target.id,
  );
  // If the user has moved a layer in the meantime, the speech is heard in other frames, so it is measured again.
  const moved =
    JSON.stringify(spokenFramesOf(speechLayer, mouthLayer, Project.getCompData(compId)!, options)) !==
    JSON.stringify(spokenFrames);
  if (moved) return sync(speechLayer, mouthLayer, compId, options);
  const segments = LipSync.classify(measured, { ...options, fps: spokenFrames.fps });
  const map = { ...LipSync.guessMap(mouthLayer), ...options.map };
  const writeOn = (mouth: Layer) => {
    if (options.replace !== false) removeOld(mouth, spokenFrames);
    return writeKeys(mouth, spokenFrames, segments, map);
  };
  const write = () => writeAlong(mouthLayer, spokenFrames.from, spokenFrames.to, writeOn)[0]!;
  const keys = App.edit("Tự khớp khẩu hình", () => Project.withComp(compId!, write), {
    change: { structure: true },
  });
  Renderer.request();
  const told = segments.map(({ v, f, n }) => ({
    vis: v,
    t: spokenFrames.frames[f]! / spokenFrames.fps,
    frames: n,
  }));
  return { keys, segments: told };
}

export const running = {
  async run(source, target, options = {}) {
    if (!source || !hasSound(source)) throw new Error("Chọn lớp âm thanh hoặc video có tiếng");
    if (!canShowMouthShapes(target) || !picturesOf(target).length) {
      throw new Error("Chọn lớp đổi hình (có ít nhất 1 hình)");
    }
    return sync(source, target, Project.compIdOf(target), options);
  },
} satisfies Partial<LipSyncApi>;
