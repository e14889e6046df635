import "./lanes.css";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import {
  type ClipLaneContext,
  clipLanes,
  keyFilters,
  type Lane,
  type TimelineView,
} from "../../../panels/timeline/api";
import { dragEdit } from "../../../panels/timeline/gestures/drag-edit";
import { pointerTime } from "../../../panels/timeline/gestures/pointer";
import { pick } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { iconEl } from "../../../ui/icons";
import { type BlockRowItem, type BlockSpan, MotionBlocks } from "../motion-blocks-api";
import { rememberMotionTimes } from "./blocks";

const { h } = util;
const MIN_BAR_WIDTH_PX = 28;
/** Horizontal pixels that the pointer must move before a drag begins. */
const DRAG_THRESHOLD_PX = 3;
/**
 * Largest distance in pixels between the two presses of a double click. Fingers and pens don't hit the same point
 * twice.
 */
const DOUBLE_PRESS_DISTANCE_PX = 16;
const HELP_TEXT =
  "▸/▾: xổ / gom keyframe • bấm: chọn (cường độ / tốc độ) • kéo: dời • nhấp đúp: xổ • Delete: xóa • F2: bỏ chọn";

/**
 * Cache of the start and end of every motion, such as walking, for each timeline view. It is calculated once each
 * time the timeline is drawn.
 */
const spanCache = new WeakMap<TimelineView, { renders: number; index: Record<string, BlockSpan> }>();

function indexOf(timeline: TimelineView): Record<string, BlockSpan> {
  let found = spanCache.get(timeline);
  if (found?.renders !== timeline.renders)
    spanCache.set(timeline, (found = { renders: timeline.renders, index: MotionBlocks.index() }));
  return found!.index;
}

/**
 * Ids of the motions whose keyframes are hidden, because the timeline shows only a bar for the whole motion. `hides`
 * runs for every keyframe, so the ids are cached until the next change of the project.
 */
let hiddenBlocks: Record<string, 1> | null = null;
for (const event of ["project:changed", "comp:changed"] as const)
  App.on(event, () => void (hiddenBlocks = null));
keyFilters.add({
  id: "motion-blocks",
  hides({ mb }) {
    if (!mb) return false;
    hiddenBlocks ??= MotionBlocks.closed();
    return mb in hiddenBlocks;
  },
});

function toggle(id: string): void {
  const block = MotionBlocks.find(id)?.blk;
  if (!block) return;
  const label = `${block.open ? "Gom động tác" : "Xổ keyframe động tác"} "${block.name}"`;
  App.edit(label, () => MotionBlocks.setOpen(id, !block.open));
  if (MotionBlocks.find(id)?.blk.open) tellWhereKeysAre(id);
}

/**
 * Called when the user expands a motion's bar on the timeline to see its keyframes. If these lie in another
 * composition than the open one, they can't be shown here. Tells the user in which composition they are.
 */
function tellWhereKeysAre(id: string): void {
  const layers = MotionBlocks.keysOf(id).map(({ l }) => l);
  const comp = Project.getCompData(Project.compIdOf(layers[0]))?.comp;
  if (!comp || layers.some((layer) => App.getLayer(layer.id))) return;
  UI.toast(`Keyframe của động tác nằm trong bố cục “${comp.name}”`, undefined, {
    label: "Mở bố cục",
    run: () => void Project.openComp(comp.id),
  });
}

function drag(timeline: TimelineView, press: PointerEvent, id: string, layer: Layer): void {
  dragEdit(timeline, press, {
    begins: (dx) => Math.abs(dx) >= DRAG_THRESHOLD_PX,
    plan() {
      const since = pointerTime(timeline, press);
      const back = rememberMotionTimes(id);
      return {
        label: "Dời động tác",
        layer,
        step(event) {
          back();
          MotionBlocks.shift(id, util.snapTime(since(event)));
          return { guide: null };
        },
        note: () => util.fmtT(MotionBlocks.find(id)?.blk.t0 ?? 0),
        revert: back,
      };
    },
  });
}

function press(timeline: TimelineView, event: PointerEvent, layerId: string): void {
  const target = event.target as Element;
  const id = target.closest<HTMLElement>(".mblk")?.dataset["mb"];
  if (!id || event.button !== 0) return;
  event.stopPropagation();
  event.preventDefault();
  // A press is handled here and not in a click event, because the timeline rebuilds the pressed bar before the click
  // event would arrive.
  if (
    target.closest("button") ||
    util.isDouble(`block${id}`, event.clientX, event.clientY, DOUBLE_PRESS_DISTANCE_PX)
  ) {
    toggle(id);
    return;
  }
  const owner = MotionBlocks.find(id)?.owner.id;
  const layer = App.getLayer(owner) ?? App.getLayer(layerId);
  pick("motion-block");
  MotionBlocks.select(id, layer?.id);
  timeline.api.schedule();
  if (layer) drag(timeline, event, id, layer);
}

function bar({ blk: motion, t0, t1 }: BlockRowItem, layer: Layer, pixelsPerSecond: number): HTMLElement {
  const { id, name = "Động tác", open, s = 1 } = motion;
  const selected = App.state.selBlock?.id === id;
  const span = `${(t1 - t0).toFixed(2)} s • tốc độ ${s}× • cường độ ${MotionBlocks.pct(motion)} %`;
  const fold = open ? "Thu gọn / gom lại keyframe" : "Xổ keyframe động tác";
  const regroup = { class: "mblk-regroup", type: "button", title: "Gom keyframe về lại thành khối động tác" };
  return h(
    "div",
    {
      class: `mblk${open ? " open" : ""}${selected ? " sel" : ""}`,
      title: `${name} • ${span}\n${HELP_TEXT}`,
      dataset: { mb: id, layer: layer.id },
      style: {
        left: `${t0 * pixelsPerSecond}px`,
        width: `${Math.max(MIN_BAR_WIDTH_PX, (t1 - t0) * pixelsPerSecond)}px`,
      },
    },
    h(
      "button",
      {
        class: `mblk-twirl${open ? " on" : ""}`,
        type: "button",
        title: fold,
        "aria-label": fold,
        dataset: { role: "mblk-twirl", open: open ? "1" : "0" },
      },
      iconEl("chevron", 11),
    ),
    h("span", { class: "mblk-name" }, name),
    open && h("button", { ...regroup, dataset: { role: "mblk-regroup" } }, "Gom lại"),
  );
}

function lane(
  { tl: timeline, layer, pps: pixelsPerSecond, trackWidth }: ClipLaneContext,
  tier: number,
  items: BlockRowItem[],
): Lane {
  return {
    key: `blocks ${layer.id} ${tier}`,
    make() {
      const row = h("div", {
        class: "tl-row prop mblk-lane",
        dataset: { layer: layer.id, lane: String(tier) },
      });
      row.addEventListener("pointerdown", (event) => press(timeline, event, layer.id));
      return row;
    },
    fill(row) {
      const label = tier ? `Động tác (${tier + 1})` : "Động tác";
      const track = h("div", { class: "tl-track", style: { width: `${trackWidth}px` } });
      track.append(...items.map((item) => bar(item, layer, pixelsPerSecond)));
      row.replaceChildren(h("div", { class: "tl-head" }, h("span", { class: "tl-name" }, label)), track);
    },
  };
}

clipLanes.add({
  id: "motion-blocks",
  order: 10,
  lanes(context) {
    const items = MotionBlocks.forRow(context.layer, indexOf(context.tl));
    const tiers = Math.max(0, ...items.map(({ tier }) => tier + 1));
    return Array.from({ length: tiers }, (_, tier) =>
      lane(
        context,
        tier,
        items.filter((item) => item.tier === tier),
      ),
    );
  },
});
