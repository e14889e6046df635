import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { Shape, type ShapeGroupEntry, type ShapeToolStyle } from "../shape-layer-api";

const STEPS: Record<keyof ShapeToolStyle, string> = {
  fillOn: "Bật/tắt tô màu",
  fill: "Màu tô",
  strokeOn: "Bật/tắt viền",
  stroke: "Màu viền",
  width: "Độ dày viền",
};

/**
 * Returns the group that is selected in the viewer, otherwise the one whose path is being edited, otherwise the
 * topmost.
 */
function chosenGroup(layer: Layer): ShapeGroupEntry | undefined {
  const groups = Shape.groupList(layer);
  const { lid, gid } = App.ShapeXf?.state ?? {};
  const path = App.Masks?.getActive(layer);
  const editedGroupId = path && Shape.groupOfPath(layer, path)?.id;
  const byId = (id: string | null | undefined) => groups.find((group) => group.id === id);
  return (lid === layer.id ? byId(gid) : undefined) ?? byId(editedGroupId) ?? groups.at(-1);
}

function put(layer: Layer, { fill, stroke, prop }: ShapeGroupEntry, look: Partial<ShapeToolStyle>): void {
  if (look.fillOn !== undefined) fill.on = look.fillOn;
  if (look.fill) fill.color = look.fill;
  if (look.strokeOn !== undefined) stroke.on = look.strokeOn;
  if (look.stroke) stroke.color = look.stroke;
  if (look.width) Anim.setValue(layer, prop("strokeWidth"), look.width, App.state.time);
}

/**
 * Applies a colour or width that the user has chosen in the toolbar to the selected shapes and to shapes drawn later.
 */
export function applyLook<K extends keyof ShapeToolStyle>(field: K, value: ShapeToolStyle[K]): void {
  Shape.setToolStyle({ [field]: value });
  const selected = () => App.getSelectedLayers().filter(({ type, locked }) => type === "shape" && !locked);
  if (!selected().length) return;
  const look = { [field]: Shape.toolStyle()[field] };
  App.edit(
    STEPS[field],
    () => {
      for (const layer of selected()) {
        const group = chosenGroup(layer);
        if (group) put(layer, group, look);
      }
    },
    { coalesce: `shape-look:${field}`, change: {} },
  );
}
