import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { fileAt } from "../../engine/decode/movie";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import { Mp4Info } from "../../engine/mp4/api";
import { finite, layerGain } from "../../engine/playback/layer-gain";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import type { AudioSource, SoundStepApi } from "./api";

const MAX_DEPTH = 6;
/** Nothing shorter is heard. */
export const SHORTEST = 0.0001;

const itemOf = (layer: Layer) => Media.get(layer.data.mediaId);

function audible(layer: Layer): boolean {
  const type = App.layerType(layer);
  if (!type?.hasAudio || !layer.data.mediaId) return false;
  if (layer.muted || layer.reverse || layer.data.freeze) return false;
  if (layer.type === "video" && itemOf(layer)?.audioTrack === false) return false;
  return !type.mediaEl || Boolean(type.mediaEl(layer));
}

function collect(layers: readonly Layer[], place: Omit<AudioSource, "l">, found: AudioSource[]): void {
  const { off, chain } = place;
  for (const layer of layers) {
    const a = Math.max(place.a, layer.start + off);
    const b = Math.min(place.b, layer.start + layer.dur + off);
    if (b - a < SHORTEST) continue;
    const nested = hostedComp(layer);
    if (nested) {
      const child = Project.getCompData(nested);
      if (!child || layer.muted || !App.layerType(layer)?.hasAudio || chain.length >= MAX_DEPTH) continue;
      const inside = off + layer.start - (layer.srcOffset || 0);
      collect(child.layers, { off: inside, a, b, chain: [...chain, { l: layer, off }] }, found);
    } else if (audible(layer)) found.push({ l: layer, off, a, b, chain });
  }
}

export const sources = {
  async probeAudioTracks(signal) {
    const videos = Project.allLayers().filter(({ type }) => type === "video");
    for (const item of new Set(videos.map(itemOf))) {
      if (!item?.url || item.audioTrack !== undefined) continue;
      try {
        const info = fileAt(item.url).then((file) => Mp4Info.audioInfo(file));
        const { ok, audio } = await FrameStep.guard(info, FrameStep.TIMEOUT.probe, "dò rãnh tiếng", signal);
        if (ok) item.audioTrack = audio;
      } catch {
        // Unknown: it counts as a film with sound.
      }
      if (signal?.aborted) return;
    }
  },

  audioSources(duration) {
    const found: AudioSource[] = [];
    collect(App.project.layers, { off: 0, a: 0, b: duration, chain: [] }, found);
    return found;
  },

  gainAt({ l, off, chain }, t) {
    let gain = 1;
    for (const part of [...chain, { l, off }]) {
      if (part.l.muted || part.l.reverse) return 0;
      gain *= layerGain(part.l, t - part.off);
    }
    return Math.max(0, finite(gain));
  },
} satisfies Partial<SoundStepApi>;
