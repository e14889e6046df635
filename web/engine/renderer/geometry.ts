import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer, Matrix } from "../../core/records";
import { boxOf } from "../mesh/mesh";
import { type FrameSource, type Point, Renderer, type RendererApi } from "./api";

const MAX_PARENTS = 40;
const TINY = 1e-12;
const MASKS = 40;
/** A smooth edge reaches so many pixels beyond it. */
const EDGE = 1;

function apply([a, b, c, d, e, f]: Matrix, x: number, y: number): Point {
  return { x: a * x + c * y + e, y: b * x + d * y + f };
}

/** Where layers stand: matrices, parents and the way between composition and layer coordinates. */
export const geometry = {
  frames: new OrderedList<FrameSource>("Khung gốc"),

  mulMat(m: Matrix, n: Matrix): Matrix {
    return [
      m[0] * n[0] + m[2] * n[1],
      m[1] * n[0] + m[3] * n[1],
      m[0] * n[2] + m[2] * n[3],
      m[1] * n[2] + m[3] * n[3],
      m[0] * n[4] + m[2] * n[5] + m[4],
      m[1] * n[4] + m[3] * n[5] + m[5],
    ];
  },

  /** A layer scaled to nothing still gives finite numbers. */
  invMat([a, b, c, d, e, f]: Matrix): Matrix {
    let det = a * d - b * c;
    if (Math.abs(det) < TINY) det = det < 0 ? -TINY : TINY;
    const [A, B, C, D] = [d / det, -b / det, -c / det, a / det];
    return [A, B, C, D, -(A * e + C * f), -(B * e + D * f)];
  },

  /** Rotation, scale and flips act about the anchor, and the anchor lands on the position. */
  localMatrix(layer: Layer, t: number, state = Renderer.layerState(layer, t)): Matrix {
    const angle = (state.rot * Math.PI) / 180;
    const sx = (state.scale[0] / 100) * (layer.flipH ? -1 : 1);
    const sy = (state.scale[1] / 100) * (layer.flipV ? -1 : 1);
    const [ax, ay] = state.anchor ?? [0, 0];
    const a = Math.cos(angle) * sx;
    const b = Math.sin(angle) * sx;
    const c = -Math.sin(angle) * sy;
    const d = Math.cos(angle) * sy;
    return [a, b, c, d, state.pos[0] - (a * ax + c * ay), state.pos[1] - (b * ax + d * ay)];
  },

  /** The row's parent goes before the clip's own. */
  parentOf(layer: Layer, t: number = App.state.time): Layer | null {
    const layers = Renderer.curLayers();
    const clip = layer.row && App.Tracks.rowParentAt(layer, t, layers, Renderer.curComp());
    if (clip) return clip;
    if (!layer.parent) return null;
    return layers.find((one) => one.id === layer.parent) ?? App.findLayer(layer.parent);
  },

  carriersOf(layer: Layer, t: number): Layer[] {
    const carriers = [layer];
    while (carriers.length <= MAX_PARENTS) {
      const at = carriers.at(-1)!;
      const parent = Renderer.parentOf(at, t);
      const next = parent && parent !== at ? parent : Renderer.frames.first((one) => one.carrier(at));
      if (!next || carriers.includes(next)) break;
      carriers.push(next);
    }
    return carriers.slice(1);
  },

  parentMatrix(layer: Layer, t: number): Matrix {
    let matrix: Matrix = [1, 0, 0, 1, 0, 0];
    let child = layer;
    for (let i = 0; i < MAX_PARENTS; i++) {
      const parent = Renderer.parentOf(child, t);
      if (!parent || parent === child || parent === layer) break;
      matrix = Renderer.mulMat(Renderer.forChildren(parent, Renderer.localMatrix(parent, t)), matrix);
      child = parent;
    }
    const frame = Renderer.frames.first((source) => source.matrix(child, t));
    return frame ? Renderer.mulMat(frame, matrix) : matrix;
  },

  worldMatrix(layer: Layer, t: number, state = Renderer.layerState(layer, t)): Matrix {
    return Renderer.mulMat(Renderer.parentMatrix(layer, t), Renderer.localMatrix(layer, t, state));
  },

  childMatrix: (layer: Layer, t: number): Matrix =>
    Renderer.forChildren(layer, Renderer.worldMatrix(layer, t)),

  forChildren({ childShift }: Layer, own: Matrix): Matrix {
    return childShift ? Renderer.mulMat(own, [1, 0, 0, 1, ...childShift]) : own;
  },

  anchorWorld(layer: Layer, t: number): Point {
    const state = Renderer.layerState(layer, t);
    return apply(Renderer.worldMatrix(layer, t, state), ...state.anchor);
  },

  toLocal(layer: Layer, t: number, x: number, y: number): Point {
    return apply(Renderer.invMat(Renderer.worldMatrix(layer, t)), x, y);
  },

  toComp(layer: Layer, t: number, lx: number, ly: number): Point {
    return apply(Renderer.worldMatrix(layer, t), lx, ly);
  },

  corners(layer: Layer, t: number): Point[] {
    const { w, h, cx = 0, cy = 0 } = layer.rt.frame ?? Renderer.layerSize(layer, t);
    const world = Renderer.worldMatrix(layer, t);
    const [left, right, top, bottom] = [cx - w / 2, cx + w / 2, cy - h / 2, cy + h / 2];
    return [
      apply(world, left, top),
      apply(world, right, top),
      apply(world, right, bottom),
      apply(world, left, bottom),
    ];
  },

  boxOn(ctx: CanvasRenderingContext2D, layer: Layer, t: number) {
    const fillsFrame =
      layer.type === "adjustment" || (App.layerType(layer)?.picture && !Renderer.isHooked(layer));
    if (!fillsFrame || !Renderer.isPlain(layer, t, MASKS)) return undefined;
    const { a, b, c, d, e, f } = ctx.getTransform();
    const matrix = Renderer.mulMat([a, b, c, d, e, f], Renderer.worldMatrix(layer, t));
    // Not the frame that is shown during an edit: the picture may be larger.
    const { w, h, cx = 0, cy = 0, bleed = 0 } = Renderer.layerSize(layer, t);
    const places = [-1, 1].flatMap((i) =>
      [-1, 1].flatMap((k) => {
        const { x, y } = apply(matrix, cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed));
        return [x - EDGE, y - EDGE, x + EDGE, y + EDGE];
      }),
    );
    return boxOf(Float32Array.from(places), ctx.canvas);
  },
} satisfies Partial<RendererApi>;
