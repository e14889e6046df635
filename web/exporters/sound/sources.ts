import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { fileAt } from "../../engine/decode/input";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import { hasSound } from "../../engine/media/film-facts";
import { finiteGain, isHeard, layerGain } from "../../engine/playback/layer-gain";
import { isFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import { walkWithin } from "../../model/project/within";
import type { AudioSource, SoundStepApi } from "./api";

/** Minimum duration in seconds of a sound. Shorter sounds are left out of the mix. */
export const MIN_SECONDS = 0.0001;

/**
 * When a composition can be heard: from `a` to `b`, in seconds of the film. `chain`: the layers that contain the
 * composition, the outermost first.
 */
type Heard = Pick<AudioSource, "a" | "b" | "chain">;

const itemOf = (layer: Layer) => Media.get(layer.data.mediaId);

function isAudible(layer: Layer): boolean {
  if (!isHeard(layer) || !layer.data.mediaId || layer.reverse) return false;
  const { mediaEl } = App.layerType(layer)!;
  return !mediaEl || Boolean(mediaEl(layer));
}

export const sources = {
  async probeAudioTracks(signal) {
    const videos = Project.allLayers().filter(isFilm);
    for (const item of new Set(videos.map(itemOf))) {
      if (!item?.url || item.audioTrack !== undefined) continue;
      try {
        const found = fileAt(item.url).then(hasSound);
        item.audioTrack = await FrameStep.guard(found, FrameStep.TIMEOUT.probe, "dò rãnh tiếng", signal);
      } catch {
        // If the browser can't tell whether a video has sound, the video counts as having sound.
      }
      if (signal?.aborted) return;
    }
  },

  audioSources(duration) {
    const found: AudioSource[] = [];
    const whole: Heard = { a: 0, b: duration, chain: [] };
    walkWithin({ layers: App.project.layers, t: 0 }, whole, (layer, { t }, around) => {
      const off = 0 - t;
      const a = Math.max(around.a, layer.start + off);
      const b = Math.min(around.b, layer.start + layer.dur + off);
      if (b - a < MIN_SECONDS) return null;
      if (!hostedComp(layer)) {
        if (isAudible(layer)) found.push({ l: layer, off, a, b, chain: around.chain });
        return null;
      }
      if (layer.muted || !App.layerType(layer)?.hasAudio) return null;
      return { a, b, chain: [...around.chain, { l: layer, off }] };
    });
    return found;
  },

  gainAt({ l, off, chain }, t) {
    let gain = 1;
    for (const part of [...chain, { l, off }]) {
      if (part.l.muted || part.l.reverse) return 0;
      gain *= layerGain(part.l, t - part.off);
    }
    return Math.max(0, finiteGain(gain));
  },
} satisfies Partial<SoundStepApi>;
