import { App } from "../../../core/app";
import type { PressOwner, ToolEvent } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { presses } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { pick, pickLayers } from "../../../shell/commands/targets";
import { editable, now } from "../../../tools/edited-layers";
import { isSecondPress } from "../../../tools/select";
import { ShapeXf } from "../shape-transform-api";
import { groupOf } from "./box";
import { dragGroup } from "./drag";

const CURSORS = { anchor: "crosshair", rot: "grab", scale: "nwse-resize", scale1: "nwse-resize" };

/** Returns the id of the layer's group that lies under the pointer. */
function groupAt(layer: Layer, { x, y }: ToolEvent): string | null {
  const local = Renderer.toLocal(layer, now(), x, y);
  return App.Shape?.hitGroup(layer, now(), local.x, local.y) ?? null;
}

/**
 * The user can select a single group of paths in a shape layer. Returns the shape layer with the selected group.
 * Returns null if no group is selected, if the layer or the group no longer exists or is no longer selected, or if the
 * layer is locked or hidden.
 */
export function chosenLayer(): Layer | null {
  const { lid, gid } = ShapeXf.state;
  const [id, other] = App.state.selection;
  const layer = id === lid && !other ? App.getLayer(lid) : null;
  return editable(layer) && groupOf(layer, gid) ? layer : null;
}

/**
 * Drags the selected group, even where another layer covers it. A press without movement selects the covering layer.
 * If nothing covers the group, a double press (`isDoublePress`) starts the editing of its vertices.
 */
function moveDrag(event: ToolEvent, layer: Layer, isDoublePress: boolean): PressOwner {
  const box = ShapeXf.geo(event.viewer);
  const above = Renderer.hitTest(event.x, event.y, now());
  const covered = above && above !== layer && !App.state.lockSel;
  if (covered) isSecondPress(above, event);
  const selectByTap = () => {
    if (covered) pickLayers([above.id]);
    else if (isDoublePress) ShapeXf.enterVertex();
  };
  return box ? dragGroup(event, box, { kind: "move" }, selectByTap) : { up: selectByTap };
}

/**
 * Whether this press completes a double click on a group of a shape layer. After a double click, the user can edit
 * the vertices of the group.
 */
const isDouble = (layer: Layer, group: string, { sx, sy }: ToolEvent) =>
  util.isDouble(`sxf${layer.id}${group}`, sx, sy);

/**
 * Handles a press while the user edits the vertices of a shape group. A press on the group itself has no effect, but
 * the editing goes on, so an empty object is returned. For a press outside the group, returns null, and the caller
 * ends the editing.
 */
function pressVertices(layer: Layer, event: ToolEvent): PressOwner | null {
  return App.Masks?.edit.press(event) ?? (groupAt(layer, event) === ShapeXf.state.gid ? {} : null);
}

function pressChosen(layer: Layer, event: ToolEvent): PressOwner | null {
  const box = ShapeXf.geo(event.viewer);
  const handle = box && ShapeXf.hitHandle(box, event);
  if (handle) return dragGroup(event, box, handle);
  const group = box && groupAt(layer, event);
  if (!group) return null;
  const isSameGroup = group === ShapeXf.state.gid;
  const isDoublePress = isDouble(layer, group, event) && isSameGroup;
  if (!isSameGroup) ShapeXf.select(layer.id, group);
  pick("shape-group");
  return moveDrag(event, layer, isDoublePress);
}

/** Whether the select tool moves the selected layers, wherever on the picture the drag begins. */
const movesSelection = (): boolean => App.state.selection.length > (App.state.lockSel ? 0 : 1);

/**
 * Handles a press on a shape layer with several groups: selects the group under the pointer. If the press hits a
 * visible vertex of a path, the vertex is edited instead.
 */
function pressUnselectedGroup(event: ToolEvent): PressOwner | null {
  if (App.Masks?.edit.holds(event)) return null;
  const layer = Renderer.hitTest(event.x, event.y, now());
  if (!editable(layer) || movesSelection() || (App.Shape?.groupList(layer).length ?? 0) < 2) return null;
  const group = groupAt(layer, event);
  if (!group) return null;
  // This remembers the press, so that the next one can complete a double click.
  isDouble(layer, group, event);
  ShapeXf.select(layer.id, group);
  pick("shape-group");
  return moveDrag(event, layer, false);
}

presses.add({
  id: "shape-group",
  order: 30,
  tools: ["select"],

  press(event) {
    if (event.button > 0) return null;
    const layer = chosenLayer();
    const { vtx } = ShapeXf.state;
    // With Ctrl, a press selects or deselects whole layers, which isn't done here. `vtx` tells whether the user is
    // editing the vertices of a shape group.
    if (event.ctrl && layer && !vtx) return null;
    const owner = layer && (vtx ? pressVertices(layer, event) : pressChosen(layer, event));
    if (owner) return owner;
    ShapeXf.clear();
    return event.ctrl || event.shift ? null : pressUnselectedGroup(event);
  },

  hover(event) {
    const box = chosenLayer() && !ShapeXf.state.vtx ? ShapeXf.geo(event.viewer) : null;
    const handle = box && ShapeXf.hitHandle(box, event);
    if (handle) event.viewer.setCursor(CURSORS[handle.kind]);
    return Boolean(handle);
  },
});
