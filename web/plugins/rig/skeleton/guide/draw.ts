import type { Pair } from "../../../../core/geometry";
import type { ViewerApi } from "../../../../core/ports";
import type { Layer } from "../../../../core/records";
import { frameStandIns } from "../../../../tools/select/handles";
import { type BindingMark, type ScreenBone, Skeleton } from "../../skeleton-api";
import { attachInfo } from "../binding/order";
import { currentDrag } from "../editing/drag";
import { chosenBones } from "../figure/find";
import { dataOf, isFar } from "../figure/joints";
import { BONE_BY_ID } from "../figure/tables";
import { drawMark } from "./marks";
import { isGuideVisible, isShown, stageOf } from "./places";

type Ctx = CanvasRenderingContext2D;

/**
 * Hides the usual selection frame of the skeleton layer. While joints are edited, the skeleton has a frame of its
 * own. While bones are drawn, no frame is needed.
 */
frameStandIns.add({
  id: "skeleton",
  order: 20,
  stands: (layer) => (Skeleton.editJoints || Skeleton.drawMode) && layer === Skeleton.activeSkel(),
});

/** Colours of the bones by depth, from far to near. */
const BONE_FILLS = ["#f3c892", "#f0a23c", "#e2801a"];
const BONE_OPACITIES = [0.38, 0.85, 1];
const SELECTED_COLOR = "#4aa3ff";
const OUTLINE = "rgba(24, 16, 6, 0.85)";
const CYAN = "#3fd4ee";

/** Returns half the width at which a bone of the given length is drawn. Both are in pixels. */
const halfWidth = (length: number): number => Math.min(10, Math.max(3, 0.12 * length));

interface Line {
  length: number;
  /** Unit vectors along the bone (`u`) and at right angles to it (`n`). */
  u: Pair;
  n: Pair;
}

function lineOf({ a: rootPoint, z: tipPoint }: ScreenBone): Line {
  const [dx, dy] = [tipPoint[0] - rootPoint[0], tipPoint[1] - rootPoint[1]];
  const length = Math.hypot(dx, dy) || 1;
  return { length, u: [dx / length, dy / length], n: [-dy / length, dx / length] };
}

function boneShape(ctx: Ctx, { a: rootPoint, z: tipPoint }: ScreenBone, { length, u, n }: Line): void {
  const w = halfWidth(length);
  const [x, y] = [rootPoint[0] + 0.18 * length * u[0], rootPoint[1] + 0.18 * length * u[1]];
  ctx.beginPath();
  ctx.moveTo(...rootPoint);
  ctx.lineTo(x + w * n[0], y + w * n[1]);
  ctx.lineTo(...tipPoint);
  ctx.lineTo(x - w * n[0], y - w * n[1]);
  ctx.closePath();
}

function drawBone(ctx: Ctx, skeleton: Layer, bone: ScreenBone, chosen: boolean, mark?: BindingMark): void {
  const line = lineOf(bone);
  ctx.globalAlpha = BONE_OPACITIES[bone.d]!;
  boneShape(ctx, bone, line);
  ctx.fillStyle = chosen ? SELECTED_COLOR : BONE_FILLS[bone.d]!;
  ctx.fill();
  ctx.lineJoin = "round";
  ctx.lineWidth = chosen ? 2 : 1;
  ctx.strokeStyle = chosen ? "#fff" : OUTLINE;
  ctx.stroke();
  if (dataOf(skeleton).lockFar && isFar(skeleton, bone.b)) {
    ctx.setLineDash([3, 3]);
    ctx.lineWidth = 1.5;
    ctx.stroke();
    ctx.setLineDash([]);
  }
  if (!mark) return;
  const beside = halfWidth(line.length) + 8;
  ctx.globalAlpha = Math.max(0.6, BONE_OPACITIES[bone.d]!);
  drawMark(ctx, mark, [
    bone.a[0] + 0.55 * line.length * line.u[0] + beside * line.n[0],
    bone.a[1] + 0.55 * line.length * line.u[1] + beside * line.n[1],
  ]);
}

/** Draws each joint once, even if several bones share it. */
function drawJoints(ctx: Ctx, bones: readonly ScreenBone[]): void {
  const seen = new Set<string>();
  const editing = Skeleton.editJoints;
  for (const { b: bone, a: rootPoint, z: tipPoint, d: depth } of bones) {
    for (const [joint, place, size] of [
      [bone.root, rootPoint, 3.2] as const,
      [bone.tip, tipPoint, 2.2] as const,
    ]) {
      if (seen.has(joint)) continue;
      seen.add(joint);
      ctx.globalAlpha = editing ? 0.95 : depth ? 0.6 : 0.35;
      ctx.beginPath();
      ctx.arc(...place, editing ? 5 : size, 0, 2 * Math.PI);
      ctx.fillStyle = joint === "pelvis" ? "#ff4f4f" : "#fdf6ea";
      ctx.fill();
      ctx.lineWidth = 1;
      ctx.strokeStyle = OUTLINE;
      ctx.stroke();
    }
  }
  ctx.globalAlpha = 1;
}

function outlined(ctx: Ctx, text: string, x: number, y: number, color: string): void {
  ctx.font = "bold 12px sans-serif";
  ctx.lineJoin = "round";
  ctx.lineWidth = 3;
  ctx.strokeStyle = "rgba(0, 0, 0, 0.8)";
  ctx.strokeText(text, x, y);
  ctx.fillStyle = color;
  ctx.fillText(text, x, y);
}

function drawNames(ctx: Ctx, bones: readonly ScreenBone[], chosen: readonly string[]): void {
  const first = bones.find(({ b: bone }) => bone.id === chosen[0]);
  if (!first) return;
  const [x, y] = [(first.a[0] + first.z[0]) / 2 + 12, (first.a[1] + first.z[1]) / 2 + 4];
  outlined(ctx, chosen.map((id) => BONE_BY_ID[id]!.label).join(" + "), x, y, "#8cc4ff");
}

function drawArrows(ctx: Ctx, x: number, y: number, reach: number): void {
  ctx.beginPath();
  for (const [dx, dy] of [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ] as Pair[]) {
    const [tx, ty] = [x + dx * reach, y + dy * reach];
    ctx.moveTo(x, y);
    ctx.lineTo(tx, ty);
    ctx.moveTo(tx - 4 * dx - 3.5 * dy, ty - 4 * dy - 3.5 * dx);
    ctx.lineTo(tx, ty);
    ctx.lineTo(tx - 4 * dx + 3.5 * dy, ty - 4 * dy + 3.5 * dx);
  }
  ctx.lineCap = ctx.lineJoin = "round";
  ctx.lineWidth = 1.6;
  ctx.strokeStyle = "#fff";
  ctx.stroke();
}

/**
 * Draws the handle that moves the whole skeleton. It lies below the bones, so bones on top of it can still be
 * clicked.
 */
function drawMoveHandle(ctx: Ctx, skeleton: Layer, viewer: ViewerApi): void {
  const handle = Skeleton.moveHandle(skeleton, viewer);
  if (!handle) return;
  const { x, y, r } = handle;
  const moving = currentDrag.now?.mode === "move" && currentDrag.now.s === skeleton;
  const ring = (radius: number, width: number, color: string) => {
    ctx.beginPath();
    ctx.arc(x, y, radius, 0, 2 * Math.PI);
    ctx.lineWidth = width;
    ctx.strokeStyle = color;
    ctx.stroke();
  };
  ring(r, 3.5, "rgba(0, 0, 0, 0.45)");
  ctx.fillStyle = moving ? "rgba(63, 212, 238, 0.45)" : "rgba(63, 212, 238, 0.22)";
  ctx.fill();
  ring(r, 1.6, CYAN);
  if (moving) ring(r + 2.5, 1.5, "#fff");
  drawArrows(ctx, x, y, 0.62 * r);
}

function drawBox(ctx: Ctx, skeleton: Layer, viewer: ViewerApi): void {
  const found = Skeleton.boxHandles(skeleton, viewer);
  if (!found) return;
  ctx.beginPath();
  for (const corner of found.c) ctx.lineTo(...corner);
  ctx.closePath();
  ctx.lineWidth = 1.2;
  ctx.strokeStyle = CYAN;
  ctx.setLineDash([5, 4]);
  ctx.stroke();
  ctx.setLineDash([]);
  ctx.beginPath();
  for (const { x, y } of found.h) ctx.rect(x - 4, y - 4, 8, 8);
  ctx.fillStyle = "#fff";
  ctx.fill();
  ctx.lineWidth = 1;
  ctx.strokeStyle = "#15505c";
  ctx.stroke();
}

export function besidePointer(ctx: Ctx, { pointer }: ViewerApi, text: string): void {
  if (pointer) outlined(ctx, text, pointer.x + 14, pointer.y - 10, "#8cc4ff");
}

/** Draws the bone that the user is drawing, or a hint for the next one. */
function drawDraft(ctx: Ctx, skeleton: Layer, viewer: ViewerApi): void {
  const draft = currentDrag.now?.s === skeleton ? currentDrag.now.draft : undefined;
  if (draft?.to) {
    const [from, to] = [stageOf(viewer, draft.from), stageOf(viewer, draft.to)];
    ctx.beginPath();
    ctx.moveTo(...from);
    ctx.lineTo(...to);
    ctx.lineWidth = 3;
    ctx.lineCap = "round";
    ctx.strokeStyle = SELECTED_COLOR;
    ctx.setLineDash([6, 4]);
    ctx.stroke();
    ctx.setLineDash([]);
    ctx.beginPath();
    ctx.arc(...from, 5, 0, 2 * Math.PI);
    ctx.fillStyle = draft.snapped ? "#57d977" : SELECTED_COLOR;
    ctx.fill();
    ctx.lineWidth = 1.5;
    ctx.strokeStyle = "#fff";
    ctx.stroke();
  }
  const next = Skeleton.drawTarget && BONE_BY_ID[Skeleton.drawTarget];
  if (!next) return;
  besidePointer(ctx, viewer, `Vẽ: ${next.label}`);
}

/** Draws the skeleton as a guide in the viewer. It is never part of the exported picture. */
export function drawSkeleton(ctx: Ctx, skeleton: Layer, viewer: ViewerApi): void {
  if (!isGuideVisible(skeleton)) return;
  const { bones } = Skeleton.screenBones(skeleton, viewer);
  const shown = bones
    .filter(({ b: shownBone }) => isShown(skeleton, shownBone.id))
    .sort((one, other) => one.d - other.d);
  const chosen = chosenBones(skeleton);
  const marks = attachInfo(skeleton);
  drawMoveHandle(ctx, skeleton, viewer);
  for (const bone of shown) drawBone(ctx, skeleton, bone, chosen.includes(bone.b.id), marks[bone.b.id]);
  drawJoints(ctx, shown);
  drawNames(ctx, bones, chosen);
  if (skeleton !== Skeleton.activeSkel()) return;
  if (Skeleton.editJoints) drawBox(ctx, skeleton, viewer);
  if (Skeleton.drawMode) drawDraft(ctx, skeleton, viewer);
}
