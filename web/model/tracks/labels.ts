import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Tracks, type TracksApi } from "./api";

type RGB = [number, number, number];

function rgb(hex: string): RGB {
  const digits = hex.replace("#", "");
  const long = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  return [0, 2, 4].map((at) => Number.parseInt(long.slice(at, at + 2), 16) || 0) as RGB;
}

function distance(a: RGB, b: RGB): number {
  return a.reduce((sum, value, i) => sum + (value - b[i]!) ** 2, 0);
}

/** Label colours of clips. */
export const labels = {
  LABELS: [
    { n: "Đỏ", c: "#b53838" },
    { n: "Vàng", c: "#e4d84c" },
    { n: "Xanh ngọc", c: "#a9cbc7" },
    { n: "Hồng", c: "#e5bcc9" },
    { n: "Oải hương", c: "#a9a9ca" },
    { n: "Đào", c: "#e6b992" },
    { n: "Xanh bọt biển", c: "#a8c6a7" },
    { n: "Xanh dương", c: "#697fbc" },
    { n: "Xanh lá", c: "#a8ca81" },
    { n: "Tím", c: "#9b589b" },
    { n: "Cam", c: "#e2a254" },
    { n: "Nâu", c: "#a15d42" },
    { n: "Hồng cánh sen", c: "#f572f5" },
    { n: "Lục lam", c: "#4ee2e8" },
    { n: "Cát", c: "#aa8d6d" },
    { n: "Xanh rêu", c: "#2e4a2e" },
  ],

  labelIndex(hex: string | null | undefined): number {
    if (!hex) return 0;
    const wanted = rgb(hex);
    const distances = Tracks.LABELS.map((label) => distance(rgb(label.c), wanted));
    return distances.indexOf(Math.min(...distances)) + 1;
  },

  clipColor(layer: Layer): string {
    return layer.labelColor || App.layerType(layer)?.color || "#888";
  },
} satisfies Partial<TracksApi>;
