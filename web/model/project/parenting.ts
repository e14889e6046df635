import { App } from "../../core/app";
import { invMat } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { placeMoment } from "../moment";
import { isPiece } from "../pieces";
import { Tracks } from "../tracks/api";
import { frameSources, Project, type ProjectApi } from "./api";
import { keepInPlace } from "./hanging";
import { isFlat, placeThrough, shownPlace } from "./standing";

const MAX_CHAIN = 100;

/**
 * Converts the layer's own position, scale and rotation from composition coordinates to those of its parent (or
 * bone).
 */
export function settleInParent(layer: Layer, t: number): void {
  const { carriersOf, parentMatrix } = App.Renderer;
  const frame = carriersOf(layer, t).length && parentMatrix(layer, t);
  if (!frame || isFlat(frame)) return;
  const { pos, scale, rotation } = placeThrough(invMat(frame), shownPlace(layer, t));
  Object.assign(layer, { pos, scale, rotation: rotation[0] });
}

/**
 * Runs `work` while the parent of the layer's row is ignored. That parent would otherwise take precedence over the
 * layer's own.
 */
function withoutRowParent<T>(layer: Layer, work: () => T): T {
  const meta = Tracks.metaOf(layer);
  const rowParent = meta?.parent;
  if (!rowParent) return work();
  delete meta.parent;
  try {
    return work();
  } finally {
    meta.parent = rowParent;
  }
}

/** Returns the layer that moves `layer`: its parent, or the skeleton to whose bone `layer` is attached. */
const nextCarrier = (layer: Layer): Layer | null =>
  App.getLayer(layer.parent) ?? frameSources.first((source) => source.carrier(layer)) ?? null;

export const parenting = {
  canParent(child: Layer, parent: Layer | null): boolean {
    if (!parent) return true;
    const { layers } = App.project;
    if (child === parent || !layers.includes(child) || !layers.includes(parent)) return false;
    let ancestor: Layer | null = parent;
    for (let step = 0; ancestor && step < MAX_CHAIN; step++) {
      // `ancestor` moves the new parent. If `ancestor` is the child itself, or another part of the same cut clip,
      // parent and child would move each other in a loop.
      if (isPiece(ancestor, child)) return false;
      ancestor = nextCarrier(ancestor);
    }
    return true;
  },

  setParent(child: Layer, parent: Layer | null, compensate = true): boolean {
    if (!Project.canParent(child, parent)) return false;
    const settle = compensate && keepInPlace(child, placeMoment(child, parent));
    const id = parent?.id ?? null;
    if ((child.parent ?? null) !== id) child.parent = id;
    if (settle) withoutRowParent(child, settle);
    return true;
  },

  childrenOf(layer: Layer): Layer[] {
    return App.project.layers.filter((one) => one.parent === layer.id);
  },
} satisfies Partial<ProjectApi>;
