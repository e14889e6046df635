import { App } from "../../../core/app";
import type { PressOwner, ToolEvent } from "../../../core/defs";
import { invMat, type Point, pointAt, transformDirection } from "../../../core/geometry";
import { Anim } from "../../../model/anim/api";
import { History, type HistoryTx } from "../../../model/history/api";
import { changedOnCanvas, endStep } from "../../../tools/edited-layers";
import { MAX_CLICK_PX } from "../../../tools/grip";
import { TurnMeter } from "../../../tools/turning";
import { type GroupBox, type GroupDragKind, type GroupHandle, ShapeXf } from "../shape-transform-api";
import { moveGroupAnchor } from "./anchor";
import { isPristine } from "./box";

const ROTATION_STEP_DEGREES = 15;

const LABELS: Record<GroupDragKind, string> = {
  move: "Dời hình",
  rot: "Xoay hình",
  scale: "Phóng hình",
  scale1: "Phóng hình",
  anchor: "Điểm neo hình",
};

type Field = "posX" | "posY" | "anchorX" | "anchorY" | "scaleX" | "scaleY" | "rot";
/**
 * Called while the user drags a group of a shape layer. Returns the group's new values for the current position of
 * the pointer.
 */
type DragFunction = (event: ToolEvent) => Partial<Record<Field, number>>;

/** Changes a group of a shape layer for the current position of the pointer. */
type DragStep = (event: ToolEvent) => void;

/** State of the dragged shape group when the drag began. `field` returns one of its values, such as "posX". */
interface DragStart {
  press: ToolEvent;
  box: GroupBox;
  field(name: Field): number;
}

function moving({ press, box, field }: DragStart): DragFunction {
  const inverse = invMat(ShapeXf.parentMat(box.layer, box.group, box.t));
  const [x, y] = [field("posX"), field("posY")];
  return (event) => {
    let [dx, dy] = [event.x - press.x, event.y - press.y];
    if (event.shift) {
      if (Math.abs(dx) > Math.abs(dy)) dy = 0;
      else dx = 0;
    }
    const [right, down] = transformDirection(inverse, [dx, dy]);
    return { posX: x + right, posY: y + down };
  };
}

function turning({ press, box, field }: DragStart): DragFunction {
  const [a, b, c, d] = ShapeXf.parentMat(box.layer, box.group, box.t);
  const sign = a * d - b * c < 0 ? -1 : 1;
  const meter = new TurnMeter(box.anchorComp, press);
  const rot = field("rot");
  return (event) => {
    const turned = rot + sign * meter.move(event);
    return { rot: event.shift ? Math.round(turned / ROTATION_STEP_DEGREES) * ROTATION_STEP_DEGREES : turned };
  };
}

function scaling({ press, box: { anchorComp: at }, field }: DragStart): DragFunction {
  const [x, y] = [field("scaleX"), field("scaleY")];
  const distance = (event: Point) => Math.hypot(event.x - at.x, event.y - at.y);
  const start = Math.max(1e-6, distance(press));
  return (event) => {
    const k = distance(event) / start;
    return { scaleX: x * k, scaleY: y * k };
  };
}

/**
 * Scales the shape group in the direction of its own x or y axis, even if the group is rotated. `E` is the transform
 * from the group to the composition.
 */
function stretching({ press, box: { E, anchorComp: at }, field }: DragStart, axis: "x" | "y"): DragFunction {
  const [dx, dy] = axis === "x" ? [E[0], E[1]] : [E[2], E[3]];
  const along = (event: Point) => (event.x - at.x) * dx + (event.y - at.y) * dy;
  const start = along(press) / (Math.hypot(dx, dy) || 1);
  const name = axis === "x" ? "scaleX" : "scaleY";
  const scale = field(name);
  return (event) => (Math.abs(start) <= 1e-6 ? {} : { [name]: (scale * along(event)) / along(press) });
}

/**
 * Moves the anchor of the shape group with the pointer, while the group's picture stays where it is. `box.E` is the
 * transform from the group to the composition.
 */
function anchoring({ box }: DragStart): DragStep {
  const inverse = invMat(box.E);
  return (event) => moveGroupAnchor(box, pointAt(inverse, event.x, event.y));
}

/** Moves the anchor to the group's centre if the group was never transformed. This doesn't move the group. */
function centreAnchor({ layer, group, anchor }: GroupBox): void {
  if (!isPristine(layer, group)) return;
  for (const [fields, value] of [
    [["anchorX", "posX"], anchor.x],
    [["anchorY", "posY"], anchor.y],
  ] as const) {
    for (const field of fields) Anim.setStatic(layer, group.prop(field), value);
  }
}

function motionOf(
  press: ToolEvent,
  box: GroupBox,
  { kind, axis }: GroupHandle | { kind: "move"; axis?: undefined },
): DragStep {
  const field = (name: Field) => {
    const value = Anim.valueRaw(box.layer, box.group.prop(name), box.t);
    return typeof value === "number" ? value : App.Shape!.TF_DEF[name];
  };
  const start: DragStart = { press, box, field };
  if (kind === "anchor") return anchoring(start);
  const valuesAt =
    kind === "scale1"
      ? stretching(start, axis ?? "x")
      : { move: moving, rot: turning, scale: scaling }[kind](start);
  return (event) => {
    for (const [name, value] of Object.entries(valuesAt(event))) {
      Anim.setValue(box.layer, box.group.prop(name), value, box.t);
    }
  };
}

/**
 * Moves, rotates or scales a group of a shape layer while the user drags. If the pointer is released without moving,
 * nothing changes and `onTap` is called.
 */
export function dragGroup(
  press: ToolEvent,
  box: GroupBox,
  handle: GroupHandle | { kind: "move" },
  onTap?: () => void,
): PressOwner {
  let drag: { tx: HistoryTx; step: DragStep } | null = null;
  const begin = () => {
    const undoStep = History.begin(`${LABELS[handle.kind]} (${box.group.name})`);
    centreAnchor(box);
    return { tx: undoStep, step: motionOf(press, box, handle) };
  };
  return {
    move(event) {
      if (!drag && Math.hypot(event.sx - press.sx, event.sy - press.sy) < MAX_CLICK_PX) return;
      drag ??= begin();
      drag.step(event);
      changedOnCanvas();
    },
    up() {
      if (!drag) onTap?.();
      else {
        endStep(drag.tx);
        changedOnCanvas();
      }
    },
    end: (why) => endStep(drag?.tx, why),
  };
}
