import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { isFilm } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { longestClip } from "../../../model/project/timing";
import { shiftFrom } from "../../../model/tracks/shift";
import { UI } from "../../../ui/api";
import { VideoSpeed, type VideoSpeedApi } from "../clip-speed-api";

export const MIN_SPEED = 0.25;
export const MAX_SPEED = 4;

export const sameSpeed = (a: number, b: number): boolean => Math.abs(a - b) <= 0.000001;

const mediaLength = (layer: Layer): number => App.layerType(layer)?.mediaDuration?.(layer) || 0;

/**
 * Returns the clip's length at another speed. The clip shows the same part of its file, but never more than the file
 * contains.
 */
function lengthAt(layer: Layer, speed: number): number {
  const wanted = (layer.dur * App.clipSpeed(layer)) / speed;
  return util.timeOfFrame(Math.max(1, util.frameOf(Math.min(wanted, longestClip(layer, speed)))));
}

/**
 * Whether the clip can be switched between forwards and backwards. Only films can play backwards. But a sound that was
 * extracted from a reversed film is also marked as reversed, and it is silent until the user switches it.
 */
export const canChangeDirection = (layer: Layer): boolean => isFilm(layer) || Boolean(layer.reverse);

export const edits: VideoSpeedApi = {
  setSpeed(layer, wanted) {
    const speed = Math.round(util.clamp(Number(wanted) || 1, MIN_SPEED, MAX_SPEED) * 100) / 100;
    if (sameSpeed(speed, App.clipSpeed(layer))) return;
    const end = Project.layerEnd(layer);
    layer.dur = lengthAt(layer, speed);
    layer.fadeIn = Math.min(layer.fadeIn, layer.dur);
    layer.fadeOut = Math.min(layer.fadeOut, layer.dur);
    if (speed === 1) delete layer.speed;
    else layer.speed = speed;
    shiftFrom(end, { rowId: layer.row, exclude: [layer.id], withLocked: true }).apply(
      Project.layerEnd(layer) - end,
    );
  },

  setReverse(layer, on) {
    if (!canChangeDirection(layer) || Boolean(layer.reverse) === on) return;
    const fileSeconds = mediaLength(layer);
    if (fileSeconds) {
      // `srcOffset`: seconds of the media file that the clip skips before it begins. A reversed clip begins with the
      // end of the file. So it must skip the seconds after the part that the clip shows, instead of the seconds
      // before.
      const used = layer.srcOffset + layer.dur * App.clipSpeed(layer);
      layer.srcOffset = util.clamp(fileSeconds - used, 0, fileSeconds);
    }
    if (on) layer.reverse = true;
    else delete layer.reverse;
  },

  apply(layers, speed, reverse) {
    if (!layers.length) {
      UI.toast("Hãy chọn clip video / âm thanh", "warn");
      return;
    }
    const labels = { none: `Tốc độ clip ${speed}x`, on: "Phát ngược clip", off: "Bỏ phát ngược" };
    App.edit(labels[reverse === undefined ? "none" : reverse ? "on" : "off"], () => {
      for (const layer of layers) {
        if (speed) VideoSpeed.setSpeed(layer, speed);
        if (reverse !== undefined) VideoSpeed.setReverse(layer, reverse);
      }
    });
    Engine.syncMedia(Engine.playing);
    Renderer.request();
  },
};
