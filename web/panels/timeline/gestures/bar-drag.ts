import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { pickLayers } from "../../../shell/commands/targets";
import { type DragMode, Gestures, type TimelineView } from "../api";
import { type DragPlan, dragEdit } from "./drag-edit";
import { dragFade } from "./fade";
import { moveClips } from "./move";
import { trimClip } from "./trim";
import { trimClips } from "./trim-many";

/** Pixels that the pointer must move before a drag begins. */
const DRAG_THRESHOLD = 2;

const sides = { trimIn: "in", trimOut: "out", fadeIn: "in", fadeOut: "out" } as const;

const trims = (mode: DragMode): boolean => mode === "trimIn" || mode === "trimOut";

/** Returns the clips that the drag changes: the dragged clip, and the other selected clips if it is selected too. */
function groupOf(layer: Layer, mode: DragMode): Layer[] {
  const selected = App.getSelectedLayers();
  const alone = mode.startsWith("fade") || !selected.includes(layer);
  return alone ? [layer] : selected.filter(({ locked }) => !locked);
}

function planFor(
  tl: TimelineView,
  press: PointerEvent,
  mode: DragMode,
  layer: Layer,
  group: Layer[],
): DragPlan {
  if (mode === "move") return moveClips(tl, press, layer, group);
  const side = sides[mode];
  if (!trims(mode)) return dragFade(tl, layer, side);
  return group.length > 1 ? trimClips(tl, press, layer, group, side) : trimClip(tl, press, layer, side);
}

Gestures.startBarDrag = (tl, press, layerId, mode, isolateId, click) => {
  const layer = App.getLayer(layerId);
  if (!layer) return;
  const group = groupOf(layer, mode);
  const levelOnly = trims(mode) && group.length > 1;
  dragEdit(tl, press, {
    begins: (dx, dy) => Math.abs(dx) >= DRAG_THRESHOLD || (!levelOnly && Math.abs(dy) >= DRAG_THRESHOLD),
    plan: () => planFor(tl, press, mode, layer, group),
    click() {
      if (isolateId) {
        tl.anchor = isolateId;
        pickLayers([isolateId]);
      }
      click?.();
    },
  });
};
