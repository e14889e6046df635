/*
 * Turns the state of a layer into matrices, and uses them to map points between the layer and its
 * composition. `localMatrix` covers one layer, `parentMatrix` collects what its ancestors add, and
 * `worldMatrix` multiplies the two; the point conversions and `corners` rest on that product. In a
 * product, the right matrix applies to a point first. Parents are looked up among the layers that
 * `Renderer.curLayers` returns, so the right composition must be current during a call.
 */
import { App } from "../../core/app";
import { invMat, mulMat, type Point, pointAt } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { changesBelow } from "../../model/layer";
import { pieceAt } from "../../model/pieces";
import { frameSources } from "../../model/project/api";
import { inheritedAt } from "../../model/project/inherited";
import { Tracks } from "../../model/tracks/api";
import type { Box } from "../mesh/mesh";
import { drawStages, MASKS_ORDER, Renderer, type RendererApi } from "./api";
import { areaOnCanvas } from "./frame-box";
import { Draw } from "./stages";

/**
 * Limits the walk up the parents, so that it also ends if they form a loop that doesn't include
 * the first layer, such as A, B, C, B.
 */
const MAX_PARENTS = 40;

function overlap(a: Box, b: Box): Box | null {
  const [left, top] = [Math.max(a.left, b.left), Math.max(a.top, b.top)];
  const width = Math.min(a.left + a.width, b.left + b.width) - left;
  const height = Math.min(a.top + a.height, b.top + b.height) - top;
  // Boxes that only touch have no common area and give null. With left edges 0 and 6 and both
  // widths 10, the overlap starts at 6 and is 10 - 6 = 4 wide.
  return width > 0 && height > 0 ? { left, top, width, height } : null;
}

/** Computes transforms and parents of layers, and converts coordinates. */
export const geometry = {
  mulMat,
  invMat,

  /**
   * Returns the layer's own transform. Rotation, scale and flips are around the anchor point, which is placed at the
   * layer's position.
   */
  localMatrix(layer: Layer, t: number, state = Renderer.layerState(layer, t)): Matrix {
    const angle = (state.rot * Math.PI) / 180;
    const sx = (state.scale[0] / 100) * (layer.flipH ? -1 : 1);
    const sy = (state.scale[1] / 100) * (layer.flipV ? -1 : 1);
    const [ax, ay] = state.anchor ?? [0, 0];
    const own: Matrix = [
      Math.cos(angle) * sx,
      Math.sin(angle) * sx,
      -Math.sin(angle) * sy,
      Math.cos(angle) * sy,
      ...state.pos,
    ];
    // The anchor moves to the origin first; scaling, rotation and placing follow. With anchor (10,
    // 0), position (100, 50) and a rotation of 90°, the point (10, 0) lands on (100, 50), and (20,
    // 0) on (100, 60).
    return mulMat(own, [1, 0, 0, 1, -ax, -ay]);
  },

  /**
   * Returns the layer's parent at time `t`. If the layer's timeline row has a parent, it replaces the layer's own
   * parent.
   *
   * If the parent was cut into several clips, `pieceAt` returns the one at `t`.
   */
  parentOf(layer: Layer, t: number = App.state.time): Layer | null {
    const layers = Renderer.curLayers();
    const rowParent = layer.row && Tracks.rowParentAt(layer, t, layers, Renderer.curComp());
    const parent = rowParent || (layer.parent && layers.find((one) => one.id === layer.parent));
    if (parent) return pieceAt(parent, t, layers);
    return layer.parent ? App.findLayer(layer.parent) : null;
  },

  // Returns the layers that move this one along, nearest first and without the layer itself. The
  // walk stops at a layer that is already in the list.
  carriersOf(layer: Layer, t: number): Layer[] {
    const carriers = [layer];
    while (carriers.length <= MAX_PARENTS) {
      const topmost = carriers.at(-1)!;
      const parent = Renderer.parentOf(topmost, t);
      // A parent takes precedence. The sources are asked only if there is none, or if the layer is
      // its own parent.
      const next = parent && parent !== topmost ? parent : frameSources.first((one) => one.carrier(topmost));
      if (!next || carriers.includes(next)) break;
      carriers.push(next);
    }
    return carriers.slice(1);
  },

  parentMatrix(layer: Layer, t: number, carriedAt = t): Matrix {
    let matrix: Matrix = inheritedAt(layer, t) ?? [1, 0, 0, 1, 0, 0];
    let child = layer;
    for (let i = 0; i < MAX_PARENTS; i++) {
      const parent = Renderer.parentOf(child, t);
      if (!parent || parent === child || parent === layer) break;
      // Each ancestor is multiplied from the left, because its transform applies after those
      // collected so far. What the ancestor itself inherits comes after that, and so further left.
      matrix = mulMat(Renderer.forChildren(parent, Renderer.localMatrix(parent, t)), matrix);
      const inherited = inheritedAt(parent, t);
      if (inherited) matrix = mulMat(inherited, matrix);
      child = parent;
    }
    // `child` is now the topmost layer that was reached. Only this one is asked for a frame, at a
    // time that may differ from that of the parents.
    const frame = frameSources.first((source) => source.matrix(child, carriedAt));
    return frame ? mulMat(frame, matrix) : matrix;
  },

  worldMatrix(layer: Layer, t: number, state = Renderer.layerState(layer, t)): Matrix {
    return mulMat(Renderer.parentMatrix(layer, t), Renderer.localMatrix(layer, t, state));
  },

  childMatrix: (layer: Layer, t: number): Matrix =>
    Renderer.forChildren(layer, Renderer.worldMatrix(layer, t)),

  forChildren({ childShift }: Layer, own: Matrix): Matrix {
    return childShift ? mulMat(own, [1, 0, 0, 1, ...childShift]) : own;
  },

  anchorWorld(layer: Layer, t: number): Point {
    const state = Renderer.layerState(layer, t);
    return pointAt(Renderer.worldMatrix(layer, t, state), ...state.anchor);
  },

  toLocal(layer: Layer, t: number, x: number, y: number): Point {
    return pointAt(invMat(Renderer.worldMatrix(layer, t)), x, y);
  },

  toComp(layer: Layer, t: number, lx: number, ly: number): Point {
    return pointAt(Renderer.worldMatrix(layer, t), lx, ly);
  },

  corners(layer: Layer, t: number): Point[] {
    const { w, h, cx = 0, cy = 0 } = layer.rt.frame ?? Renderer.layerSize(layer, t);
    const world = Renderer.worldMatrix(layer, t);
    const [left, right, top, bottom] = [cx - w / 2, cx + w / 2, cy - h / 2, cy + h / 2];
    return [
      pointAt(world, left, top),
      pointAt(world, right, top),
      pointAt(world, right, bottom),
      pointAt(world, left, bottom),
    ];
  },

  // Returns the part of the canvas that the layer may paint on. `undefined` means that it can't be
  // told, null that nothing would show there; callers must keep the two apart.
  boxOn(ctx: CanvasRenderingContext2D, layer: Layer, t: number) {
    const fillsFrame = changesBelow(layer) || (App.layerType(layer)?.picture && !Renderer.isHooked(layer));
    if (!fillsFrame || !Renderer.isPlain(layer, t, MASKS_ORDER)) return undefined;
    const draw = new Draw(layer, t);
    const { a, b, c, d, e, f } = ctx.getTransform();
    const matrix = mulMat([a, b, c, d, e, f], draw.world);
    // `filled` is the area that the layer's picture covers. Don't use the frame that the user sees around the layer:
    // during an edit, the picture may be larger than this frame.
    const { filled } = draw;
    let box = filled.w && filled.h ? areaOnCanvas(ctx.canvas, matrix, filled) : null;
    for (const stage of drawStages.sorted()) {
      if (!box) break;
      // A stage without a `needed` test counts as needed. Its reach can only shrink the box.
      if (stage.reach && stage.needed?.(draw) !== false)
        box = overlap(box, stage.reach(draw, ctx.canvas, matrix));
    }
    return box;
  },
} satisfies Partial<RendererApi>;
