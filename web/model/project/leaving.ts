/**
 * A layer can be moved by a parent layer, by the bone of a skeleton (`frameSources`) or by a path (`placeSources`).
 * This code calls them the layer's carriers. The functions here keep a layer in place, or moving as before, when it
 * loses a carrier: the layer is detached, the carrier is deleted, or one of them moves to another composition.
 */

import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { withoutAutoKey } from "../anim/auto-key";
import { placeMoment } from "../moment";
import { Tracks } from "../tracks/api";
import { frameSources, Project, placeSources } from "./api";
import { keepInPlace } from "./hanging";
import { dropInherited } from "./inherited";
import { framesPerLayer } from "./parents-motion";

/** Maximum number of frames for which a layer's movement is recorded when copying. More would make copying slow. */
const MAX_COPIED_FRAMES = 2000;

/**
 * Returns the function that moves a copy of the layer to where the layer was visible. The clipboard keeps the
 * returned function, even after the project was closed. It is created here, for one layer at a time, so that it
 * doesn't keep the other copied layers in memory.
 */
function rememberPlace(layer: Layer, maxFrames: number): (copy: Layer) => void {
  const sources = [...frameSources, ...placeSources].filter((source) => source.holds(layer));
  const settle = keepInPlace(layer, placeMoment(layer), { maxFrames, whole: true });
  return (copy) => {
    const lost = sources.filter((source) => !source.holds(copy));
    if (!lost.length && (copy.parent || !layer.parent)) return;
    for (const source of lost) source.release(copy);
    withoutAutoKey(() => settle(copy));
  };
}

const stayAsCopied = () => {};

/**
 * Call this before layers are copied to another composition, which may not contain their parents, bones or paths.
 * Call each returned function with the copy of the layer. The function moves the copy to where the original was
 * visible.
 */
export function rememberPlaces(layers: readonly Layer[]): ((copy: Layer) => void)[] {
  const isNotCopied = (carrier: Layer | null) => carrier !== null && !layers.includes(carrier);
  const mayLoseCarrier = (layer: Layer) =>
    isNotCopied(App.getLayer(layer.parent)) ||
    frameSources.sorted().some((source) => isNotCopied(source.carrier(layer))) ||
    placeSources.sorted().some((source) => source.holds(layer));
  const losing = new Set(layers.filter(mayLoseCarrier));
  const maxFrames = Math.ceil(MAX_COPIED_FRAMES / losing.size);
  return layers.map((layer) => (losing.has(layer) ? rememberPlace(layer, maxFrames) : stayAsCopied));
}

/**
 * Call this before the layers with the ids `gone` are deleted. If one of them is a skeleton, the layers attached to
 * its bones would jump. Call the returned function after the deletion: it keeps these layers in place.
 */
export function rememberCarried(layers: readonly Layer[], gone: ReadonlySet<string>, t: number): () => void {
  const carried = layers
    .filter(({ parent }) => !parent)
    .filter((layer) => {
      const carrier = frameSources.first((source) => source.matrix(layer, t) && source.carrier(layer));
      return carrier && gone.has(carrier.id);
    });
  const settlers = carried.map((layer) => keepInPlace(layer, t));
  return () =>
    withoutAutoKey(() => {
      for (const settle of settlers) settle();
    });
}

/**
 * Removes the parents of layers. With `motion`, the layers go on moving as before; otherwise they only stay in place.
 * If the parent was set for a whole timeline row, all clips of the row lose it. Layers that are attached to bones
 * stay attached.
 */
export function freeFromParents(layers: readonly Layer[], { motion = false } = {}): void {
  const rows = new Set(layers.map(({ row }) => row).filter((row) => row && Tracks.meta(row)?.parent));
  const freed = new Set([...layers, ...[...rows].flatMap((row) => Tracks.clipsOf(row!))]);
  const options = { maxFrames: motion ? framesPerLayer(freed.size) : 0 };
  const settlers = [...freed].map((layer) => keepInPlace(layer, placeMoment(layer), options));
  for (const row of rows) Tracks.setRowParent(row!, null, false);
  for (const layer of freed) if (layer.parent) Project.setParent(layer, null, false);
  for (const settle of settlers) settle();
}

interface LeaveOptions {
  /**
   * Whether the layer must be detached from `carrier`, which is its parent or the owner of its bone; default: always.
   */
  mustDetach?(layer: Layer, carrier: Layer): boolean;
  /**
   * Whether the layer keeps the movement of its former parents, bones and paths. If false, only its place at time `t`
   * stays.
   */
  motion?: boolean;
  /**
   * Time in seconds at which the picture must stay exactly in place when the layer is detached. At other times, there
   * may be small differences. Default: the playhead's time, if the layer is visible then.
   */
  t?: number;
}

/**
 * Detaches layers from those parents and bones for which `mustDetach` returns true; by default from all. With `motion`,
 * the layers go on moving as before. If a parent was set for a whole timeline row, this setting is removed too.
 */
export function leaveCarriers(
  layers: readonly Layer[],
  { mustDetach = () => true, motion = true, t }: LeaveOptions = {},
): void {
  const leaving = layers.flatMap((layer) => {
    const parent = App.getLayer(layer.parent);
    const isOrphan = Boolean(parent && mustDetach(layer, parent));
    const sources = frameSources.sorted().filter((source) => {
      const carrier = source.carrier(layer);
      return carrier && mustDetach(layer, carrier);
    });
    const isLeaving = isOrphan || sources.length > 0 || (!motion && layer.inherited);
    return isLeaving ? [{ layer, isOrphan, sources }] : [];
  });
  const options = { maxFrames: motion ? framesPerLayer(leaving.length) : 0, whole: true };
  for (const { layer, isOrphan, sources } of leaving) {
    const settle = keepInPlace(layer, t ?? placeMoment(layer), options);
    if (!motion) dropInherited(layer);
    if (isOrphan) {
      layer.parent = null;
      if (layer.row) Tracks._setMeta(layer.row, "parent", null);
    }
    for (const source of sources) source.release(layer);
    settle();
  }
}
