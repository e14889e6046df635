/*
 * Provides the tool and the command that move a layer's anchor point while its picture stays in
 * place. A press opens a history transaction and stores the layer's inverse matrix; each move
 * converts the pointer with that matrix and calls `PanBehind.setAnchor`; release and cancel both
 * finish in `endDrag`. The command uses the same method for all selected layers that can be moved.
 * The module variable `drag` is set only between press and end.
 */
import { App } from "../core/app";
import type { DragBreak, ToolEvent } from "../core/defs";
import { invMat, pointAt } from "../core/geometry";
import type { Layer, LayerSize, Matrix } from "../core/records";
import { commands, tools } from "../core/registry";
import { Renderer } from "../engine/renderer/api";
import { moveAnchor } from "../model/anchor";
import { Anim } from "../model/anim/api";
import { History, type HistoryTx } from "../model/history/api";
import { momentOf } from "../model/moment";
import { endMove, hasSize, movedOnCanvas, now, targetAt } from "./edited-layers";

const SNAP_DISTANCE_PX = 12;

/**
 * What a drag needs from its beginning to its end. It is gathered once at the press.
 */
interface AnchorDrag {
  layer: Layer;
  tx: HistoryTx;
  /**
   * Inverse transform of the layer when the drag began. During the drag, the anchor point and the position change
   * together, so the picture stays where it is.
   */
  inverse: Matrix;
  /**
   * Size and centre at the press, which give the places for snapping with Shift.
   */
  size: LayerSize;
}

let drag: AnchorDrag | null = null;

export const PanBehind = {
  /**
   * Moves the anchor point without moving the layer's picture. If the anchor point is animated, this sets a keyframe.
   */
  setAnchor(layer: Layer, anchor: [number, number], time: number): void {
    if (!Anim.hasKeys(layer, "anchor")) {
      moveAnchor(layer, anchor, time);
      return;
    }
    // All values are read before the first write, since the position's shift depends on the old
    // anchor point.
    const [ax, ay] = Anim.valueRaw(layer, "anchor", time) as number[];
    const [x, y] = Anim.valueRaw(layer, "pos", time) as number[];
    const r = ((Anim.valueRaw(layer, "rotation", time) as number) * Math.PI) / 180;
    const scale = Anim.valueRaw(layer, "scale", time) as number[];
    // The anchor point's shift in layer pixels becomes a shift of the position. Scale is in
    // percent and a flip reverses the sign: moving from 0 to 10 at scale 50 gives 5, or -5 when
    // flipped.
    const dx = ((anchor[0] - ax) * scale[0] * (layer.flipH ? -1 : 1)) / 100;
    const dy = ((anchor[1] - ay) * scale[1] * (layer.flipV ? -1 : 1)) / 100;
    Anim.setValue(layer, "anchor", [...anchor], time);
    // Turns the shift by the layer's rotation. At 90 degrees, a shift of (5, 0) adds (0, 5) to the
    // position.
    const moved = [x + Math.cos(r) * dx - Math.sin(r) * dy, y + Math.sin(r) * dx + Math.cos(r) * dy];
    Anim.setValue(layer, "pos", moved, time);
  },
};

declare module "../core/app" {
  interface Namespaces {
    PanBehind: typeof PanBehind;
  }
}
App.PanBehind = PanBehind;

const movable = (layer: Layer): boolean => !layer.locked && hasSize(layer);

/** Snaps a coordinate of the anchor point to the layer's edges or centre, if one of them is within `reach`. */
function snapped(value: number, center: number, size: number, reach: number): number {
  const places = [center - size / 2, center, center + size / 2];
  // With centre 0, size 200 and a reach of 12, the value 95 becomes 100, while 50 stays as it is.
  return places.filter((place) => Math.abs(place - value) < reach).at(-1) ?? value;
}

function move(event: ToolEvent): void {
  if (!drag) return;
  let { x, y } = pointAt(drag.inverse, event.x, event.y);
  if (event.shift) {
    const { w, h, cx = 0, cy = 0 } = drag.size;
    // Dividing by the zoom keeps the reach constant on the screen: at zoom 2 it is 6.
    const reach = SNAP_DISTANCE_PX / event.viewer.zoom;
    x = snapped(x, cx, w, reach);
    y = snapped(y, cy, h, reach);
  }
  PanBehind.setAnchor(drag.layer, [x, y], now());
  movedOnCanvas();
}

/**
 * Clears the state before finishing, so later pointer moves do nothing. Without a running drag,
 * `endMove` gets no transaction.
 */
function endDrag(why?: DragBreak): void {
  const ended = drag;
  drag = null;
  endMove(ended?.tx, why);
}

function centerAnchors(): void {
  // Locked layers and layers without a size are skipped. If none remain, no edit is started.
  const layers = App.getSelectedLayers().filter(movable);
  if (!layers.length) return;
  App.edit("Điểm neo về giữa", () => {
    // Each layer is changed at its own moment, all inside one edit.
    for (const layer of layers) PanBehind.setAnchor(layer, [0, 0], momentOf(layer));
  });
}

tools.add({
  id: "panbehind",
  label: "Điểm neo (Pan Behind)",
  icon: "anchor",
  shortcut: "Y",
  group: "basic",
  order: 15,
  cursor: "crosshair",
  hint: "Kéo để dời ĐIỂM NEO của lớp đang chọn (hình không xê dịch) • Shift: hút vào tâm/góc • Ctrl+Alt+Home: về giữa",
  onPointerDown(event) {
    if (event.button !== 0) return;
    const [layer] = targetAt(event, movable, { single: true });
    if (!layer) return;
    drag = {
      layer,
      tx: History.begin("Dời điểm neo"),
      inverse: invMat(Renderer.worldMatrix(layer, now())),
      size: Renderer.layerSize(layer),
    };
    // The anchor point jumps to the pointer at the press, even if no move follows.
    move(event);
  },
  onPointerMove: move,
  // The wrapper keeps the pointer event from being taken as the reason for a break.
  onPointerUp: () => endDrag(),
  onCancel: endDrag,
});

commands.add({
  id: "layer.anchorCenter",
  menu: ["layer", 43],
  label: "Đưa điểm neo về giữa lớp",
  shortcut: "Ctrl+Alt+Home",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["transform", 80],
  // Looks only at the selection. `centerAnchors` does the finer filtering.
  enabled: () => App.state.selection.length > 0,
  run: centerAnchors,
});
