import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { canSound } from "../../../model/layer";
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

/** Number of frames to measure before the page may handle events again. */
const FRAMES_PER_TURN = 300;
const TIME_TOLERANCE_S = 1e-6;

/** The frames in which the speech can be heard and the mouth can be seen. */
interface SpokenFrames {
  from: number;
  to: number;
  fps: number;
  /** Numbers of the composition's frames in which the speech can be heard and the mouth can be seen. */
  frames: number[];
  /**
   * For each entry of `frames`: the position in the sound file, in seconds, that is heard at the middle of the frame.
   */
  heard: number[];
}

function spokenFramesOf(
  source: Layer,
  target: Layer,
  fps: number,
  { from, to }: LipSyncOptions,
): SpokenFrames {
  const first = Math.max(source.start, target.start, from ?? Number.NEGATIVE_INFINITY);
  const last = Math.min(Project.layerEnd(source), Project.layerEnd(target), to ?? Number.POSITIVE_INFINITY);
  if (last - first < 1 / fps - TIME_TOLERANCE_S)
    throw new Error("Lớp âm thanh và lớp đổi hình không trùng thời gian");
  const begin = Math.round(first * fps);
  const frames = Array.from({ length: Math.round(last * fps) - begin }, (_, i) => begin + i);
  const heard = frames.map((frame) => App.mediaTimeAt(source, (frame + 0.5) / fps));
  return { from: first, to: last, fps, frames, heard };
}

/** Returns the current objects of both layers. Undo may have replaced the objects while the sound was measured. */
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
    const speech = await speechOf(
      item,
      Math.min(...firstAndLast(heard)),
      Math.max(...firstAndLast(heard)),
      progress,
      signal,
    );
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

/**
 * Returns the first and the last of the positions in a sound file that a clip plays. A clip plays either forwards or
 * backwards, so one of them is the smallest position and the other one the largest.
 */
const firstAndLast = (times: readonly number[]): number[] => [times[0] ?? 0, times.at(-1) ?? 0];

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
  { frames, fps }: SpokenFrames,
  segments: readonly MouthSegment[],
  pictureOfShape: Record<string, number>,
): number {
  let shown: number | undefined;
  let count = 0;
  for (const { v, f } of segments) {
    const picture = pictureOfShape[v] ?? pictureOfShape["rest"]!;
    if (picture === shown) continue;
    App.Switch!.setKeyAt(target, frames[f]! / fps, picture);
    shown = picture;
    count++;
  }
  return count;
}

async function sync(
  source: Layer,
  target: Layer,
  compId: string | null,
  options: LipSyncOptions,
): Promise<LipSyncResult> {
  const fps = util.fpsOf(Project.getCompData(compId)?.comp.fps);
  const spokenFrames = spokenFramesOf(source, target, fps, options);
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
    JSON.stringify(spokenFramesOf(speechLayer, mouthLayer, fps, options)) !== JSON.stringify(spokenFrames);
  if (moved) return sync(speechLayer, mouthLayer, compId, options);
  const segments = LipSync.classify(measured, { ...options, fps });
  const map = { ...LipSync.guessMap(mouthLayer), ...options.map };
  const write = () => {
    if (options.replace !== false) removeOld(mouthLayer, spokenFrames);
    return writeKeys(mouthLayer, spokenFrames, segments, map);
  };
  const keys = App.edit("Tự khớp khẩu hình", () => Project.withComp(compId!, write), {
    change: { structure: true },
  });
  Renderer.request();
  const told = segments.map(({ v, f, n }) => ({ vis: v, t: spokenFrames.frames[f]! / fps, frames: n }));
  return { keys, segments: told };
}

export const running = {
  async run(source, target, options = {}) {
    if (!source || !canSound(source)) throw new Error("Chọn lớp âm thanh hoặc video có tiếng");
    if (!canShowMouthShapes(target) || !picturesOf(target).length) {
      throw new Error("Chọn lớp đổi hình (có ít nhất 1 hình)");
    }
    return sync(source, target, Project.compIdOf(target), options);
  },
} satisfies Partial<LipSyncApi>;
