import { App } from "../core/app";
import type { DragBreak, ToolEvent } from "../core/defs";
import type { ProjectChange } from "../core/events";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Layer } from "../core/records";
import { Renderer } from "../engine/renderer/api";
import { Anim } from "../model/anim/api";
import type { HistoryTx } from "../model/history/api";
import { History } from "../model/history/api";
import { shownClip } from "../model/moment";
import { UI } from "../ui/api";

/**
 * Helpers for tools that change layers on the picture: which layers may be changed, and how a drag reads, records and
 * announces their values.
 */

export const now = () => App.state.time;

export function hasSize(layer: Layer): boolean {
  return Renderer.layerSize(layer).w > 0;
}

/** Whether a tool may change the layer. Hidden and locked layers can't be changed. */
export function editable(layer: Layer | null | undefined): layer is Layer {
  return !!layer && !layer.locked && layer.visible !== false && hasSize(layer);
}

export const editableSelection = () => App.getSelectedLayers().filter(editable);

/** Returns why a tool can't change the layer now, as a message to the user. */
function reasonNotToEdit(layer: Layer | null): string {
  if (!layer) return "Hãy bấm vào một lớp đang hiện trên khung xem";
  const clip = shownClip(layer);
  if (!clip) return `Lớp "${layer.name}" không hiện tại đầu phát`;
  if (clip.locked) return `Lớp "${clip.name}" đang bị khóa`;
  if (clip.visible === false) return `Lớp "${clip.name}" đang ẩn — bật con mắt để sửa`;
  return `Không dùng được công cụ này cho lớp "${clip.name}"`;
}

/**
 * Returns the layers that a tool changes. If a selected layer was cut, the tool changes the piece that is visible at
 * the playhead (`shownClip`). If none of the selected layers is visible there, the result is empty.
 *
 * Otherwise, a tool that can change several layers also changes the selected layers that are visible only at other
 * times, such as the other drawings of a frame-by-frame animation.
 *
 * `fits`: whether the tool can change a layer. `single`: whether the tool changes only one layer.
 */
function chosenLayers(fits: (layer: Layer) => boolean, single: boolean): Layer[] {
  const selected = App.getSelectedLayers();
  const clips = new Map(selected.map((layer) => [layer, shownClip(layer)]));
  const shown = [...clips.values()].filter((clip) => clip !== null).filter(fits);
  if (single || !shown.length) return [...new Set(shown)];
  const isReplaced = (clip: Layer | null | undefined) => clip && !clips.has(clip);
  return [
    ...new Set([...shown, ...selected.filter((layer) => !isReplaced(clips.get(layer)) && fits(layer))]),
  ];
}

interface TargetOptions {
  /** Whether the tool changes only one layer. If several layers are selected, this is the one under the pointer. */
  single?: boolean;
  /**
   * Message to the user if there is no layer for the tool; null for no message. By default, the message tells why the
   * layer can't be changed.
   */
  reason?: string | null;
  /** Whether the user can press through layers that the tool can't change, to reach one below them. */
  through?: boolean;
}

/**
 * Returns the layers that a press with a tool applies to: the selected ones that fit the tool and are shown at the
 * playhead, otherwise the layer under the pointer, which gets selected. If there is none, tells the user why.
 *
 * If another piece of a cut clip than the selected one is visible at the playhead, returns and selects the visible
 * piece.
 */
export function targetAt(
  { x, y }: Pick<ToolEvent, "x" | "y">,
  fits: (layer: Layer) => boolean = editable,
  { single = false, reason, through = false }: TargetOptions = {},
): Layer[] {
  const { selection } = App.state;
  const chosen = chosenLayers(fits, single);
  const isClear = single ? chosen.length === 1 : chosen.length > 0;
  const hit = isClear ? null : Renderer.hitTest(x, y, now(), through ? fits : undefined);
  const targets = isClear ? chosen : [hit].filter((layer) => layer !== null).filter(fits);
  const isSelected = !single && targets.every(({ id }) => selection.includes(id));
  if (targets.length && !isSelected) App.setSelection(targets.map(({ id }) => id));
  const refused = hit ?? (chosen.length ? null : App.getSelectedLayer());
  if (!targets.length && reason !== null) UI.toast(reason ?? reasonNotToEdit(refused), "warn");
  return targets;
}

const isEditableDrawing = (layer: Layer) => layer.type === "drawing" && editable(layer);

/**
 * Returns the drawing under the pointer, for a tool that only changes existing paint, such as the eraser. If there is
 * none, tells the user what to select.
 */
export function drawingAt(press: ToolEvent): Layer | null {
  const reason = "Hãy chọn một lớp vẽ (hoặc lớp ảnh)";
  return targetAt(press, isEditableDrawing, { single: true, through: true, reason })[0] ?? null;
}

/**
 * A feature that makes some layers follow others. To move such a layer, its leader must be moved. `leaderOf` returns
 * the leader, or undefined if the layer has none.
 */
export interface Leader extends Ordered {
  leaderOf(layer: Layer): Layer | undefined;
}
export const leaders = new OrderedList<Leader>("Di chuyển");

/**
 * Returns the layers that must be moved so that all given layers move, each only once. A layer that always follows
 * another layer can't be moved itself, so the other layer is returned in its place.
 */
export const leadersOf = (layers: readonly Layer[]): Layer[] => [
  ...new Set(layers.map((layer) => leaders.first((leader) => leader.leaderOf(layer)) ?? layer)),
];

/** Call this after every change during a drag on the picture. */
export function changedOnCanvas(): void {
  History.announce({ source: "canvas" });
  Renderer.request();
}

/**
 * Call this instead of `changedOnCanvas` if layers were only moved, rotated or scaled. The picture is then updated
 * faster.
 */
export const movedOnCanvas = (): void => History.announce({ source: "canvas", places: true });

/** Returns a label for undo steps, such as "Xoay lớp" or "Xoay 3 lớp". */
export const countLabel = (verb: string, count: number) =>
  count > 1 ? `${verb} ${count} lớp` : `${verb} lớp`;

export const number = (layer: Layer, prop: string) => Anim.valueRaw(layer, prop, now()) as number;
export const pair = (layer: Layer, prop: string) => Anim.valueRaw(layer, prop, now()) as [number, number];

/** Ends the undo step of a drag. `why` is set if the pointer wasn't released normally. */
export function endStep(tx: HistoryTx | undefined, why?: DragBreak, change?: ProjectChange): void {
  if (why === "cancel") tx?.takeBack();
  else tx?.commit(change && { change });
}

/**
 * Ends the undo step of a drag, and announces that it has changed nothing but the places, angles and sizes of layers.
 */
export const endMove = (tx: HistoryTx | undefined, why?: DragBreak): void =>
  endStep(tx, why, { structure: true, places: true });
