import { App } from "../../core/app";
import type { DragBreak, ToolEvent } from "../../core/defs";
import { invMat, plus, transformDirection } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { Anim } from "../../model/anim/api";
import { History } from "../../model/history/api";
import { outermostFor } from "../../model/project/carriers";
import { pickLayers } from "../../shell/commands/targets";
import { draggedLayers } from "../dragged-layers";
import {
  countLabel,
  editableSelection,
  endMove,
  leadersOf,
  movedOnCanvas,
  now,
  pair,
} from "../edited-layers";
import { MAX_CLICK_PX } from "../grip";
import { watchOverruled } from "../overruled";
import { TurnMeter, turnAll, turning } from "../turning";
import type { HandleHit } from "./handles";

export interface Drag {
  move(event: ToolEvent): void;
  /** Ends the drag and its undo step. `why` is set if the pointer wasn't released normally. */
  end(why?: DragBreak): void;
}

interface Moving {
  layer: Layer;
  startPosition: [number, number];
  inverse: Matrix;
}

/**
 * Starts a drag that moves layers with the pointer. If a layer always follows another layer, the other layer is moved
 * instead (`leadersOf`). Layers whose parent is also moved are left out, because they move along with it.
 *
 * `selectionAfterClick`: the selection after a press without movement: a layer id, null to deselect all layers, or
 * undefined to keep the selection.
 */
export function moveDrag(start: ToolEvent, layers: Layer[], selectionAfterClick?: string | null): Drag {
  const tx = History.begin("Di chuyển lớp");
  const movable = draggedLayers(layers, "pos", leadersOf);
  const tellOverruled = watchOverruled(movable, ["pos"], [now()], "không dời theo tay kéo");
  const items: Moving[] = movable.map((layer) => ({
    layer,
    startPosition: [...pair(layer, "pos")],
    inverse: invMat(Renderer.parentMatrix(layer, now())),
  }));
  let moved = false;
  return {
    move(event) {
      let [dx, dy] = [event.x - start.x, event.y - start.y];
      moved ||= Math.hypot(dx, dy) * App.Viewer.zoom >= MAX_CLICK_PX;
      if (!moved) return;
      if (event.shift) {
        if (Math.abs(dx) > Math.abs(dy)) dy = 0;
        else dx = 0;
      }
      for (const { layer, startPosition, inverse } of items) {
        const position = plus(startPosition, transformDirection(inverse, [dx, dy]));
        Anim.setValue(layer, "pos", position, now());
      }
      movedOnCanvas();
    },
    end(why) {
      if (!why && moved) tellOverruled();
      endMove(tx, why);
      if (!why && !moved && selectionAfterClick !== undefined)
        pickLayers(selectionAfterClick ? [selectionAfterClick] : []);
    },
  };
}

/**
 * Starts a drag of a layer's corner or rotation handle, which scales or rotates all selected layers, each around its
 * own anchor point.
 */
export function handleDrag(start: ToolEvent, { layer: dragged, mode }: HandleHit): Drag {
  const [prop, unmoved] =
    mode === "rot" ? (["rotation", "không xoay"] as const) : (["scale", "không đổi cỡ"] as const);
  const chosen = editableSelection();
  const layers = draggedLayers(chosen, prop);
  // The layer with the dragged handle may move along with another selected layer (`main`), as a hand with its arm. Then
  // only `main` is scaled or rotated, so the drag is measured from the anchor point of `main`. Otherwise the handle
  // wouldn't stay below the pointer.
  const main = outermostFor(dragged, chosen, now());
  const tellOverruled = watchOverruled(layers, [prop], [now()], `${unmoved} theo tay kéo`);
  const tx = History.begin(countLabel(mode === "rot" ? "Xoay" : "Đổi tỉ lệ", chosen.length));
  const center = Renderer.anchorWorld(main, now());
  const distance = (event: ToolEvent) => Math.hypot(event.x - center.x, event.y - center.y);
  const startDistance = Math.max(1, distance(start));
  const meter = new TurnMeter(center, start);
  const turns = layers.map(turning);
  const scales = layers.map((layer) => [...pair(layer, "scale")]);
  const mainTurn = turns.find((item) => item.layer === main) ?? turns[0];
  return {
    move(event) {
      if (mode === "rot") turnAll(turns, mainTurn, meter.move(event), event.shift ? 15 : 0);
      else {
        const factor = distance(event) / startDistance;
        layers.forEach((layer, i) => {
          Anim.setValue(layer, "scale", [scales[i][0] * factor, scales[i][1] * factor], now());
        });
      }
      movedOnCanvas();
    },
    end(why) {
      if (!why) tellOverruled();
      endMove(tx, why);
    },
  };
}
