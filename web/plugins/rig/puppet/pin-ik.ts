import { App } from "../../../core/app";
import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { Puppet, type PuppetPin } from "../puppet-api";
import { chainOrder, propOf } from "./pins";

const MIN_LENGTH = 1e-6;
const MARGIN = 1e-3;

const away = (a: Pair, b: Pair): number => Math.hypot(a[0] - b[0], a[1] - b[1]);

/** Returns a number whose sign tells on which side of the line from `root` to `end` the joint lies. */
const sideOf = (root: Pair, joint: Pair, end: Pair): number =>
  (end[0] - root[0]) * (joint[1] - root[1]) - (end[1] - root[1]) * (joint[0] - root[0]);

/**
 * Moves a pin to a position. Only the keyframed value changes. Movements that a sound or a skeleton adds to this
 * value are kept.
 *
 * If a bone moves the pin, nothing changes. A new value would have no effect now, but would deform the picture as
 * soon as the pin is detached from the bone.
 */
export function movePin(layer: Layer, pin: PuppetPin, to: Pair, t: number): void {
  if (App.Skeleton?.pinNow(layer, pin, t)) return;
  const prop = propOf(pin.id);
  const now = Puppet.pinNow(layer, pin, t);
  const value = Anim.valueRaw(layer, prop, t) as Pair;
  Anim.setValue(layer, prop, [to[0] - now[0] + value[0], to[1] - now[1] + value[1]], t);
}

/**
 * Moves a pin as close to the target as possible, for example the hand of a drawn arm. The joint next to the pin,
 * such as the elbow, moves too. The distances between the pins stay the same.
 */
export function pinIK(layer: Layer, pin: PuppetPin, target: Pair, t: number): boolean {
  const data = layer.puppet;
  if (!data || data.ik === false || !Puppet.hasJoint(data)) return false;
  const chain = chainOrder(data);
  const place = chain.indexOf(pin);
  const root = chain[place - 2];
  const joint = chain[place - 1];
  if (!root || !joint?.joint) return false;
  const l1 = away(root.rest, joint.rest);
  const l2 = away(joint.rest, pin.rest);
  if (l1 < MIN_LENGTH || l2 < MIN_LENGTH) return false;

  const [from, elbow, end] = [root, joint, pin].map((one) => Puppet.pinNow(layer, one, t)) as [
    Pair,
    Pair,
    Pair,
  ];
  const [dx, dy] = [target[0] - from[0], target[1] - from[1]];
  const asked = Math.hypot(dx, dy) || 1e-9;
  const distance = util.clamp(asked, Math.abs(l1 - l2) + MARGIN, l1 + l2 - MARGIN);
  let side = sideOf(from, elbow, end);
  if (Math.abs(side) < MIN_LENGTH) side = sideOf(root.rest, joint.rest, pin.rest);
  const cosine = (l1 ** 2 + distance ** 2 - l2 ** 2) / (2 * l1 * distance);
  const angle = Math.atan2(dy, dx) + (side < 0 ? -1 : 1) * Math.acos(util.clamp(cosine, -1, 1));
  movePin(layer, joint, [from[0] + l1 * Math.cos(angle), from[1] + l1 * Math.sin(angle)], t);
  const share = distance / asked;
  movePin(layer, pin, [from[0] + dx * share, from[1] + dy * share], t);
  return true;
}
