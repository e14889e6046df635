import { type Pair, type Point, pairOf } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { turnsItself } from "../../../model/anim/driven";
import type { CharRigApi, PartBox, PartName, PlannedPart, RigPlan } from "../auto-rig-api";
import { type MeasuredLayer, measureLayer } from "./box";
import { type Limb, limbOf } from "./limb";
import { fitOf, naming } from "./names";
import { HEAD, nearestParentPart, TRUNK, vocabulary } from "./parts";
import { wornOnParts } from "./worn";

const MIN_PARTS = 3;
const isLimb = (part: PartName): boolean => /_[LR]$/.test(part);
/** Characters whose head takes more than this fraction of the height count as "chibi". */
const MIN_CHIBI_HEAD_RATIO = 0.3;

/**
 * Estimates from the bounding box of a body part where the part joins the body. `mat` is the face, `dau` the head,
 * `than` the trunk, `hong` the hip, and `toc` is hair.
 */
function estimatedJoint(part: PartName, { y0, y1, w, h, cx: x, cy }: PartBox): Point {
  if (part === "mat") return { x, y: cy };
  if (part === "dau") return { x, y: y1 - Math.min(0.08 * h, w / 2) };
  if (part === "than") return { x, y: y1 - 0.05 * h };
  if (part === "hong") return { x, y: y0 + 0.12 * h };
  if (part === "toc_sau" || part === "toc_truoc") return { x, y: y0 + 0.15 * h };
  return { x, y: y0 + Math.min(w / 2, 0.2 * h) };
}

/**
 * Returns the point to which a part of an arm or leg is attached: the end of the part above it, a shoulder, or the
 * lower end of the trunk.
 */
function pointOnBody(
  part: PartName,
  { cx: partCentreX }: PartBox,
  parts: RigPlan["parts"],
  limbs: ReadonlyMap<PartName, Limb>,
): Pair | null {
  const bodyPart = nearestParentPart(part, parts);
  if (!bodyPart) return null;
  const limb = limbs.get(bodyPart);
  if (limb) return pairOf(limb.tip);
  const { x0, x1, cy, y0, y1 } = parts[bodyPart]!.bbox;
  const x = util.clamp(partCentreX, x0, x1);
  if (bodyPart === "dau") return [x, y1];
  return [x, /tay/.test(part) ? y0 : bodyPart === "hong" ? cy : y1];
}

/** Returns the height of the area that contains all boxes. */
function heightOf(boxes: readonly PartBox[]): number {
  if (!boxes.length) return 0;
  return Math.max(...boxes.map(({ y1 }) => y1)) - Math.min(...boxes.map(({ y0 }) => y0));
}

type Sorted = Pick<RigPlan, "guides" | "dup" | "others"> & { found: Map<PartName, Layer> };

/**
 * If several layers are named after the same body part, the one whose name has the right Vietnamese accents is used.
 * The next best is a name without accents, then one with wrong accents. An everyday name only fills a gap: «Tóc» is the
 * front hair unless there is a layer «Tóc trước».
 */
const FIT_ORDER = ["right", "none", "wrong", "everyday"];

function sortByName(layers: readonly Layer[]): Sorted {
  const sorted: Sorted = { found: new Map(), guides: {}, dup: [], others: [] };
  const named = layers.map((layer) => ({
    layer,
    fit: fitOf(layer.name),
    ...naming.parseName(layer.name),
  }));
  named.sort((a, b) => FIT_ORDER.indexOf(a.fit) - FIT_ORDER.indexOf(b.fit));
  for (const { layer, fit, part, guide } of named) {
    if (guide) {
      if (part) sorted.guides[part] = layer;
    } else if (!part) sorted.others.push(layer);
    else if (!sorted.found.has(part)) sorted.found.set(part, layer);
    else if (fit === "wrong") sorted.others.push(layer);
    else sorted.dup.push(layer);
  }
  return sorted;
}

function pivotOf(
  part: PartName,
  layer: Layer,
  guessed: Point,
  { guide, keep, t }: { guide?: Layer; keep?: boolean; t: number },
): Pick<PlannedPart, "world" | "src"> {
  if (guide) {
    const { cx: x, cy: y } = measureLayer(guide, t).box;
    return { world: { x, y }, src: "guide" };
  }
  // If the user has animated the body part's rotation, its pivot must stay. With another pivot, the same rotation
  // would move the picture to a different place.
  if ((keep && layer.rig?.part === part) || turnsItself(layer))
    return { world: Renderer.anchorWorld(layer, t), src: "keep" };
  return { world: guessed, src: "guess" };
}

/**
 * Finds the joint of every body part: the point about which the part turns. Parents come first, because the joint of
 * a part depends on its parent.
 *
 * `guides` are layers with which the user has marked joints.
 */
function plannedPartsOf(
  { found, guides }: Sorted,
  t: number,
  keepPivots: boolean,
  measure: Measure,
): RigPlan["parts"] {
  const parts: RigPlan["parts"] = {};
  const limbs = new Map<PartName, Limb>();
  for (const part of vocabulary.PARTS) {
    const layer = found.get(part);
    if (!layer) continue;
    const { box: bbox, paint } = measure(layer);
    const body = isLimb(part) ? pointOnBody(part, bbox, parts, limbs) : null;
    const painted = body && paint();
    const limb = painted && limbOf(painted, body);
    if (limb) limbs.set(part, limb);
    const guessed = limb?.joint ?? estimatedJoint(part, bbox);
    const pivot = pivotOf(part, layer, guessed, { guide: guides[part], keep: keepPivots, t });
    const { x, y } = Renderer.toLocal(layer, t, pivot.world.x, pivot.world.y);
    parts[part] = { layer, bbox, ...pivot, anchor: [x, y] };
  }
  return parts;
}

/** Measures which area of a layer is painted. Results are cached, since reading the pixels is slow. */
type Measure = (layer: Layer) => MeasuredLayer;

function cachedMeasure(t: number): Measure {
  const known = new Map<Layer, MeasuredLayer>();
  return (layer) => {
    const found = known.get(layer) ?? measureLayer(layer, t);
    known.set(layer, found);
    return found;
  };
}

export const planning = {
  plan(layers, t, { keepAnchors: keep = false } = {}) {
    const { found, ...sorted } = sortByName(layers);
    const look = cachedMeasure(t);
    const parts = plannedPartsOf({ found, ...sorted }, t, keep, look);
    const boxes = (names: readonly PartName[]) => names.flatMap((part) => parts[part]?.bbox ?? []);
    const height = heightOf(boxes(vocabulary.PARTS));
    const headRatio = height && heightOf(boxes(HEAD)) / height;
    const absent = vocabulary.PARTS.filter((part) => !found.has(part));
    const isOptional = (part: PartName) => vocabulary.OPTIONAL.includes(part);
    const trunk = TRUNK.find((part) => found.has(part));
    return {
      ...sorted,
      parts,
      worn: wornOnParts(parts, [...sorted.others, ...sorted.dup], t, look),
      missing: absent.filter((part) => !isOptional(part)),
      optionalMissing: absent.filter(isOptional),
      count: found.size,
      height,
      headRatio,
      suggest: headRatio > MIN_CHIBI_HEAD_RATIO ? "chibi" : "real",
      root: trunk ?? [...found.keys()][0] ?? null,
      usable: found.size >= MIN_PARTS && trunk !== undefined,
    };
  },
} satisfies Partial<CharRigApi>;
