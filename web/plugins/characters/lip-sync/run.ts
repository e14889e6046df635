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
import { isMouth, picturesOf } from "./mouths";
import { RATE, speechOf } from "./speech";

/** Frames that are measured before the page gets its turn. */
const AT_ONCE = 300;
const EPS = 1e-6;

/** The frames in which the speech is heard and the mouth is seen. */
interface Stretch {
  from: number;
  to: number;
  fps: number;
  /** Their numbers, and for each the time of the file that is heard in its middle. */
  frames: number[];
  heard: number[];
}

function stretchOf(source: Layer, target: Layer, fps: number, { from, to }: LipSyncOptions): Stretch {
  const first = Math.max(source.start, target.start, from ?? Number.NEGATIVE_INFINITY);
  const last = Math.min(Project.layerEnd(source), Project.layerEnd(target), to ?? Number.POSITIVE_INFINITY);
  if (last - first < 1 / fps - EPS) throw new Error("Lớp âm thanh và lớp đổi hình không trùng thời gian");
  const begin = Math.round(first * fps);
  const frames = Array.from({ length: Math.round(last * fps) - begin }, (_, i) => begin + i);
  const heard = frames.map((frame) => App.mediaTimeAt(source, (frame + 0.5) / fps));
  return { from: first, to: last, fps, frames, heard };
}

/** Both layers as they are now; undo may have replaced the objects. */
function layersNow(
  compId: string | null,
  sourceId: string,
  targetId: string,
): [source: Layer, target: Layer] {
  const layers = Project.getCompData(compId)?.layers ?? [];
  const source = layers.find(({ id }) => id === sourceId);
  const target = layers.find(({ id }) => id === targetId);
  if (!isMouth(target)) throw new Error("Lớp đổi hình không còn trong dự án");
  if (!source) throw new Error("Lớp âm thanh không còn trong dự án");
  return [source, target];
}

async function measure(source: Layer, { heard }: Stretch): Promise<LipFeatures[]> {
  const item = Media.get(source.data.mediaId);
  if (!item?.file && !item?.url) throw new Error("Thiếu tệp âm thanh — hãy nhập lại");
  const stopped = new AbortController();
  const { signal } = stopped;
  const job = startJob("Khớp khẩu hình", () => stopped.abort());
  try {
    const progress = (done: number) => job.step(item.name, done * 0.8);
    const speech = await speechOf(item, Math.min(...ends(heard)), Math.max(...ends(heard)), progress, signal);
    if (!speech) throw new Error("Không đọc được âm thanh của tệp");
    const measured: LipFeatures[] = [];
    while (measured.length < heard.length && !signal.aborted) {
      const times = heard.slice(measured.length, measured.length + AT_ONCE).map((t) => t - speech.from);
      measured.push(...LipSync.features(speech.samples, RATE, times));
      job.step(item.name, 0.8 + (0.2 * measured.length) / heard.length);
      await new Promise((resolve) => setTimeout(resolve));
    }
    if (signal.aborted) throw new Error("Đã hủy");
    return measured;
  } finally {
    job.close();
  }
}

/** A clip runs one way: its first and last moments hold all others. */
const ends = (times: readonly number[]): number[] => [times[0] ?? 0, times.at(-1) ?? 0];

function removeOld(layer: Layer, { from, to, fps }: Stretch): void {
  const inside = (t: number) => t >= from - EPS && t < to - 0.5 / fps;
  const { PROP } = App.Switch!;
  layer.keys[PROP] = (layer.keys[PROP] ?? []).filter(({ t }) => !inside(t));
}

/** A picture that goes on being shown needs no key. Answers how many were written. */
function writeKeys(
  target: Layer,
  { frames, fps }: Stretch,
  segments: readonly MouthSegment[],
  map: Record<string, number>,
): number {
  let shown: number | undefined;
  let count = 0;
  for (const { v, f } of segments) {
    const picture = map[v] ?? map["rest"]!;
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
  const stretch = stretchOf(source, target, fps, options);
  const { mark } = App.project;
  const measured = await measure(source, stretch);
  // In another project the same ids name other layers.
  const [heard, mouth] = layersNow(App.project.mark === mark ? compId : null, source.id, target.id);
  // Whoever moved a clip in the meantime wants the shapes where the speech is now.
  const moved = JSON.stringify(stretchOf(heard, mouth, fps, options)) !== JSON.stringify(stretch);
  if (moved) return sync(heard, mouth, compId, options);
  const segments = LipSync.classify(measured, { ...options, fps });
  const map = { ...LipSync.guessMap(mouth), ...options.map };
  const write = () => {
    if (options.replace !== false) removeOld(mouth, stretch);
    return writeKeys(mouth, stretch, segments, map);
  };
  const keys = App.edit("Tự khớp khẩu hình", () => Project.withComp(compId!, write), {
    change: { structure: true },
  });
  Renderer.request();
  const told = segments.map(({ v, f, n }) => ({ vis: v, t: stretch.frames[f]! / fps, frames: n }));
  return { keys, segments: told };
}

export const running = {
  async run(source, target, options = {}) {
    if (!source || !canSound(source)) throw new Error("Chọn lớp âm thanh hoặc video có tiếng");
    if (!isMouth(target) || !picturesOf(target).length) {
      throw new Error("Chọn lớp đổi hình (có ít nhất 1 hình)");
    }
    return sync(source, target, Project.compIdOf(target), options);
  },
} satisfies Partial<LipSyncApi>;
