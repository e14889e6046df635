import { App } from "../../../../core/app";
import { mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { momentOf, placeMoment } from "../../../../model/moment";
import { placeAt } from "../../../../model/project/hanging";
import { UI } from "../../../../ui/api";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { restackSides } from "../binding/order";
import { attachedTo } from "../figure/active";
import { isSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";

export const SWAP_LABEL = "Đổi trái ↔ phải";
const MATRIX_TOLERANCE = 1e-6;

/** Runs `work`, which attaches layers to other bones, and moves the layers back to where their pictures were. */
export function keepingPictures<T>(work: (movableLayers: Layer[]) => T): T {
  const movableLayers = App.project.layers.filter((layer) => !isSkel(layer) && !layer.locked);
  // Attached to another bone, a layer moves differently. So its picture can only be kept in place at one time, which
  // `attachTimes` contains for each layer.
  const attachTimes = new Map(movableLayers.map((layer) => [layer, placeMoment(layer)]));
  const placeOf = (layer: Layer) => {
    const t = momentOf(layer);
    return mulMat(Renderer.parentMatrix(layer, t, attachTimes.get(layer)), Renderer.localMatrix(layer, t));
  };
  const places = movableLayers.map(placeOf);
  const isAway = (layer: Layer, place: Matrix) =>
    placeOf(layer).some((value, i) => Math.abs(value - place[i]!) > MATRIX_TOLERANCE);
  const result = work(movableLayers);
  // Attaching one layer to another bone can also move other layers. For example, a hand can pull its arm along. So the
  // position of every layer is checked, and restored if necessary.
  for (const [i, layer] of movableLayers.entries()) {
    const place = places[i]!;
    if (layer.bone && isAway(layer, place))
      withoutAutoKey(() => placeAt(layer, place, momentOf(layer), attachTimes.get(layer)));
  }
  return result;
}

/**
 * Returns the id of the same bone on the other side of the body, such as the right hand for the left one. Bones in
 * the middle, such as the head, are returned unchanged.
 */
function opposite(bone: string): string {
  const other = bone.replace(/[LR]$/, (side) => (side === "L" ? "R" : "L"));
  return BONE_BY_ID[other] ? other : bone;
}

export const isSided = (bone: string): boolean => opposite(bone) !== bone;

function swapLayer(layer: Layer, skeleton: Layer): number {
  const isAttached = attachedTo(skeleton);
  const { bone } = layer;
  if (bone && isAttached(layer)) {
    if (bone.chain?.some(isSided)) {
      return Number(
        Skeleton.attachPuppet(layer, skeleton, bone.chain.map(opposite), { hard: Skeleton.isHard(layer) }),
      );
    }
    return bone.b && isSided(bone.b) ? Number(Skeleton.attachRigid(layer, skeleton, opposite(bone.b))) : 0;
  }
  const bound = groupsOf(layer).filter(({ store }) => isAttached(store) && isSided(store.bone!.b));
  return bound.filter(({ id, store }) => Skeleton.attachGroup(layer, id, skeleton, opposite(store.bone!.b)))
    .length;
}

/**
 * Moves everything attached to left bones to the right bones, and the other way round. The pictures stay where they
 * are.
 */
export function swapSides(): void {
  const skeleton = Skeleton.activeSkel();
  if (!skeleton) return;
  const count = App.edit(SWAP_LABEL, () => {
    const done = keepingPictures((free) => free.reduce((sum, layer) => sum + swapLayer(layer, skeleton), 0));
    restackSides(skeleton);
    return done;
  });
  Skeleton.refreshHud();
  if (count) UI.toast(`Đã đổi bên ${count} mục: trái ↔ phải của nhân vật`, "ok");
  else UI.toast("Chưa có hình nào gắn vào tay / chân trái hay phải", "warn");
}
