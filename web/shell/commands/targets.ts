import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import "../../model/tracks/ripple";

/** What the user can do with the selected things by pressing a key. */
export type Action = "delete" | "copy" | "cut" | "duplicate";

export type Actions = { [action in Action]?: (() => unknown) | undefined };

/**
 * A kind of things that can be selected: layers, or parts of layers such as keyframes, pins or corners of a path. Each
 * kind keeps its own selection.
 *
 * The actions apply to everything that is selected of this kind. An action that is missing isn't possible; the user is
 * then told so. Each edit must be an undo step of its own.
 */
export interface SelectedKind extends Actions {
  id: string;
  /**
   * The user may have selected things of several kinds, such as layers and bones. Keys then act on the kind that comes
   * first in this order. A press on one thing deselects the things of other kinds, so that keys act on the pressed one.
   */
  order: number;
  /** Name of the selected things in messages, such as "một thuộc tính". */
  name: string;
  /** Whether anything of this kind is selected. */
  has(): boolean;
  /** Deselects all things of this kind, for example all bones. */
  leave(): void;
  /**
   * Id of the kind of things to which these things belong. For example, the corners of a path belong to a shape group:
   * when the user selects a corner, the group stays selected too. Layers always stay selected.
   */
  partOf?: string;
  /**
   * Whether selected things of this kind, such as bones, stay selected while the user adds layers to the selection, for
   * example to attach them to a bone.
   */
  staysWhenAdding?: boolean;
  /**
   * Whether the key for an action, such as Delete, doesn't act on selected things of this kind, for example on bones.
   * The key then acts on other selected things.
   */
  leaves?(action: Action): boolean;
}

export const selectedKinds = new OrderedList<SelectedKind>("Đang chọn");

interface PickOptions {
  /** Whether the press adds layers to the selection or removes some from it, instead of replacing the selection. */
  adds?: boolean;
}

/**
 * Whether layers were selected last, by the user or, for example, because a stroke has created one. Keys then act on
 * the layers, and not on other things that have stayed selected.
 */
let wereLayersSelectedLast = false;
App.on("selection:changed", ({ ids }) => {
  wereLayersSelectedLast = ids.length > 0;
});

/**
 * Call this when the user has pressed something and thereby selected it, even if it was selected before. Deselects the
 * things of all other kinds, so that the next key acts on what was pressed.
 */
export function pick(id: string, { adds = false }: PickOptions = {}): void {
  const partOf = selectedKinds.get(id)?.partOf;
  selectedKinds.each((kind) => {
    const stays = [id, partOf, "layers"].includes(kind.id) || (adds && kind.staysWhenAdding);
    if (!stays) kind.leave();
  });
  wereLayersSelectedLast = adds && App.state.selection.length > 0;
}

/** Selects the layers `ids` because the user has pressed layers. Deselects other things, such as keyframes. */
export function pickLayers(ids: readonly string[], options?: PickOptions): void {
  App.setSelection(ids);
  pick("layers", options);
}

/**
 * Selects these keyframes and deselects nothing else. So shortcuts such as Delete may act on other selected things.
 *
 * Call this after keyframes were deleted, and while the user drags a selection rectangle. Otherwise call `pickKeys`, or
 * `selectKeys` of the timeline for a press.
 */
export const markKeys = (ids: readonly string[]): void =>
  void Object.assign(App.state, { selectedKeys: [...ids] });

/**
 * Selects these keyframes because the user has made them or searched for them. Deselects everything on which the next
 * shortcut, such as Delete, would act instead.
 *
 * Other things stay selected, such as the timeline row into which the keyframes were pasted. Shortcuts act on these
 * things again when the keyframes are deleted.
 */
export function pickKeys(ids: readonly string[]): void {
  const { order } = selectedKinds.get("keys")!;
  if (ids.length) selectedKinds.each((kind) => void (kind.order < order && kind.leave()));
  markKeys(ids);
}

/**
 * The user may have selected things of several kinds, such as layers and bones. Returns the kind on which the key for
 * `action` acts now, or undefined if nothing is selected.
 */
export const pickedKind = (action: Action = "delete"): SelectedKind | undefined =>
  selectedKinds.first((kind) => {
    const isMeant = kind.has() && !(wereLayersSelectedLast && kind.staysWhenAdding) && !kind.leaves?.(action);
    return isMeant ? kind : undefined;
  });

/** Whether the Delete key now acts on selected things of one of these kinds, for example on "keys" (keyframes). */
export const isPicked = (...kindIds: string[]): boolean => kindIds.includes(pickedKind()?.id ?? "");

export function leaveEverything(): void {
  selectedKinds.each((kind) => kind.leave());
}

const VERBS: Record<Action, string> = {
  delete: "xóa",
  copy: "sao chép",
  cut: "cắt",
  duplicate: "nhân đôi",
};

/** Applies an action to the things that the user has selected last, and to nothing else. */
export function actOnPicked(action: Action): void {
  const kind = pickedKind(action) ?? selectedKinds.get("layers")!;
  if (kind[action]) kind[action]();
  else {
    const verb = VERBS[action];
    UI.toast(
      `Đang chọn ${kind.name}, không ${verb} được. Muốn ${verb} cả lớp, hãy bấm vào lớp trước.`,
      "warn",
    );
  }
}

/**
 * Deletes the selected things of one kind, even if things of other kinds are selected too. For menus and buttons that
 * name this kind.
 */
export const deleteOnly = (id: string): void => void selectedKinds.get(id)?.delete?.();

/**
 * What "select all" can select, for example layers or keyframes. The entries are tried in order until one returns
 * true.
 */
export const selectAllSteps = new OrderedList<{ id: string; order: number; run(): boolean }>("Chọn tất cả");

/** Returns the selected layers. Shows a warning if there are none. */
export function needSelection(): Layer[] {
  const layers = App.getSelectedLayers();
  if (!layers.length) UI.toast("Hãy chọn một lớp trước", "warn");
  return layers;
}

/** Removes the selected keyframes of all layers in one undo step. */
export function removeSelectedKeys(label: string): void {
  const ids = new Set(App.state.selectedKeys);
  if (!ids.size) return;
  App.edit(label, () => {
    for (const layer of App.project.layers) {
      for (const [prop, keys] of Object.entries(layer.keys)) {
        if (keys.some((key) => ids.has(key.id))) layer.keys[prop] = keys.filter((key) => !ids.has(key.id));
      }
    }
    markKeys([]);
  });
}

/** Deletes layers as one undo step. In the ripple modes, later clips close the gap. */
export function deleteLayers(ids: readonly string[] = App.state.selection): void {
  const gone = [...ids];
  if (!gone.length) return;
  const { Ripple } = App;
  if (!Ripple?.editMode()) App.edit("Xóa lớp", () => Project.removeLayers(gone));
  else App.edit(Ripple.mode() ? "Xóa lớp (ripple)" : "Xóa lớp (hút dính)", () => Ripple.rippleDelete(gone));
}

selectedKinds.add({
  id: "keys",
  order: 30,
  name: "keyframe",
  has: () => App.state.selectedKeys.length > 0,
  leave() {
    if (!App.state.selectedKeys.length) return;
    markKeys([]);
    App.Timeline?.schedule();
  },
  delete: () => removeSelectedKeys("Xóa keyframe"),
  copy: () => App.runCommand("keys.copy"),
  cut: () => App.runCommand("keys.cut"),
  duplicate: () => App.runCommand("keys.duplicate"),
});
selectedKinds.add({
  id: "layers",
  order: 100,
  name: "lớp",
  has: () => App.state.selection.length > 0,
  leave: () => App.setSelection([]),
  delete: () => deleteLayers(),
  copy: () => App.runCommand("layer.copy"),
  cut: () => App.runCommand("layer.cut"),
  duplicate: () => App.runCommand("edit.duplicate"),
});

selectAllSteps.add({
  id: "layers",
  order: 100,
  run() {
    pickLayers(App.project.layers.map((layer) => layer.id));
    App.Timeline?.schedule();
    return true;
  },
});

/** Identifies what is open in the timeline. Other projects may have compositions with the same id. */
const openComposition = () => ({ id: App.project.openId, mark: App.project.mark });
let lastOpen: ReturnType<typeof openComposition> | null = null;

/** Whether another composition or project was opened during an edit that hasn't ended yet. */
let openedInEdit = false;

/**
 * Deselects everything except layers when another composition or project is opened.
 *
 * An edit may open another composition only for a moment, for example to add dropped files to it. So nothing is
 * deselected during an edit. This function is called again when the edit ends.
 */
function deselectAfterOpening(): void {
  openedInEdit = History.open > 0;
  if (openedInEdit) return;
  const now = openComposition();
  const isSame = lastOpen?.id === now.id && lastOpen.mark === now.mark;
  lastOpen = now;
  if (!isSame) pick("layers");
}
App.on("comp:changed", deselectAfterOpening);
App.on("inplace:changed", deselectAfterOpening);
App.on("project:changed", () => openedInEdit && deselectAfterOpening());
