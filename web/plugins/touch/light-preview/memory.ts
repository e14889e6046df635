import { App } from "../../../core/app";
import { canvasBytes, memoryHolders } from "../../../core/memory";
import type { Layer, LayerRuntime } from "../../../core/records";
import { bitmapBytes } from "../../../core/resting";
import { closeUntilUsed, isClosedUntilUsed } from "../../../engine/loading";
import { Media } from "../../../engine/media/api";
import { Engine } from "../../../engine/playback/api";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import { type MemoryEstimate, TouchPerf, type TouchPerfApi } from "../light-preview-api";

const MIB = 1_048_576;
/** Estimated number of decoded frames that a playing video holds in memory. */
const PICTURES_AHEAD = 6;

/**
 * Returns how many decoded frames the layer's image or video element holds. Reversed videos are played from a
 * separate store of frames, so their element holds only one.
 */
function picturesOf(layer: Layer): number {
  const video = videoOf(layer);
  if (!video) return 1;
  if (isClosedUntilUsed(video)) return 0;
  return layer.reverse ? 1 : PICTURES_AHEAD;
}

const isCanvas = (value: unknown): value is HTMLCanvasElement =>
  value instanceof HTMLCanvasElement || value instanceof OffscreenCanvas;

const videoOf = (layer: Layer): HTMLVideoElement | null => {
  const element = App.layerMedia(layer);
  return element instanceof HTMLVideoElement ? element : null;
};

function measureLayers(sums: MemoryEstimate): void {
  const met = new Set<string>();
  for (const layer of Project.allLayers()) {
    // Measure all canvases in the layer's runtime data. Some fields contain a list of canvases. Don't read the field
    // `canvas`, because that would unpack the bitmap of a drawing that was compressed to save memory.
    const names = Object.keys(layer.rt).filter((name) => name !== "canvas") as (keyof LayerRuntime)[];
    for (const value of names.flatMap((name) => layer.rt[name] as unknown))
      if (isCanvas(value)) sums.drawing += canvasBytes(value);
    sums.drawing += bitmapBytes(layer.rt);
    const item = layer.data.mediaId && !met.has(layer.data.mediaId) ? Media.get(layer.data.mediaId) : null;
    if (!item) continue;
    met.add(item.id);
    sums.media += canvasBytes({ width: item.width || 0, height: item.height || 0 }) * picturesOf(layer);
  }
}

/** Whether the video of a hidden layer is still needed, because it is heard or serves as a matte. */
function isNeeded(layer: Layer): boolean {
  if (App.Matte?.users(layer).length) return true;
  if (layer.muted || layer.data.freeze) return false;
  const volume = App.Volume?.at(layer, App.state.time) ?? layer.volume ?? 100;
  return volume > 0 || (layer.keys["volume"] ?? []).some(({ v }) => Number(v) > 0);
}

export const memory = {
  WARN: [700 * MIB, 1200 * MIB],
  warned: 0,

  estimate() {
    const sums: MemoryEstimate = { drawing: 0, media: 0, history: 0, buffers: 0, total: 0 };
    measureLayers(sums);
    memoryHolders.each(({ kind, bytes }) => {
      sums[kind] += bytes();
    });
    sums.total = sums.drawing + sums.media + sums.history + sums.buffers;
    return sums;
  },

  freeMemory(trimHistory = false) {
    if (Engine.exporting || App.state.exportingUI) return 0;
    const before = TouchPerf.estimate().total;
    memoryHolders.each((holder) => holder.free?.(trimHistory));
    TouchPerf.unloadHidden();
    Engine._dirty = true;
    return Math.max(0, before - TouchPerf.estimate().total);
  },

  /** Unloads the videos of hidden layers. They are loaded again as soon as they are shown, drawn or exported. */
  unloadHidden() {
    if (!App.Touch?.on) return;
    for (const layer of Project.allLayers()) {
      const video = layer.visible ? null : videoOf(layer);
      if (video && !isClosedUntilUsed(video) && !isNeeded(layer)) closeUntilUsed(video);
    }
  },

  check() {
    if (!App.Touch?.on || Engine.exporting || App.state.exportingUI) return;
    const now = TouchPerf.estimate();
    const level = TouchPerf.WARN.filter((limit) => now.total > limit).length;
    const size = `~${Math.round(now.total / MIB)} MB`;
    if (!App.Touch._statusText) App.Touch.status?.(size);
    if (level > TouchPerf.warned) {
      const heavy = `Dự án đang nặng (${size} bộ nhớ). Nên lưu dự án thường xuyên; ẩn các lớp không dùng để giải phóng bớt.`;
      const tooHeavy =
        `Dự án RẤT NẶNG (${size} bộ nhớ) — Safari có thể tự tải lại trang. Hãy lưu dự án, ẩn / xóa bớt lớp, ` +
        "hoặc Xem → Cài đặt chế độ iPad → Giải phóng bộ nhớ.";
      UI.toast(level === 2 ? tooHeavy : heavy, "warn");
      TouchPerf.unloadHidden();
    }
    TouchPerf.warned = level;
    TouchPerf.last = now;
  },
} satisfies Partial<TouchPerfApi>;
