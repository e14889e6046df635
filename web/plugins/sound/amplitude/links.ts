import type { LayerState } from "../../../core/defs";
import type { Layer, Matrix } from "../../../core/records";
import { util } from "../../../core/util";
import { Amplitude, type AmplitudeApi, type AmplitudeLink } from "../amplitude-api";
import { LINK_PROPS } from "./targets";

/** Returns the links that let properties of the layer follow a sound. Links without a chosen sound are left out. */
export const linksOf = ({ links = [] }: Layer): AmplitudeLink[] => links.filter(({ amp }) => amp);

export const linking = {
  LINK_PROPS,

  linkValue({ amp, min, max, thr }, t, follower) {
    const level = Amplitude.valueAt(amp, t, follower);
    const threshold = util.clamp(Number(thr) || 0, 0, 0.99);
    const open = level < threshold ? 0 : (level - threshold) / (1 - threshold);
    return Number(min) + (Number(max) - Number(min)) * open;
  },

  linkOffset(layer, prop, t) {
    if (!layer.links) return 0;
    const own = linksOf(layer).filter((link) => link.prop === prop);
    return own.reduce((sum, link) => sum + Amplitude.linkValue(link, t, layer), 0);
  },
} satisfies Partial<AmplitudeApi>;

const targetsOf = (layer: Layer): AmplitudeLink[] =>
  layer.links ? linksOf(layer).filter(({ prop }) => Object.hasOwn(LINK_PROPS, prop)) : [];

/** Returns the properties of the layer that follow the loudness of sounds. */
export const linkedProperties = (layer: Layer): (keyof LayerState)[] =>
  targetsOf(layer).map(({ prop }) => LINK_PROPS[prop]!.changes);

export function applyLinks(layer: Layer, t: number, state: LayerState): void {
  if (!layer.links) return;
  for (const link of targetsOf(layer))
    LINK_PROPS[link.prop]!.apply(state, Amplitude.linkValue(link, t, layer));
}

/**
 * Links make properties of a layer, such as its position, follow the loudness of a sound. Copies the links of the
 * layer `from` to the layer `to`. Links of puppet pins aren't copied, because they belong to the pins.
 */
export function copyLinks(from: Readonly<Layer>, to: Layer): void {
  const links = targetsOf(from);
  if (links.length) to.links = util.clone(links);
}

const MAX_SKEW = 1e-6;
const ROUNDING_FACTOR = 1e6;

/**
 * Links make properties of a layer, such as its position, follow the loudness of a sound. When the layer gets another
 * parent, converts the links' values, so that the layer moves as before. This is possible only if the new parent
 * isn't rotated.
 */
export function reframeLinks(layer: Layer, [a, b, c, d]: Matrix): void {
  if (Math.abs(b) + Math.abs(c) > MAX_SKEW) return;
  const factors: Record<string, number> = { posX: a, posY: d, rotation: Math.sign(a * d) };
  for (const link of layer.links ?? []) {
    const factor = Object.hasOwn(factors, link.prop) ? factors[link.prop]! : 1;
    for (const end of ["min", "max"] as const)
      link[end] = Math.round(link[end] * factor * ROUNDING_FACTOR) / ROUNDING_FACTOR;
  }
}
