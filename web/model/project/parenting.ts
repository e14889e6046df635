import { App } from "../../core/app";
import { invMat } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi } from "./api";
import { momentFor } from "./carriers";
import { hold } from "./hanging";
import { isFlat, placeThrough, shownPlace } from "./standing";

const MAX_CHAIN = 100;

/** Puts a layer whose own values were chosen for the composition at that place under what it hangs on. */
export function settleInParent(layer: Layer, t: number): void {
  const { carriersOf, parentMatrix } = App.Renderer;
  const frame = carriersOf(layer, t).length && parentMatrix(layer, t);
  if (!frame || isFlat(frame)) return;
  const { pos, scale, rotation } = placeThrough(invMat(frame), shownPlace(layer, t));
  Object.assign(layer, { pos, scale, rotation: rotation[0] });
}

/** Runs the work as if the layer's row had no parent: that goes before the layer's own. */
function besideRow<T>(layer: Layer, work: () => T): T {
  const meta = Tracks.metaOf(layer);
  const row = meta?.parent;
  if (!row) return work();
  delete meta.parent;
  try {
    return work();
  } finally {
    meta.parent = row;
  }
}

export const parenting = {
  canParent(child: Layer, parent: Layer | null): boolean {
    if (!parent) return true;
    const { layers } = App.project;
    if (child === parent || !layers.includes(child) || !layers.includes(parent)) return false;
    let at: Layer | null = parent;
    for (let step = 0; at && step < MAX_CHAIN; step++) {
      if (at.parent === child.id) return false;
      at = at.parent ? App.getLayer(at.parent) : null;
    }
    return true;
  },

  setParent(child: Layer, parent: Layer | null, compensate = true): boolean {
    if (!Project.canParent(child, parent)) return false;
    const settle = compensate && hold(child, momentFor(child, parent));
    const id = parent?.id ?? null;
    if ((child.parent ?? null) !== id) child.parent = id;
    if (settle) besideRow(child, settle);
    return true;
  },

  childrenOf(layer: Layer): Layer[] {
    return App.project.layers.filter((one) => one.parent === layer.id);
  },
} satisfies Partial<ProjectApi>;
