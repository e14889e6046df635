/** Keeps the layers of a limb together when some of them are copied, or move to another composition. */

import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { companionKinds } from "../../../model/project/api";
import type { NestedLayers } from "../../../model/refs";

interface Limb {
  lower: Layer;
  upper: Layer;
  target: Layer;
}

/** Returns all limbs that inverse kinematics moves. */
function limbsIn(all: readonly Layer[]): Limb[] {
  const byId = (id: string | null | undefined) => all.find((layer) => layer.id === id);
  return all.flatMap((lower) => {
    const { ik } = lower;
    const [upper, target] = [byId(ik?.upper), byId(ik?.target)];
    const parent = upper && target && ik?.on !== false && Renderer.parentOf(lower, lower.start);
    return parent && isPiece(parent, upper) ? [{ lower, upper, target }] : [];
  });
}

/**
 * If one segment of a limb, such as the upper arm, is moved to another composition, the other segment is moved with it.
 * Alone, each would fall back into the pose that it has without inverse kinematics. If the upper segment was cut into
 * several clips, all clips to which the lower segment is attached are moved.
 */
companionKinds.add({
  id: "ik-segments",
  of: (gathered, all) =>
    limbsIn(all)
      .map(({ lower, upper }) => [lower, upper, ...all.filter(({ ikLower }) => ikLower === lower.id)])
      .filter((segments) => segments.some((one) => gathered.has(one)))
      .flat(),
});

/**
 * The end of a limb follows its target, an invisible layer. When users copy a limb or move it to another composition,
 * they don't select the target, so it is added here. It isn't added if a limb that stays behind follows it too.
 */
companionKinds.add({
  id: "ik-target",
  copied: true,
  of(gathered, all) {
    const limbs = limbsIn(all);
    const goesAlong = ({ lower, upper }: Limb) => gathered.has(lower) && gathered.has(upper);
    const targets = new Set(limbs.filter(goesAlong).map(({ target }) => target));
    return [...targets].filter((one) => limbs.every((limb) => limb.target !== one || goesAlong(limb)));
  },
});

/**
 * Limbs reach for a target layer. If only the limb or only its target has moved into a nested composition, gives the
 * limb a copy of the target in its own composition. The lower segment of the limb (`lower`) stores the target's id.
 */
export function keepTargets({ moved, before, copy }: NestedLayers): void {
  const inside = new Set(moved);
  const copies = new Map<Layer, Layer>();
  for (const lower of before) {
    const target = before.find(({ id }) => id === lower.ik?.target);
    const isInside = inside.has(lower);
    if (!lower.ik || !target || isInside === inside.has(target)) continue;
    const own = copies.get(target) ?? copy(target, isInside ? "inside" : "outside");
    copies.set(target, own);
    lower.ik = { ...lower.ik, target: own.id };
  }
}
