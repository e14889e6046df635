import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { UI } from "../../../../ui/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { canBend } from "../binding/layers";
import { bindingStep, labelsOf } from "../editing/attach";
import { isBend, setHard } from "../figure/carry";
import { findSkel, isSkel } from "../figure/find";
import { dataOf, kidsOf, mirrored } from "../figure/joints";
import { tables } from "../figure/tables";

const SELECT_BOUND_LAYER = "Chọn một lớp đã gắn vào xương";
const HARD_DONE =
  'Đã đổi kiểu gắn: khớp cứng ⟂ (xoay nguyên khối, chỉ uốn ở khớp). Chỉnh "Vùng uốn ở khớp" trong bảng Thuộc tính.';

/** Returns the selected layer if it is attached to a bone. Otherwise tells the user to select one. */
function boundLayer(): Layer | null {
  const layer = App.getSelectedLayer();
  if (layer?.bone) return layer;
  UI.toast(SELECT_BOUND_LAYER, "warn");
  return null;
}

/** Returns two neighbouring bones that include the given one, so that a picture can bend between them. */
function pairOfBones(skeleton: Layer, bone: string): string[] | null {
  const next = kidsOf(skeleton, bone)[0]?.id;
  if (next) return [bone, next];
  const before = Skeleton.effParent(skeleton, bone);
  return before ? [before, bone] : null;
}

/** Returns the id of the group that is selected in the viewer, if it belongs to this layer. */
const selectedGroup = (layer: Layer): string | null => {
  const { lid, gid } = App.ShapeXf?.state ?? {};
  return lid === layer.id ? (gid ?? null) : null;
};

const boundGroups = (layer: Layer): string[] =>
  groupsOf(layer)
    .filter(({ store }) => store.bone)
    .map(({ id }) => id);

export const isBound = (layer: Layer): boolean => Boolean(layer.bone) || boundGroups(layer).length > 0;

function detach(layer: Layer): void {
  if (layer.bone) Skeleton.detachLayer(layer);
  else {
    const chosen = selectedGroup(layer);
    for (const id of chosen ? [chosen] : boundGroups(layer)) Skeleton.detachGroup(layer, id);
  }
}

export function detachSelected(): void {
  const layers = App.getSelectedLayers().filter(isBound);
  if (!layers.length) {
    UI.toast("Chọn lớp đã gắn vào xương", "warn");
    return;
  }
  App.edit("Gỡ khỏi xương", () => {
    layers.forEach(detach);
  });
  Renderer.request();
}

/** Runs a change of the whole skeleton as one undo step. */
function editSkeleton(skeleton: Layer, label: string, work: () => void): void {
  App.edit(label, () => {
    work();
    Skeleton.restack(skeleton);
  });
  Renderer.request();
  Skeleton.refreshHud();
}

export const modes = {
  setView(skeleton, view) {
    const next = tables.VIEWS.find(({ id }) => id === view);
    if (!skeleton || !next || next.id === dataOf(skeleton).view) return;
    editSkeleton(skeleton, `Bộ xương: ${next.label}`, () => {
      dataOf(skeleton).view = next.id;
      Skeleton.anchorToHip(skeleton);
    });
  },

  flipSide(skeleton) {
    if (!skeleton || dataOf(skeleton).view === "front") return;
    editSkeleton(skeleton, "Đảo bên bộ xương", () => {
      const data = dataOf(skeleton);
      data.far = data.far === "L" ? "R" : "L";
      for (const [view, joints] of Object.entries(data.jv ?? {})) {
        if (view !== "front") data.jv = { ...data.jv, [view]: mirrored(joints) };
      }
    });
  },

  toggleMode() {
    const layer = boundLayer();
    const skeleton = findSkel(layer?.bone?.s);
    if (!layer || !skeleton) return;
    const { b: boneId, chain = [] } = layer.bone!;
    let done = false;
    if (isBend(layer.bone)) {
      done = bindingStep("Đổi sang gắn cứng", skeleton, () =>
        Skeleton.attachRigid(layer, skeleton, chain[0] ?? ""),
      );
    } else {
      const pair = canBend(layer) ? pairOfBones(skeleton, boneId!) : null;
      if (!pair) {
        const why = canBend(layer)
          ? "Xương này không có xương liền kề để uốn"
          : "Gắn uốn chỉ dùng cho ảnh / lớp vẽ / video";
        UI.toast(why, "warn");
        return;
      }
      done = bindingStep("Đổi sang gắn uốn", skeleton, () => Skeleton.attachPuppet(layer, skeleton, pair));
    }
    if (done) UI.toast(`Đã đổi kiểu gắn: ${isBend(layer.bone) ? "uốn (puppet)" : "cứng"}`, "ok");
  },

  hardMode(wanted) {
    const layer = boundLayer();
    const skeleton = findSkel(layer?.bone?.s);
    if (!layer || !skeleton) return false;
    const on = wanted ?? !Skeleton.isHard(layer);
    const { b: boneId, chain } = layer.bone!;
    const bones = chain && chain.length > 1 ? chain : boneId ? pairOfBones(skeleton, boneId) : null;
    if (!canBend(layer) || !bones) {
      const why = canBend(layer)
        ? "Xương này không có xương liền kề"
        : "Khớp cứng chỉ dùng cho ảnh / lớp vẽ / video";
      UI.toast(why, "warn");
      return false;
    }
    const done = bindingStep(on ? "Đổi sang gắn khớp cứng" : "Đổi sang gắn uốn", skeleton, () => {
      if (!isBend(layer.bone) || !layer.puppet)
        return Skeleton.attachPuppet(layer, skeleton, bones, { hard: on });
      setHard(layer, on);
      return true;
    });
    if (done) UI.toast(on ? HARD_DONE : "Đã đổi kiểu gắn: uốn (puppet)", "ok");
    return done;
  },

  menuItems() {
    const skeleton = Skeleton.activeSkel();
    if (!skeleton) return [];
    const selected = App.getSelectedLayer();
    const attachTo = (bone: string) => {
      const layer = App.getSelectedLayer();
      if (!layer) return;
      const group = selectedGroup(layer);
      const done = bindingStep("Gắn vào xương", skeleton, () =>
        group
          ? Skeleton.attachGroup(layer, group, skeleton, bone)
          : Skeleton.attachRigid(layer, skeleton, bone),
      );
      UI.toast(done ? `Đã gắn vào ${labelsOf([bone], "")}` : "Không gắn được lớp này", done ? "ok" : "warn");
    };
    const submenu = Skeleton.onBones(skeleton).map(({ id, label }) => ({ label, run: () => attachTo(id) }));
    return [{ label: "Gắn vào xương", enabled: () => Boolean(selected && !isSkel(selected)), submenu }];
  },
} satisfies Partial<SkeletonApi>;
