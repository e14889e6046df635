import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { FrameStep } from "../../../engine/frame-step/api";
import type { VolumeApi } from "../../../engine/playback/api";
import { finiteGain } from "../../../engine/playback/layer-gain";
import { Renderer } from "../../../engine/renderer/api";
import { fadeAt } from "../../../engine/renderer/state";
import { Anim } from "../../../model/anim/api";
import { canSound } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { walkWithin } from "../../../model/project/within";
import { type PathEntry, Volume } from "../volume-api";

const MAX_PERCENT = 400;
const NORMAL_PERCENT = 100;
const SILENT_DB = -100;

/** Margin in pixels above and below the volume line on a clip's bar. */
const MARGIN_PX = 3;
/**
 * A line on a clip's bar in the timeline shows the clip's volume. Volumes up to 100 % use this share of the bar's
 * height, and louder volumes the rest.
 */
const NORMAL_SHARE = 0.7;

const heightWithoutMargins = (height: number): number => Math.max(1, height - 2 * MARGIN_PX);

/**
 * Returns the animated volume at time `t`. The volume's expression must be evaluated in the layer's own composition,
 * but sounds are mixed from all compositions.
 */
function animatedVolume(layer: Layer, t: number): unknown {
  const value = () => Anim.value(layer, "volume", t);
  const ownComp = layer.expr?.volume?.on && Project.getCompData(Project.compIdOf(layer));
  const isInOtherComp = ownComp && ownComp.comp.id !== Renderer.curComp().id;
  return isInOtherComp ? Renderer.within({ cur: ownComp }, value) : value();
}

/** Computes the volume of layers. Playback, export and waveforms all use these functions. */
export const gain = {
  hasAudio: canSound,

  at(layer, t) {
    if (!layer) return NORMAL_PERCENT;
    const animated = Anim.hasKeys(layer, "volume") || layer.expr?.volume?.on;
    const volume = Number(animated ? animatedVolume(layer, t) : layer.volume);
    return Number.isFinite(volume) ? util.clamp(volume, 0, MAX_PERCENT) : NORMAL_PERCENT;
  },

  gainOf: (layer, t) => Math.max(0, finiteGain((Volume.at(layer, t) / 100) * fadeAt(layer, t))),

  toDb: (value) => (Number.isFinite(value) && value >= 0.00001 ? 20 * Math.log10(value) : SILENT_DB),

  findPath(wanted, layers = App.project.layers, offset = 0, depth = 0) {
    let found: PathEntry[] | null = null;
    walkWithin({ layers, t: 0 - offset, depth }, [] as PathEntry[], (layer, { t }, around) => {
      if (found) return null;
      const path = [...around, { l: layer, off: 0 - t }];
      if (layer !== wanted && layer.id !== wanted.id) return path;
      found = path;
      return null;
    });
    return found;
  },

  gainAtLayer(layer, t) {
    const chain = Volume.findPath(layer) ?? [{ l: layer, off: 0 }];
    const { l, off } = chain.pop()!;
    return FrameStep.gainAt({ l, off, chain, a: t, b: t }, t);
  },

  gainAtSource: (source, t) => FrameStep.gainAt(source, t),

  yFromVol(volume, height) {
    const v = util.clamp(Number(volume) || 0, 0, MAX_PERCENT);
    const above = Math.max(0, v - NORMAL_PERCENT) / (MAX_PERCENT - NORMAL_PERCENT);
    const u = (Math.min(v, NORMAL_PERCENT) / NORMAL_PERCENT) * NORMAL_SHARE + above * (1 - NORMAL_SHARE);
    return MARGIN_PX + heightWithoutMargins(height) * (1 - u);
  },

  volFromY(y, height) {
    const u = 1 - util.clamp((y - MARGIN_PX) / heightWithoutMargins(height), 0, 1);
    const above = Math.max(0, u - NORMAL_SHARE) / (1 - NORMAL_SHARE);
    const v =
      (Math.min(u, NORMAL_SHARE) / NORMAL_SHARE) * NORMAL_PERCENT + above * (MAX_PERCENT - NORMAL_PERCENT);
    return util.clamp(Math.round(v), 0, MAX_PERCENT);
  },
} satisfies Partial<VolumeApi>;
