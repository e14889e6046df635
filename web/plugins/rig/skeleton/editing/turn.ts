import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import { angle, at, distance, invMat, minus, type Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import { type BoneDef, Skeleton } from "../../skeleton-api";
import { parentFrame, propOf } from "../figure/pose";
import { editDrag } from "./drag";

const DRAG_THRESHOLD_PX = 3;
const ANGLE_STEP_DEG = 15;

const stepped = (degrees: number): number => Math.round(degrees / ANGLE_STEP_DEG) * ANGLE_STEP_DEG;

/**
 * Rotates a bone with the pointer. If several bones are selected, all rotate by the same angle.
 *
 * The angle is measured in the bone's coordinate system, so the bone follows the pointer on mirrored and stretched
 * skeletons as well.
 */
export function turnDrag(
  press: ToolEvent,
  skeleton: Layer,
  bone: BoneDef,
  group: readonly string[],
): PressOwner {
  const many = group.length > 1;
  let moved = false;
  const begin = () => {
    const t = App.state.time;
    const inverse = invMat(parentFrame(skeleton, bone, t));
    const pivot = Skeleton.joints(skeleton)[bone.root]!;
    const arm = ({ x, y }: ToolEvent): Pair => minus(at(inverse, [x, y]), pivot);
    const from = angle(arm(press));
    const turns = group.map((id) => ({ id, startAngle: Anim.valueRaw(skeleton, propOf(id), t) as number }));
    return {
      move(event: ToolEvent) {
        moved ||= distance([event.sx, event.sy], [press.sx, press.sy]) >= DRAG_THRESHOLD_PX;
        const to = arm(event);
        // A pointer exactly on the joint gives no direction.
        if (!moved || distance(to, [0, 0]) <= 1e-6) return;
        const turned = ((angle(to) - from) * 180) / Math.PI;
        const degrees = turned - 360 * Math.round(turned / 360);
        for (const { id, startAngle } of turns) {
          const free = startAngle + degrees;
          const value = !event.shift ? free : many ? startAngle + stepped(degrees) : stepped(free);
          Anim.setValue(skeleton, propOf(id), value, t);
        }
      },
      finish() {
        if (many && !moved) Skeleton.setBones(skeleton, [bone.id]);
      },
    };
  };
  return editDrag(skeleton, "rot", many ? `Xoay ${group.length} xương` : `Xoay xương: ${bone.label}`, begin);
}
