import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { Amplitude, type AmplitudeLink } from "../amplitude-api";
import { hasMeasurableSound } from "./convert";
import { dataOf, isAmplitude } from "./data";
import { timeFor } from "./level";
import { linksOf } from "./links";

const EPS = 1e-6;

/**
 * Returns the media file whose loudness an amplitude layer stores. Looks first for the layer whose sound was
 * measured, by its id and then by its name. If this layer no longer exists, uses the stored id of the media file.
 */
function sourceMedia(layer: Layer | null): MediaItem | undefined {
  if (!isAmplitude(layer)) return undefined;
  const { srcId, srcName, mediaId } = dataOf(layer);
  const source = App.findLayer(srcId);
  const found =
    source && hasMeasurableSound(source)
      ? source
      : Project.allLayers().find((one) => isSameName(one.name, srcName) && hasMeasurableSound(one));
  return Media.get(found?.data.mediaId ?? mediaId);
}

/**
 * Converts a time of the composition into a position in the sound file whose loudness the layer stores, in seconds.
 * Returns null before the layer's start and after its end.
 */
function secondAt({ start, dur, srcOffset = 0 }: Layer, t: number): number | null {
  return t < start - EPS || t >= start + dur ? null : t - start + srcOffset;
}

const firstLinkOf = (layer: Layer): AmplitudeLink => linksOf(layer)[0]!;
const amplitudeLayerOf = (layer: Layer): Layer | null => App.findLayer(firstLinkOf(layer).amp);

function labelOf(layer: Layer): string {
  const { prop, min, max } = firstLinkOf(layer);
  return `Sóng nguồn + giá trị liên kết (${Amplitude.LINK_PROPS[prop]?.label ?? prop} ${min}→${max})`;
}

/**
 * Adds waveform lanes to the timeline for layers that store the loudness of a sound, and for layers that follow this
 * loudness.
 */
export function addLanes(): void {
  const kinds = App.WaveX?.kinds;
  kinds?.add({
    id: "amp",
    order: 10,
    fits: isAmplitude,
    label: () => "Sóng nguồn + đường biên độ",
    hint: "; đường cam = biên độ",
    media: sourceMedia,
    timeAt: secondAt,
    curve: { color: "#ffa63a", at: (layer, t) => Amplitude.valueAt(layer, t) },
    looks: (layer) => String(dataOf(layer).values?.length),
  });
  kinds?.add({
    id: "link",
    order: 30,
    fits: (layer) => linksOf(layer).length > 0,
    label: labelOf,
    hint: "; đường vàng = giá trị liên kết (min → max)",
    media: (layer) => sourceMedia(amplitudeLayerOf(layer)),
    timeAt(layer, t) {
      const source = amplitudeLayerOf(layer);
      const home = Project.compIdOf(source);
      return source && home ? secondAt(source, timeFor(layer, home, t)) : null;
    },
    curve: {
      color: "#ffe066",
      at(layer, t) {
        const link = firstLinkOf(layer);
        return (Amplitude.linkValue(link, t, layer) - link.min) / (link.max - link.min || 1);
      },
    },
    looks(layer) {
      const { start, dur, srcOffset } = amplitudeLayerOf(layer) ?? {};
      return JSON.stringify([layer.links, start, dur, srcOffset]);
    },
  });
}
