import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Tracks } from "../../../model/tracks/api";

/** The drawings that are merged into one, and how they are painted into the merged drawing. */
export interface Originals {
  /** The drawings from bottom to top. */
  layers: readonly Layer[];
  /** Copies of the drawings, in the same order, with the opacity and the matte with which they are painted. */
  looks: readonly Layer[];
  /**
   * The layers of the composition. The copies in `looks` take the place of the original drawings. Adjustment layers
   * that will also change the merged drawing are left out.
   */
  all: Layer[];
  /** The matte of the merged drawing. It only has one if all original drawings have the same matte. */
  matte: Layer["matte"];
}

/**
 * Returns the layer's highest opacity. A drawing that is only fading in or out at the playhead would otherwise be pale
 * in the merged drawing.
 */
const fullOpacity = ({ opacity, keys }: Layer): number =>
  keys["opacity"]?.length ? Math.max(...keys["opacity"].map(({ v }) => Number(v))) : opacity;

function matteOfAll([first, ...others]: readonly Layer[]): Layer["matte"] {
  const matte = first?.matte;
  const isSame = (layer: Layer) => layer.matte?.src === matte?.src && layer.matte?.mode === matte?.mode;
  return matte && others.every(isSame) ? util.clone(matte) : undefined;
}

/**
 * Whether the layer has a matte that is visible at time `t`. A matte that isn't visible would hide the whole drawing,
 * so it is ignored.
 */
function hasVisibleMatte(layer: Layer, t: number): boolean {
  const { comp, layers } = App.project;
  const matteLayer = layer.matte && Renderer.matteSource(comp, layers, layer, t);
  return Boolean(matteLayer && Renderer.isActive(matteLayer, t));
}

/**
 * Some adjustment layers change only certain layers (mode "sel"). Returns those that change at least one of the
 * drawings in `layers`.
 */
function adjustmentsOf(layers: readonly Layer[]): Layer[] {
  const { AdjLayer } = App;
  const changesDrawing = (one: Layer) => layers.some(({ id }) => AdjLayer?.targets(one).includes(id));
  return App.project.layers.filter((one) => AdjLayer?.mode(one) === "sel" && changesDrawing(one));
}

/**
 * Whether the adjustment layer changes all drawings that are being merged (`layers`). If so, it must also change the
 * merged drawing.
 */
const isForAll = (adjustment: Layer, layers: readonly Layer[]): boolean =>
  layers.every(({ id }) => App.AdjLayer!.targets(adjustment).includes(id));

export function originalsOf(layers: readonly Layer[], t: number): Originals {
  const matte = matteOfAll(layers);
  const looks = layers.map((layer) => ({
    ...layer,
    fadeIn: 0,
    fadeOut: 0,
    opacity: fullOpacity(layer),
    keys: { ...layer.keys, opacity: [] },
    matte: !matte && hasVisibleMatte(layer, t) ? layer.matte : undefined,
    // `wb` are the settings of an animated hand that seems to draw the layer. Without them, the whole drawing is
    // merged, even if the hand has drawn only a part of it at this time.
    wb: undefined,
  }));
  const keptAdjustments = adjustmentsOf(layers).filter((one) => isForAll(one, layers));
  const all = App.project.layers
    .filter((layer) => !keptAdjustments.includes(layer))
    .map((layer) => looks[layers.indexOf(layer)] ?? layer);
  return { layers, looks, all, matte };
}

/**
 * Some adjustment layers change only some of the drawings. Removes the drawings from the targets of these adjustment
 * layers, because their effect has already been painted into the merged drawing.
 */
export function leaveAdjustments(layers: readonly Layer[]): void {
  for (const one of adjustmentsOf(layers).filter((adjustment) => !isForAll(adjustment, layers)))
    for (const { id } of layers) App.AdjLayer!.setTarget(one, id, false);
}

/**
 * Whether a drawing that was merged from several others (the originals) can be placed on the timeline row `row`, which
 * contains the topmost original. If this row has a matte that only some of the originals had, the matte would also cut
 * out the paint of the others.
 */
export const fitsInto = (row: string | undefined, { matte }: Originals): boolean =>
  Boolean(matte) || !row || !Tracks.meta(row)?.matte;
