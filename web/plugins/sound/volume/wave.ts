import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import type { MediaPeaks } from "../../../engine/media/api";
import type { VolumeApi } from "../../../engine/playback/api";
import { hasSteadyGain } from "../../../engine/playback/layer-gain";
import { MediaSound } from "../../../engine/sound/api";
import { envelope } from "../../../engine/sound/peaks";
import { Tracks } from "../../../model/tracks/api";
import { Volume, type WaveColors } from "../volume-api";
import { showOn } from "./bar-wave";

/**
 * Waveform colours for each label colour. They are cached, because reading the computed style of every bar would be
 * slow.
 */
const colorsByLabel = new Map<string, WaveColors>();
App.on("theme:changed", () => colorsByLabel.clear());

function colorsOf(layer: Layer, bar: HTMLElement | null): WaveColors {
  const label = Tracks.clipColor(layer);
  const colors = colorsByLabel.get(label) ?? Volume.waveColors(Volume.barColorOf(layer, bar));
  // Cache the colours only if the clip's element is part of the page. Other elements have no computed colour yet.
  if (bar?.isConnected) colorsByLabel.set(label, colors);
  return colors;
}

/**
 * Returns the highest level in a part of the sound file. For long parts, reads peaks at a low resolution, because
 * reading the fine ones would take too long.
 */
function loudest(sound: MediaPeaks, fromSecond: number, toSecond: number): number {
  const { peaks, dur } = sound;
  const secondsPerPeak = dur / peaks.length;
  if (Math.abs(toSecond - fromSecond) < 2 * secondsPerPeak) {
    const { low, high } = envelope(sound, fromSecond, toSecond) ?? { low: 0, high: 0 };
    return Math.max(-low, high);
  }
  const first = Math.max(0, Math.floor(Math.min(fromSecond, toSecond) / secondsPerPeak));
  const last = Math.min(peaks.length, Math.ceil(Math.max(fromSecond, toSecond) / secondsPerPeak));
  let peak = 0;
  for (let i = first; i < last; i++) peak = Math.max(peak, peaks[i]!);
  return peak;
}

/**
 * Returns the sound level for each pixel column of a waveform. `scale` is the number of columns per second, and
 * `from` the number of columns to skip after the clip's start.
 */
function levelsOf(
  sound: MediaPeaks,
  layer: Layer,
  count: number,
  from: number,
  scale: number,
): Float32Array<ArrayBuffer> {
  const steady = hasSteadyGain(layer) ? Volume.gainOf(layer, layer.start + layer.dur / 2) : null;
  const timeAt = (x: number) => layer.start + (from + x) / scale;
  return Float32Array.from({ length: count }, (_, x) => {
    const [t0, t1] = [timeAt(x), timeAt(x + 1)];
    const peak = loudest(sound, App.mediaTimeAt(layer, t0), App.mediaTimeAt(layer, t1));
    return peak && peak * (steady ?? Volume.gainOf(layer, t0));
  });
}

export const wave = {
  CLIP_THRESHOLD: 1,

  peaksOf: (item) => item?.peaks,

  ensurePeaks(item) {
    const peaks = MediaSound.peaks(item);
    return peaks && "peaks" in peaks ? peaks : null;
  },

  sizeWaveCanvas(canvas, width, height) {
    const ratio = devicePixelRatio || 1;
    const [w, h] = [width, height].map((length) => Math.max(1, Math.round(length * ratio)));
    // Set the size only if it has changed, because setting it allocates new memory.
    if (canvas.width !== w) canvas.width = w!;
    if (canvas.height !== h) canvas.height = h!;
    Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
  },

  drawWave(canvas, sound, layer, from = 0, pps) {
    const ctx = canvas.getContext("2d")!;
    const { width, height } = canvas;
    ctx.clearRect(0, 0, width, height);
    if (!sound || layer.muted || width < 2 || height < 2) return;
    const shown = Number.parseFloat(canvas.style.width) || width;
    const ratio = width / shown;
    const levels = levelsOf(sound, layer, width, from * ratio, (pps ?? shown / layer.dur) * ratio);
    const colors = colorsOf(layer, canvas.closest<HTMLElement>(".tl-bar"));
    const mid = Math.floor(height / 2);
    const maxHalfHeight = mid - Math.round(ratio);
    // Parts of a waveform that are too loud are drawn in a warning colour, above and below the rest. Leave enough
    // space for them.
    const fullHalfHeight = Math.max(1, mid - Math.round(3 * ratio));
    ctx.fillStyle = colors.wave;
    levels.forEach((level, x) => {
      const half = Math.round(Math.min(level, Volume.CLIP_THRESHOLD) * fullHalfHeight);
      if (half) ctx.fillRect(x, mid - half, 1, 2 * half);
    });
    ctx.fillStyle = colors.clip;
    levels.forEach((level, x) => {
      const over = Math.round(Math.min(level * fullHalfHeight, maxHalfHeight)) - fullHalfHeight;
      if (over <= 0) return;
      ctx.fillRect(x, mid - fullHalfHeight - over, 1, over);
      ctx.fillRect(x, mid + fullHalfHeight, 1, over);
    });
  },

  decorateBar(bar, layer, pps, part = { from: 0, to: layer.dur * pps, height: bar.offsetHeight }) {
    if (Volume.hasAudio(layer) && layer.dur > 0) showOn(bar, layer, pps, part);
  },
} satisfies Partial<VolumeApi>;
