import { App } from "../../../../core/app";
import { mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { Project } from "../../../../model/project/api";
import { standAt } from "../../../../model/project/hanging";
import { UI } from "../../../../ui/api";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { restackSides } from "../binding/order";
import { isSkel } from "../figure/find";
import { BY } from "../figure/tables";

export const SWAP = "Đổi trái ↔ phải";
const SAME_PLACE = 1e-6;

/** Runs what hangs layers on bones, and leaves their pictures where they are. */
export function staying<T>(work: (free: Layer[]) => T): T {
  const { time } = App.state;
  const free = App.project.layers.filter((layer) => !isSkel(layer) && !layer.locked);
  // Where a clip isn't shown it has no place to keep: of its former parents' movements it has only what is seen.
  const momentOf = (layer: Layer) =>
    util.clamp(time, layer.start, Project.layerEnd(layer) - util.timeOfFrame(1));
  const placeOf = (layer: Layer) => {
    const t = momentOf(layer);
    return mulMat(Renderer.parentMatrix(layer, t, time), Renderer.localMatrix(layer, t));
  };
  const places = free.map(placeOf);
  const isAway = (layer: Layer, place: Matrix) =>
    placeOf(layer).some((value, i) => Math.abs(value - place[i]!) > SAME_PLACE);
  const result = work(free);
  // Freeing one limb may end what bent the others: a chain that reaches for a target.
  for (const [i, layer] of free.entries()) {
    const place = places[i]!;
    if (layer.bone && isAway(layer, place))
      withoutAutoKey(() => standAt(layer, place, momentOf(layer), time));
  }
  return result;
}

/** The same bone of the figure's other side; bones in the middle are their own. */
function opposite(bone: string): string {
  const other = bone.replace(/[LR]$/, (side) => (side === "L" ? "R" : "L"));
  return BY[other] ? other : bone;
}

export const isSided = (bone: string): boolean => opposite(bone) !== bone;

function swapLayer(layer: Layer, s: Layer): number {
  const { bone } = layer;
  if (bone?.s === s.id) {
    if (bone.chain?.some(isSided)) {
      return Number(
        Skeleton.attachPuppet(layer, s, bone.chain.map(opposite), { hard: Skeleton.isHard(layer) }),
      );
    }
    return bone.b && isSided(bone.b) ? Number(Skeleton.attachRigid(layer, s, opposite(bone.b))) : 0;
  }
  const bound = groupsOf(layer).filter(({ store }) => store.bone?.s === s.id && isSided(store.bone.b));
  return bound.filter(({ id, store }) => Skeleton.attachGroup(layer, id, s, opposite(store.bone!.b))).length;
}

/** Everything on a left bone goes to the right one and the other way round; the pictures stay. */
export function swapSides(): void {
  const s = Skeleton.activeSkel();
  if (!s) return;
  const count = App.edit(SWAP, () => {
    const done = staying((free) => free.reduce((sum, layer) => sum + swapLayer(layer, s), 0));
    restackSides(s);
    return done;
  });
  Skeleton.refreshHud();
  if (count) UI.toast(`Đã đổi bên ${count} mục: trái ↔ phải của nhân vật`, "ok");
  else UI.toast("Chưa có hình nào gắn vào tay / chân trái hay phải", "warn");
}
