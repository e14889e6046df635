import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { MAX_DEPTH } from "../../model/project/within";
import { type DrawScope, Renderer, type RendererApi } from "./api";

/**
 * Describes what is being drawn at the moment, and for what purpose. These are the values while nothing is being drawn.
 * `_depth` and `_mdepth` count nested compositions and nested mattes. `isPiece`: only a part of the frame is drawn.
 * `isBrief`: the frame is seen only for a moment. `DrawScope` tells more about each field.
 */
export const scope = {
  _depth: 0,
  compStack: [],
  _mdepth: 0,
  purpose: "whole",
  isPiece: false,
  isMoving: false,
  isBrief: false,
  plan: null,

  within<T>(change: Partial<DrawScope>, work: () => T): T {
    const { cur, _depth, compStack, _mdepth, purpose, isPiece, isMoving, isBrief, plan } = Renderer;
    Object.assign(Renderer, change);
    try {
      return work();
    } finally {
      Object.assign(Renderer, { cur, _depth, compStack, _mdepth, purpose, isPiece, isMoving, isBrief, plan });
    }
  },

  nest<T>(layer: Layer, compId: string, work: () => T): T | null {
    const { _depth, compStack } = Renderer;
    if (_depth >= MAX_DEPTH) return null;
    return Renderer.within({ _depth: _depth + 1, compStack: [...compStack, { layer, compId }] }, work);
  },

  curLayers(): Layer[] {
    return Renderer.cur?.layers ?? App.project.layers;
  },

  curComp(): Composition {
    return Renderer.cur?.comp ?? App.project.comp;
  },
} satisfies Partial<RendererApi>;
