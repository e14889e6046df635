import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import type { Pins, PuppetApi } from "../puppet-api";
import { Puppet, type PuppetData, pinSources } from "../puppet-api";

const TYPES = ["image", "drawing", "video", "comp"];
export const DEFAULTS = { density: 24, expand: 1, stiffness: 2, showMesh: true } as const;
export const JOINT_SOFTNESS = 0.35;
const HARD_ZONE = 0.15;
/** Maximum number of pins that are used for a deformation. */
export const MAX_PINS = 64;
/** A pin counts as moved if it is farther than this from its place in the undeformed picture, in pixels. */
const MAX_REST_DISTANCE = 1e-4;

export const propOf = (id: string) => `pin:${id}`;

export const pinRecords = {
  supported: (layer) => TYPES.includes(layer.type),

  ensure(layer) {
    layer.puppet ??= { pins: [], ...DEFAULTS, nextN: 1 };
    return layer.puppet;
  },

  findPin: (layer, id) => layer.puppet?.pins.find((pin) => pin.id === id) ?? null,

  hasJoint: ({ pins }) => pins.length > 1 && pins.some((pin) => pin.joint),

  hardZone({ hardZone }) {
    return Number.isFinite(hardZone) ? util.clamp(hardZone as number, 0, 1) : HARD_ZONE;
  },

  pinNow(layer, pin, t) {
    const value = (): Pair => {
      const [x, y] = Anim.value(layer, propOf(pin.id), t) as Pair;
      return [x, y];
    };
    for (const source of pinSources) {
      const place = source.at(layer, pin, t, value);
      if (place) return place;
    }
    return value();
  },
} satisfies Partial<PuppetApi>;

/**
 * Returns the pins in the order in which they form a limb, for example shoulder, elbow and hand. `n` is the number of
 * a pin.
 */
export const chainOrder = ({ pins }: PuppetData) => pins.toSorted((a, b) => a.n - b.n);

/**
 * Writes the original and the present position of each pin into the array `into`. If the picture bends at joints, the
 * pins are written in the order in which they form a limb.
 *
 * Returns the number of pins, and whether any pin has left its original position (`moved`).
 */
export function fillPins(
  layer: Layer,
  data: PuppetData,
  t: number,
  into: Pins,
): { pinCount: number; moved: boolean } {
  const chained = Puppet.hasJoint(data) || data.hardJoint;
  const pins = (chained ? chainOrder(data) : data.pins).slice(0, MAX_PINS);
  let moved = false;
  pins.forEach((pin, i) => {
    const now = Puppet.pinNow(layer, pin, t);
    into.set([...pin.rest, ...now], 4 * i);
    moved ||= now.some((value, axis) => Math.abs(value - pin.rest[axis]!) > MAX_REST_DISTANCE);
  });
  return { pinCount: pins.length, moved };
}
