import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Inplace } from "../../../model/inplace/api";
import { currentDestination } from "../../../model/moment";
import { additionLabel } from "../../../model/project/add-media";
import { UI } from "../../../ui/api";
import { carriesFiles, droppedFiles } from "../../../ui/drop";
import { type DropItem, type DropPlace, type DropShape, dropKindOf } from "../../api";
import { type MediaDropTarget, type TimelineView, timelineParts } from "../api";
import { guidesOf } from "../gestures/guides";
import { placeMedia } from "./place";
import { mediaDropTarget } from "./target";

const DELETED = "Đã nhập tệp vào Dự án. Bố cục nhận tệp không còn nên chưa đặt lên timeline.";

/** Pixels between the marked drop position and the text above it. */
const TIP_GAP = 4;

function showTarget(tl: TimelineView, target: MediaDropTarget | null): void {
  const guides = guidesOf(tl);
  if (!target) {
    guides.hide();
    return;
  }
  const { kind, row = "", y = 0, t } = target;
  const top = guides.drop(kind === "join" ? { kind, row } : { kind, y });
  guides.snap(target.snap ?? t);
  const where = kind === "join" ? "Vào hàng" : "Hàng mới";
  const time = util.fmtTime(t + (isEdited(tl) ? Inplace.off() : 0), App.project.comp.fps);
  guides.tip(`${where} • ${time}`, tl.api.timeToX(t) + TIP_GAP, top);
}

const isEdited = (tl: TimelineView): boolean => App.Timeline === tl.api;

/**
 * Whether media can be dropped here. While the viewer is locked to the edited composition, timelines of other
 * compositions accept no drops.
 */
const takesDrops = (tl: TimelineView): boolean => isEdited(tl) || !App.state.viewerLock;

/** Finds the drop target in the timeline's own composition, which need not be the open one. */
function targetAt(tl: TimelineView, event: DragEvent, item: DropShape | null): MediaDropTarget | null {
  const find = () => mediaDropTarget(tl, event, item);
  return isEdited(tl) ? find() : tl.inComp(find);
}

function dragOver(tl: TimelineView, event: DragEvent): void {
  const kind = dropKindOf(event);
  if ((!kind && !carriesFiles(event)) || !takesDrops(tl)) return;
  event.preventDefault();
  event.stopPropagation();
  event.dataTransfer!.dropEffect = "copy";
  const shape = kind?.shape() ?? null;
  showTarget(tl, kind && !shape ? null : targetAt(tl, event, shape));
}

/**
 * Returns a function that inserts the items at the target. Reading dropped files takes a while, so the composition
 * may have been closed or deleted by then.
 */
function placerAt(target: MediaDropTarget): NonNullable<DropPlace["place"]> {
  const dropped = currentDestination();
  return (items: readonly DropItem[]) => {
    const known = items.filter((item) => item.kind === "comp" || Media.get(item.id) === item);
    if (!known.length) return [];
    const added = dropped.edit(additionLabel(known), () => placeMedia(known, target));
    if (!added) UI.toast(DELETED, "warn");
    return added ?? [];
  };
}

function drop(tl: TimelineView, event: DragEvent): void {
  const kind = dropKindOf(event);
  if ((!kind && !carriesFiles(event)) || !takesDrops(tl)) return;
  event.preventDefault();
  event.stopPropagation();
  document.getElementById("app")?.classList.remove("dropping");
  if (!isEdited(tl) && tl.inst.compId) App.TimelineSync.focus(tl.inst.compId);
  const place = placerAt(mediaDropTarget(tl, event, kind?.shape() ?? null));
  showTarget(tl, null);
  if (kind) kind.drop(event.dataTransfer!.getData(kind.type), { place });
  else void Media.importFiles(droppedFiles(event)).then(place);
}

timelineParts.add({
  id: "media-drops",
  order: 40,
  attach(tl) {
    const listening = new AbortController();
    const { signal } = listening;
    const hide = () => showTarget(tl, null);
    tl.inst.mediaDropTarget = (pointer, item) => mediaDropTarget(tl, pointer, item);
    tl.inst.placeMedia = placeMedia;
    tl.scroll.addEventListener("dragover", (event) => dragOver(tl, event));
    tl.scroll.addEventListener("dragleave", (event) => {
      if (!tl.scroll.contains(event.relatedTarget as Node | null)) hide();
    });
    tl.scroll.addEventListener("drop", (event) => drop(tl, event));
    window.addEventListener("dragend", hide, { signal });
    return () => listening.abort();
  },
});
