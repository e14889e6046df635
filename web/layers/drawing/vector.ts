import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { Renderer } from "../../engine/renderer/api";
import { newLayer } from "../../model/layer";
import { Project } from "../../model/project/api";
import { isFigurePart } from "../../model/project/figure-parts";
import { requiredLayerIds } from "../../model/refs";
import { Draw, frameFollowers } from "./api";
import { multiplyKeys, times } from "./frame";

/**
 * Layer fields that don't prevent the layer's picture from getting more pixels: they don't depend on the number of
 * pixels, or `enlargePicture` adapts them.
 */
const ALLOWED_FIELDS = [
  ...Object.keys(newLayer("", "", "", [0, 0])),
  ...["row", "parent", "matte", "flipH", "flipV", "shy", "labelColor", "alphaLock"],
  ...["pieceOf", "origin", "uncut", "hasOwnName", "figurePart", "libId", "expr"],
];

interface Sides {
  w: number;
  h: number;
}

const isVector = ({ data }: Layer): boolean =>
  Boolean(Media.get(data.mediaId)?.file?.type.toLowerCase().includes("svg"));

const KEY_FIELDS = new Set(["id", "t", "v", "smooth", "interp", "mo"]);
/** Names that expressions use for sizes and places in the layer's picture. */
const MEASURES = /anchor|scale|width|height|transform|sourceRect|(to|from)(Comp|World)/;

/**
 * Whether the values of some properties can be changed without side effects. The layer must have only known fields, no
 * expression may calculate or read these values, and no other feature may have added its own data to their keyframes,
 * as quick effects and motions do.
 */
function hasAdaptableValues(
  layer: Layer,
  fields: ReadonlySet<string>,
  changes: (prop: string) => boolean,
): boolean {
  const keys = Object.keys(layer.keys).flatMap((prop) => (changes(prop) ? layer.keys[prop]! : []));
  const expressions = Object.entries(layer.expr ?? {});
  return (
    Object.entries(layer).every(([field, value]) => value === undefined || fields.has(field)) &&
    expressions.every(([prop, { text = "" }]) => !changes(prop) && !MEASURES.test(text)) &&
    keys.every((key) => Object.keys(key).every((field) => KEY_FIELDS.has(field)))
  );
}

/** Properties that don't depend on the size of the layer's own picture. */
const INDEPENDENT = ["pos", "rotation", "opacity"];
const PLACE = ["pos", "scale"] as const;
const isPlace = (prop: string): boolean => prop === "pos" || prop === "scale";

/**
 * Positions and scales of a layer's children are measured in pixels of the layer's picture. If the picture is enlarged,
 * they must be multiplied by the same factor. Returns these children, or null if something else depends on the number
 * of pixels, such as an expression.
 */
function adaptableChildren(layer: Layer): Layer[] | null {
  const adaptedFields = frameFollowers.sorted().flatMap(({ fields = [] }) => fields);
  const fields = new Set([...ALLOWED_FIELDS, ...adaptedFields]);
  if (!hasAdaptableValues(layer, fields, (prop) => !INDEPENDENT.includes(prop))) return null;
  const all = Project.allLayers();
  const pieces = all.filter((other) => other === layer || (layer.pieceOf && other.pieceOf === layer.pieceOf));
  const refersToLayer = (other: Layer) => pieces.some(({ id }) => requiredLayerIds(other).has(id));
  const children = all.filter(({ parent }) => pieces.some(({ id }) => id === parent));
  // The parts of a cut clip have the same children, but only the picture of one part is enlarged, so the children would
  // no longer match the others. And the saved motions of a character contain positions relative to its body parts,
  // which can't be multiplied.
  if (children.length && (pieces.length > 1 || isFigurePart(layer))) return null;
  // Other layers may only refer to this one as their parent or matte. Children are adapted, and a matte may have any
  // number of pixels.
  const isUnaffected = (other: Layer) => !refersToLayer({ ...other, parent: null, matte: null });
  return all.every(isUnaffected) && children.every((child) => hasAdaptableValues(child, fields, isPlace))
    ? children
    : null;
}

function multiplyPlace(child: Layer, factor: number): void {
  for (const prop of PLACE) {
    child[prop] = times(child[prop], factor);
    multiplyKeys(child, prop, factor);
  }
}

function shownScale(layer: Layer, t: number): number {
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  return Math.max(Math.hypot(a, b), Math.hypot(c, d));
}

/**
 * Returns the scale at which the layer is shown at time `t`, or a larger one that it reaches with its keyframes. A
 * bitmap can't have more than `Draw.MAX_SIDE` pixels on a side, so a drawing with finer pixels covers a smaller area.
 * The scale is limited, so that this area can still contain the whole composition, even if the layer is rotated.
 */
function neededScale(layer: Layer, t: number): number {
  const now = shownScale(layer, t);
  const { width, height } = App.project.comp;
  const limit = Math.max(1, Draw.MAX_SIDE / Math.hypot(width, height)) * now;
  const later = (layer.keys["scale"] ?? []).map((key) => shownScale(layer, key.t));
  return Math.min(limit, Math.max(now, ...later));
}

/**
 * Returns the factor by which the picture of a vector graphic must be enlarged to match the size at which it is
 * shown. Also returns the layer's children, whose places must then be adapted. Returns null if the picture needn't or
 * can't be enlarged.
 */
function enlargement(layer: Layer, { w, h }: Sides, t: number): { factor: number; children: Layer[] } | null {
  const children = isVector(layer) ? adaptableChildren(layer) : null;
  if (!children) return null;
  const factor = Math.min(neededScale(layer, t), Draw.MAX_SIDE / Math.max(w, h));
  return factor > 1 ? { factor, children } : null;
}

function enlarge(layer: Layer, factor: number): void {
  frameFollowers.each((follower) => follower.enlarge?.(layer, factor));
  layer.scale = times(layer.scale, 1 / factor);
  multiplyKeys(layer, "scale", 1 / factor);
}

/**
 * Enlarges the picture of a vector graphic to the size at which it is shown, and reduces the layer's scale to match. A
 * drawing in the graphic's original size would look coarse. Must run inside an edit, before the layer becomes a
 * drawing. Returns the factor by which the picture must be enlarged, at least 1.
 */
export function enlargePicture(layer: Layer, size: Sides, t: number): number {
  const { factor, children } = enlargement(layer, size, t) ?? { factor: 1, children: [] };
  if (factor > 1) enlarge(layer, factor);
  for (const child of children) multiplyPlace(child, factor);
  return factor;
}

/**
 * Enlarges the picture of a vector graphic to the size at which it is shown, but only in a copy of the layer. Returns
 * the copy and the factor; null if the picture needn't or can't be enlarged.
 */
export function enlargedCopy(layer: Layer, size: Sides, t: number): { copy: Layer; factor: number } | null {
  const { factor } = enlargement(layer, size, t) ?? {};
  if (!factor) return null;
  const { rt, ...record } = layer;
  const copy: Layer = { ...util.clone(record), rt };
  enlarge(copy, factor);
  return { copy, factor };
}
