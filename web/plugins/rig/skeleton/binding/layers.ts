import { App } from "../../../../core/app";
import { at, distance, invMat, minus, type Pair, pairOf, plus } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { placeMoment } from "../../../../model/moment";
import { isPiece } from "../../../../model/pieces";
import { keepInPlace } from "../../../../model/project/hanging";
import { freeFromParents } from "../../../../model/project/leaving";
import { type PinBone, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { isBend, setHard, skeletonFrames } from "../figure/carry";
import { findSkel, isSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";
import { anchorAt, layAlong } from "./place";

const movesSkeleton = (layer: Layer, skeleton: Layer): boolean =>
  Renderer.carriersOf(skeleton, App.state.time).some((carrier) => isPiece(carrier, layer));

/**
 * Whether the layer can be attached to the skeleton. A layer that moves the skeleton can't, since both would move
 * each other.
 */
export const canAttachLayer = (layer: Layer | null, skeleton: Layer | null): skeleton is Layer =>
  Boolean(layer && skeleton && !isSkel(layer) && !layer.locked && !movesSkeleton(layer, skeleton));

export const canBend = (layer: Layer): boolean => Boolean(App.Puppet?.supported(layer));

/**
 * Sets a pin on the layer's picture at each joint of a chain of bones. When the bones move the pins, the picture
 * bends.
 *
 * If the picture is longer or shorter than the chain, `length` is the picture's length. The distances between the
 * pins are then scaled to fit the picture.
 */
function setPins(layer: Layer, skeleton: Layer, chain: string[], length: number | null, t: number): void {
  const pose = Skeleton.solve(skeleton, t);
  const joints = [...chain.map((id) => BONE_BY_ID[id]!.root), BONE_BY_ID[chain.at(-1)!]!.tip];
  const places = joints.map((joint) => Skeleton.jointWorld(pose, joint)!);
  const [first] = places as [Pair];
  const span = distance(first, places.at(-1)!);
  const k = length !== null && span > 1e-6 ? length / span : 1;
  const inFrame = (bone: string, place: Pair) => at(invMat(pose.world[bone]!), place);
  const drive: Pick<PinBone, "k" | "b0" | "p0"> = { k, b0: chain[0]!, p0: inFrame(chain[0]!, first) };
  const data = App.Puppet!.ensure(layer);
  App.Puppet!.removePins(layer, data.pins);
  data.nextN = 1;
  data.pins = places.map((place, i) => {
    const boneId = chain[Math.min(i, chain.length - 1)]!;
    const [dx, dy] = minus(place, first);
    const rest = pairOf(Renderer.toLocal(layer, t, ...plus(first, [k * dx, k * dy])));
    const inner = i > 0 && i < places.length - 1;
    return {
      id: util.uid("p"),
      n: data.nextN++,
      rest,
      pos: [...rest] as Pair,
      ...(inner && { joint: true as const }),
      bone: { b: boneId, p: inFrame(boneId, place), ...drive },
    };
  });
}

/** Returns the two ends of a chain of bones, as positions in the composition. */
function spanOf(skeleton: Layer, chain: readonly string[], t: number): [Pair, Pair] {
  const pose = Skeleton.solve(skeleton, t);
  const joints = [BONE_BY_ID[chain[0]!]!.root, BONE_BY_ID[chain.at(-1)!]!.tip];
  return joints.map((joint) => Skeleton.jointWorld(pose, joint)!) as [Pair, Pair];
}

/**
 * Attaches layers to bones, and detaches them. The layers' pictures stay where they are, unless `snap` moves them to
 * the bone.
 */
export const layerBindings = {
  attachRigid(layer, skeleton, boneId, { snap } = {}) {
    if (!canAttachLayer(layer, skeleton) || !BONE_BY_ID[boneId]) return false;
    return withoutAutoKey(() => {
      const t = placeMoment(layer);
      Skeleton.detachLayer(layer, t);
      // Until now, the layer may have followed a parent layer, such as another body part. Remove the parent, but keep
      // its movements. The movements of the bone are added to them.
      freeFromParents([layer], { motion: true });
      const settle = keepInPlace(layer, t);
      layer.bone = { s: skeleton.id, b: boneId };
      settle();
      const [root, tip] = spanOf(skeleton, [boneId], t);
      if (snap) layAlong(layer, root, tip, t);
      else anchorAt(layer, root, t);
      return true;
    });
  },

  attachPuppet(layer, skeleton, chain, { hard, snap } = {}) {
    const known = chain.length > 1 && chain.every((id) => BONE_BY_ID[id]);
    if (!known || !canAttachLayer(layer, skeleton) || !canBend(layer)) return false;
    return withoutAutoKey(() => {
      const t = placeMoment(layer);
      Skeleton.detachLayer(layer, t);
      const length = snap ? layAlong(layer, ...spanOf(skeleton, chain, t), t) : null;
      setPins(layer, skeleton, chain, length, t);
      setHard(layer, Boolean(hard));
      layer.bone = { s: skeleton.id, chain: [...chain], m: "puppet", sw0: Renderer.worldMatrix(skeleton, t) };
      App.Puppet?.dropMesh(layer);
      return true;
    });
  },

  detachLayer(layer, t) {
    if (!layer?.bone) return;
    const settle = keepInPlace(layer, t ?? placeMoment(layer));
    skeletonFrames.release(layer);
    settle();
  },

  isHard: (layer) => isBend(layer.bone) && Boolean(layer.puppet?.hardJoint),

  pinNow(layer, { bone }, t) {
    const skeleton = bone && isBend(layer.bone) ? findSkel(layer.bone?.s, t) : null;
    const frame = skeleton && Skeleton.boneWorld(skeleton, bone!.b, t);
    if (!bone?.p || !frame) return null;
    let place = at(frame, bone.p);
    const { k, b0, p0 } = bone;
    const first = k && k !== 1 ? Skeleton.boneWorld(skeleton, b0, t) : null;
    if (first) {
      const origin = at(first, p0);
      const [dx, dy] = minus(place, origin);
      place = plus(origin, [k * dx, k * dy]);
    }
    return pairOf(Renderer.toLocal(layer, t, ...place));
  },

  chainOf(bones, skeleton = findSkel(Skeleton.sel.s)) {
    const ids = [...new Set(bones)].filter((id) => BONE_BY_ID[id]);
    const parentOf = (id: string) => (skeleton ? Skeleton.effParent(skeleton, id) : BONE_BY_ID[id]!.parent);
    const roots = ids.filter((id) => !ids.includes(parentOf(id) ?? ""));
    if (ids.length < 2 || roots.length !== 1) return null;
    const chain = roots;
    while (chain.length < ids.length) {
      const next = ids.filter((id) => parentOf(id) === chain.at(-1));
      if (next.length !== 1) return null;
      chain.push(next[0]!);
    }
    return chain;
  },
} satisfies Partial<SkeletonApi>;

/** If a bone moves a pin, the pin's position comes from this bone. Keyframes of the pin are ignored. */
App.Puppet?.pinSources.add({
  id: "bone",
  order: 10,
  at: (layer, pin, t) => Skeleton.pinNow(layer, pin, t),
});
