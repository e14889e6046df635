import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Tracks } from "../../../model/tracks/api";

/** The drawings that will be merged, and how they must be painted. */
export interface Originals {
  /** The drawings from bottom to top. */
  layers: readonly Layer[];
  /** Copies of the drawings that look as they must be painted, in the same order. */
  looks: readonly Layer[];
  /** The layers of the composition, with these copies in place of the drawings. */
  all: Layer[];
  /** The matte that all drawings share. The merged drawing gets it too. */
  matte: Layer["matte"];
}

/** Returns the layer's highest opacity. What is just fading in or out must not stay pale or invisible for good. */
const fullOpacity = ({ opacity, keys }: Layer): number =>
  keys["opacity"]?.length ? Math.max(...keys["opacity"].map(({ v }) => Number(v))) : opacity;

function matteOfAll([first, ...others]: readonly Layer[]): Layer["matte"] {
  const matte = first?.matte;
  const isSame = (layer: Layer) => layer.matte?.src === matte?.src && layer.matte?.mode === matte?.mode;
  return matte && others.every(isSame) ? util.clone(matte) : undefined;
}

/** Whether the matte is there at time `t`. Otherwise, the drawing would be merged without any of its paint. */
function isCutOut(layer: Layer, t: number): boolean {
  const { comp, layers } = App.project;
  const source = layer.matte && Renderer.matteSource(comp, layers, layer, t);
  return Boolean(source && Renderer.isActive(source, t));
}

/** Returns the adjustment layers that change only chosen layers, with some of the drawings among these. */
function adjustmentsOf(layers: readonly Layer[]): Layer[] {
  const { AdjLayer } = App;
  const isMeant = (one: Layer) => layers.some(({ id }) => AdjLayer?.targets(one).includes(id));
  return App.project.layers.filter((one) => AdjLayer?.mode(one) === "sel" && isMeant(one));
}

/** Whether the adjustment layer was chosen for all drawings, so that it can go on changing the merged one. */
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
    matte: !matte && isCutOut(layer, t) ? layer.matte : undefined,
    // Without `wb`, the whole drawing is merged, even if an animated hand has drawn only a part of it at this time.
    wb: undefined,
  }));
  const lasting = adjustmentsOf(layers).filter((one) => isForAll(one, layers));
  const all = App.project.layers
    .filter((layer) => !lasting.includes(layer))
    .map((layer) => looks[layers.indexOf(layer)] ?? layer);
  return { layers, looks, all, matte };
}

/** The merged drawing contains the effect of adjustment layers that were only meant for some of the drawings. */
export function leaveAdjustments(layers: readonly Layer[]): void {
  for (const one of adjustmentsOf(layers).filter((adjustment) => !isForAll(adjustment, layers)))
    for (const { id } of layers) App.AdjLayer!.setTarget(one, id, false);
}

/**
 * Whether the merged drawing can be on the row of the top one. A row with a matte would cut out all of its paint, also
 * that of drawings without this matte.
 */
export const fitsInto = (row: string | undefined, { matte }: Originals): boolean =>
  Boolean(matte) || !row || !Tracks.meta(row)?.matte;
