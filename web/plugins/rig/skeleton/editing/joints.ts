import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import { at, distance, invMat, type Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { History } from "../../../../model/history/api";
import { Viewer } from "../../../../panels/viewer/api";
import { UI } from "../../../../ui/api";
import { type BoneDef, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { boneOwnerOfJoint, dataOf } from "../figure/joints";
import { ownFrame, parentFrame, propOf } from "../figure/pose";
import { BONE_BY_ID, BONES } from "../figure/tables";
import { isShown } from "../guide/places";
import { currentDrag, editDrag } from "./drag";

const SNAP_PX = 12;
const MIN_BONE_PX = 6;

/** Changes a joint's position at rest so that the joint appears at `place` in the current pose. */
function putJoint(skeleton: Layer, joint: string, bone: BoneDef, place: Pair, t: number): void {
  // A bone turns about its own root joint, so the root joint only moves with the parent bone.
  const frame = bone.root === joint ? parentFrame(skeleton, bone, t) : ownFrame(skeleton, bone, t);
  Skeleton.setJointRest(skeleton, joint, at(invMat(frame), place));
}

/** Moves a joint, which changes the length of its bones. Attached pictures stay where they are. */
export function jointDrag(skeleton: Layer, joint: string): PressOwner {
  return editDrag(skeleton, "joint", "Chỉnh khớp bộ xương", () => {
    const t = App.state.time;
    const frozen = Skeleton.captureBindings(skeleton, t);
    const owner = boneOwnerOfJoint(joint, skeleton)!;
    return {
      move({ x, y }) {
        putJoint(skeleton, joint, owner, [x, y], t);
        Skeleton.rebindAttached(skeleton, frozen);
      },
      finish() {
        Skeleton.anchorToHip(skeleton, t);
        Skeleton.rebindAttached(skeleton, frozen);
      },
    };
  });
}

/**
 * The user starts to draw a bone. Returns the position of the existing joint near the pointer, so that the new bone
 * begins exactly there. Returns null if no joint is near.
 */
function snapStart(skeleton: Layer, bone: string, { sx, sy, viewer }: ToolEvent): Pair | null {
  let [best, nearest]: [Pair | null, number] = [null, SNAP_PX];
  for (const {
    b: shownBone,
    a: rootOnScreen,
    z: tipOnScreen,
    wa: rootInComp,
    wz: tipInComp,
  } of Skeleton.screenBones(skeleton, viewer).bones) {
    if (shownBone.id === bone || !isShown(skeleton, shownBone.id)) continue;
    for (const [screenPosition, position] of [
      [rootOnScreen, rootInComp] as const,
      [tipOnScreen, tipInComp] as const,
    ]) {
      const pixels = distance(screenPosition, [sx, sy]);
      if (pixels < nearest) [best, nearest] = [position, pixels];
    }
  }
  return best;
}

function announce(bone: BoneDef): void {
  const next = BONES[BONES.indexOf(bone) + 1];
  Skeleton.drawTarget = next?.id ?? null;
  UI.toast(`Đã vẽ ${bone.label} — ${next ? `tiếp: ${next.label}` : "hết danh sách xương"}`, "ok");
}

/** Draws a bone from its root joint to its tip. Drags that are too short draw nothing. */
export function drawDrag(press: ToolEvent, skeleton: Layer, bone: BoneDef): PressOwner {
  const tx = History.begin(`Vẽ xương: ${bone.label}`);
  const start = snapStart(skeleton, bone.id, press);
  const from = start ?? ([press.x, press.y] as Pair);
  const draft = { from, to: null as Pair | null, snapped: start !== null };
  currentDrag.now = { mode: "draw", s: skeleton, draft };
  const stop = () => {
    currentDrag.now = null;
    Renderer.request();
    Skeleton.refreshHud();
    Viewer.drawOverlay();
  };
  return {
    move({ x, y }) {
      draft.to = [x, y];
      Viewer.drawOverlay();
    },
    up(event) {
      const long = distance([event.sx, event.sy], [press.sx, press.sy]) >= MIN_BONE_PX;
      if (long && Skeleton.placeBone(skeleton, bone.id, from, [event.x, event.y])) {
        tx.commit();
        announce(bone);
        Skeleton.setBones(skeleton, [bone.id], { keepLayers: true });
      } else tx.cancel();
      stop();
    },
    end() {
      tx.cancel();
      stop();
    },
  };
}

export const drawing = {
  placeBone(skeleton, id, root, tip) {
    const bone = BONE_BY_ID[id];
    if (!bone) return false;
    const t = App.state.time;
    const frozen = Skeleton.captureBindings(skeleton, t);
    const data = dataOf(skeleton);
    if (data.drawn) {
      data.cj ??= util.clone(Skeleton.joints(skeleton));
      if (!data.drawn[id]) {
        data.drawn = { ...data.drawn, [id]: 1 };
        delete data.rot[id];
        delete skeleton.keys[propOf(id)];
      }
    }
    putJoint(skeleton, bone.root, bone, root, t);
    putJoint(skeleton, bone.tip, bone, tip, t);
    Skeleton.anchorToHip(skeleton, t);
    Skeleton.rebindAttached(skeleton, frozen);
    return true;
  },

  setDrawMode(on, bone) {
    Skeleton.drawMode = on;
    if (on) Skeleton.editJoints = false;
    if (on && App.state.tool !== "select") App.setTool("select");
    const skeleton = Skeleton.activeSkel();
    const missing = skeleton && BONES.find(({ id }) => !Skeleton.isOn(skeleton, id));
    const target = bone ?? Skeleton.drawTarget ?? missing?.id ?? "hips";
    Skeleton.drawTarget = on ? target : null;
    Skeleton.refreshHud();
    Viewer.drawOverlay();
    Renderer.request();
  },
} satisfies Partial<SkeletonApi>;
