import { invMat, mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { frameSources } from "../../../../model/project/api";
import { type BoneBinding, Skeleton } from "../../skeleton-api";
import { findSkel } from "./find";

export const isBend = (bone: BoneBinding | undefined): boolean => bone?.m === "puppet";

const NONE: Matrix = [1, 0, 0, 1, 0, 0];
const isNone = (m: Matrix): boolean =>
  m.every((value, i) => Math.abs(value - NONE[i]!) < (i < 4 ? 1e-12 : 1e-9));

/** How the whole figure has been moved since the picture was bound; null when it was not. */
export function wholeChange(layer: Layer, s: Layer, t: number): Matrix | null {
  const before = isBend(layer.bone) ? layer.bone?.sw0 : undefined;
  const change = before && mulMat(Renderer.worldMatrix(s, t), invMat(before));
  return change && !isNone(change) ? change : null;
}

/** Two skeletons can come to carry each other: bindings that would close such a ring are left out. */
frameSources.add({
  id: "skeleton",
  carrier: ({ bone }) => findSkel(bone?.s),
  matrix(top, t) {
    const { bone } = top;
    const s = findSkel(bone?.s, t);
    if (!bone || !s || Renderer.carriersOf(s, t).includes(top)) return null;
    return isBend(bone) ? wholeChange(top, s, t) : Skeleton.boneWorld(s, bone.b ?? "", t);
  },
});
