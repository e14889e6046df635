import type { VolumeApi } from "../../../engine/playback/api";
import { Tracks } from "../../../model/tracks/api";
import { type Rgb, Volume } from "../volume-api";

const LIGHT_LUMA = 0.62;

const HEX = /^#(?:([\da-f])([\da-f])([\da-f])|([\da-f]{2})([\da-f]{2})([\da-f]{2}))$/i;
const RGB = /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)/i;
/** Matches the format in which browsers return colours made with `color-mix`. The components are from 0 to 1. */
const SRGB = /^color\(srgb\s+([\d.e-]+)\s+([\d.e-]+)\s+([\d.e-]+)/i;

function parse(text: string): number[] | null {
  const hex = HEX.exec(text)?.slice(1).filter(Boolean);
  if (hex) return hex.map((digits) => Number.parseInt(digits.length < 2 ? digits + digits : digits, 16));
  const parts = SRGB.exec(text)?.slice(1, 4);
  if (parts) return parts.map((part) => Math.round(Number(part) * 255));
  return RGB.exec(text)?.slice(1, 4).map(Number) ?? null;
}

/** Chooses the colours of waveforms, so that they contrast with the colour of their clip in the timeline. */
export const colors = {
  WAVE_COLOR: "#8CE1FF",
  /** Colour of parts that are too loud and will be distorted. */
  WAVE_CLIP_COLOR: "#FF6040",
  /** Assumed background of clips whose own colour can't be determined. */
  WAVE_BAR_COLOR: "#223E54",

  parseCssColor(text) {
    if (typeof text === "string") return parse(text.trim()) as Rgb | null;
    return text && text.length > 2 ? (text.slice(0, 3) as Rgb) : null;
  },

  luma: (color) => (color ? (0.2126 * color[0] + 0.7152 * color[1] + 0.0722 * color[2]) / 255 : 0),

  waveColors(background) {
    const darkBar = Volume.luma(Volume.parseCssColor(background)) <= LIGHT_LUMA;
    return darkBar
      ? { wave: Volume.WAVE_COLOR, clip: Volume.WAVE_CLIP_COLOR, darkBar }
      : { wave: "#0A3A52", clip: "#C42810", darkBar };
  },

  barColorOf(layer, bar) {
    const style = bar && getComputedStyle(bar);
    const shown = [style?.backgroundColor, style?.getPropertyValue("--c")];
    // Skip transparent colours. The browser reports one if the clip's element has no background of its own.
    const readable = shown.find((color) => color && !/, 0\)$/.test(color) && Volume.parseCssColor(color));
    return readable?.trim() || Tracks.clipColor(layer) || layer.labelColor || Volume.WAVE_BAR_COLOR;
  },
} satisfies Partial<VolumeApi>;
