import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { openableComp } from "../../../model/project/nesting";
import { type Row, Tracks } from "../../../model/tracks/api";
import { pickLayers } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { type DragMode, Gestures, rowMenus, type TimelineView } from "../api";
import type { Timeline } from "../timeline";
import { setClips, without } from "./select";

declare global {
  interface PointerEvent {
    /** Set in the touch interface while multiple selection is on: each press adds or removes a clip. */
    svlMulti?: boolean;
  }
}

/** If the pointer moves farther than this many pixels, the press was a drag. */
const CLICK_TOLERANCE = 4;

const HANDLES: [selector: string, mode: DragMode][] = [
  [".tl-h.l", "trimIn"],
  [".tl-h.r", "trimOut"],
  [".tl-fade.l", "fadeIn"],
  [".tl-fade.r", "fadeOut"],
];

const isSelected = (id: string) => App.state.selection.includes(id);

/** Returns a function that opens the layer's nested composition; undefined if it has none. */
function openAction(layer: Layer): (() => void) | undefined {
  const id = openableComp(layer);
  return id ? () => void Project.openComp(id, { fromLayer: layer }) : undefined;
}

/** Calls `run` when the pointer is released, if it hasn't moved. */
function onStillRelease(press: PointerEvent, run: () => void): void {
  const release = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return;
    window.removeEventListener("pointerup", release, true);
    window.removeEventListener("pointercancel", release, true);
    const moved = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
    if (event.type === "pointerup" && moved <= CLICK_TOLERANCE) run();
  };
  window.addEventListener("pointerup", release, true);
  window.addEventListener("pointercancel", release, true);
}

function headDoublePress(tl: Timeline, event: PointerEvent, row: Row, clip: Layer): boolean {
  const on = (event.target as Element).closest(".tl-name, .tl-chip, .tl-num");
  if (!on || event.button !== 0 || event.shiftKey) return false;
  if (!util.isDouble(`head${row.id}`, event.clientX, event.clientY)) return false;
  event.preventDefault();
  const open = on.matches(".tl-name") ? undefined : openAction(clip);
  if (open) open();
  else {
    if (!isSelected(clip.id)) tl.select(clip.id, "plain");
    tl.api.renameRow(row.id);
  }
  return true;
}

/** Selects all clips of a row after a press on its header. */
function pressHead(tl: Timeline, event: PointerEvent, row: Row): void {
  const clip = tl.api.activeClip(row);
  if (headDoublePress(tl, event, row, clip)) return;
  const ids = [
    clip.id,
    ...without(
      row.clips.map((one) => one.id),
      [clip.id],
    ),
  ];
  const { selection } = App.state;
  const missing = without(ids, selection);
  const command = event.ctrlKey || event.metaKey;
  if (event.svlMulti || (command && !event.shiftKey)) {
    setClips(tl, missing.length ? [...selection, ...missing] : without(selection, ids), clip.id, true);
  } else if (event.shiftKey) {
    tl.select(clip.id, command ? "addRange" : "range");
    const now = App.state.selection;
    setClips(tl, [...now, ...without(ids, now)], clip.id, true);
  } else if (missing.length) setClips(tl, ids, clip.id);
  else if (event.button === 0) onStillRelease(event, () => setClips(tl, ids, clip.id));
}

/**
 * Returns the action for a double press on a clip bar: open a nested composition, rename the clip (on its label), or
 * move the playhead to the clip's start.
 */
function secondPress(tl: Timeline, event: PointerEvent, clip: Layer): (() => void) | undefined {
  const target = event.target as Element;
  if (event.shiftKey || target.matches(".tl-h, .tl-fade")) return undefined;
  const twice = (key: string) => util.isDouble(key + clip.id, event.clientX, event.clientY);
  const open = openAction(clip);
  if (open) return twice("bar") ? open : undefined;
  if (target.matches(".tl-bar-label") && !event.ctrlKey) {
    return twice("barname") ? () => tl.api.renameClip(clip.id) : undefined;
  }
  return target.matches(".tl-bar") && twice("bar") ? () => Engine.seek(clip.start) : undefined;
}

function pressBar(tl: Timeline, event: PointerEvent, id: string): void {
  const clip = App.getLayer(id);
  if (!clip || event.button !== 0) return;
  const second = secondPress(tl, event, clip);
  const target = event.target as Element;
  const mode = HANDLES.find(([selector]) => target.matches(selector))?.[1] ?? "move";
  const adding = event.shiftKey || event.ctrlKey;
  const before = isSelected(id);
  tl.select(id, adding ? "toggle" : "plain");
  const alone = before && !adding;
  if (!clip.locked) Gestures.startBarDrag?.(tl, event, id, mode, alone ? id : null, second);
  else {
    if (alone) setClips(tl, [id], id);
    second?.();
  }
}

/** Handles a press on the timeline's rows, if no other module has handled this press. */
export function pressRows(tl: Timeline, event: PointerEvent): void {
  const target = event.target as Element;
  if (target === tl.rows || target.matches(".tl-empty")) {
    pickLayers([]);
    return;
  }
  const el = target.closest<HTMLElement>(".tl-row.layer");
  const bar = target.closest<HTMLElement>(".tl-bar");
  if (!el || target.closest("button, input, select")) return;
  if (bar) {
    event.stopPropagation();
    pressBar(tl, event, bar.dataset.id!);
  } else if (target.closest(".tl-head")) {
    const row = Tracks.rowById(el.dataset.row!);
    if (row) pressHead(tl, event, row);
  } else Gestures.startMarquee?.(tl, event);
}

/** `pressed`: the clip on which the menu opens. Undefined if it opens on the row's header: commands then mean the row. */
function layerMenu(tl: TimelineView, event: MouseEvent, clip: Layer, pressed?: Layer): void {
  if (!isSelected(clip.id)) setClips(tl, [clip.id]);
  const entries = commands.registered().filter((command) => command.contexts?.includes("layer"));
  const items = App.LayerMenu?.build(pressed) ?? entries.map((command) => UI.commandItem(command.id));
  UI.popupMenu(items, event.clientX, event.clientY);
}

/** Opens the context menu of the clip, row header or gap under the pointer. Returns false if there is none. */
function menuOfRows(tl: TimelineView, event: MouseEvent): boolean {
  const target = event.target as Element;
  const el = target.closest<HTMLElement>(".tl-row.layer");
  const row = el && Tracks.rowById(el.dataset.row!);
  if (!row || target.matches("input")) return false;
  const bar = target.closest<HTMLElement>(".tl-bar");
  const clip = bar ? App.getLayer(bar.dataset.id) : target.closest(".tl-head") && tl.api.activeClip(row);
  if (clip) {
    layerMenu(tl, event, clip, bar ? clip : undefined);
    return true;
  }
  const { clientX, clientY } = event;
  return Inplace.rowInCtx(el) && !!App.TimelineGaps?.menu(row.id, tl.api.xToTime(clientX), clientX, clientY);
}
rowMenus.add({ id: "clips", order: 50, open: menuOfRows });
