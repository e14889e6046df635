import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { CharRigApi, PartBox, PartName, PlannedPart, RigPlan } from "../auto-rig-api";
import { boxOf } from "./box";
import { naming } from "./names";
import { vocabulary } from "./parts";

type Point = PlannedPart["world"];

const HEAD: readonly PartName[] = ["dau", "toc_sau", "toc_truoc", "mat"];
/** What can carry a whole character, the best first. */
const TRUNK: readonly PartName[] = ["hong", "than", "dau"];
const LEAST_PARTS = 3;
/** Above this share of the height, the head is a cartoon's. */
const LARGE_HEAD = 0.3;

/** Where a part joins the body, as far as its box tells. */
function guess(part: PartName, { y0, y1, w, h, cx: x, cy }: PartBox): Point {
  if (part === "mat") return { x, y: cy };
  if (part === "dau") return { x, y: y1 - Math.min(0.08 * h, w / 2) };
  if (part === "than") return { x, y: y1 - 0.05 * h };
  if (part === "hong") return { x, y: y0 + 0.12 * h };
  if (part === "toc_sau" || part === "toc_truoc") return { x, y: y0 + 0.15 * h };
  return { x, y: y0 + Math.min(w / 2, 0.2 * h) };
}

/** How high all boxes are together. */
function heightOf(boxes: readonly PartBox[]): number {
  if (!boxes.length) return 0;
  return Math.max(...boxes.map(({ y1 }) => y1)) - Math.min(...boxes.map(({ y0 }) => y0));
}

type Sorted = Pick<RigPlan, "guides" | "dup" | "others"> & { found: Map<PartName, Layer> };

function sortByName(layers: readonly Layer[]): Sorted {
  const sorted: Sorted = { found: new Map(), guides: {}, dup: [], others: [] };
  for (const layer of layers) {
    const { part, guide } = naming.parseName(layer.name);
    if (guide) {
      if (part) sorted.guides[part] = layer;
    } else if (!part) sorted.others.push(layer);
    else if (sorted.found.has(part)) sorted.dup.push(layer);
    else sorted.found.set(part, layer);
  }
  return sorted;
}

function pivotOf(
  part: PartName,
  layer: Layer,
  bbox: PartBox,
  { guide, keep, t }: { guide?: Layer; keep?: boolean; t: number },
): Pick<PlannedPart, "world" | "src"> {
  if (guide) {
    const { cx: x, cy: y } = boxOf(guide, t);
    return { world: { x, y }, src: "guide" };
  }
  if (keep && layer.rig?.part === part) return { world: Renderer.anchorWorld(layer, t), src: "keep" };
  return { world: guess(part, bbox), src: "guess" };
}

export const planning = {
  plan(layers, t, { keepAnchors: keep = false } = {}) {
    const { found, ...sorted } = sortByName(layers);
    const parts: RigPlan["parts"] = {};
    for (const [part, layer] of found) {
      const bbox = boxOf(layer, t);
      const pivot = pivotOf(part, layer, bbox, { guide: sorted.guides[part], keep, t });
      const { x, y } = Renderer.toLocal(layer, t, pivot.world.x, pivot.world.y);
      parts[part] = { layer, bbox, ...pivot, anchor: [x, y] };
    }
    const boxes = (names: readonly PartName[]) => names.flatMap((part) => parts[part]?.bbox ?? []);
    const height = heightOf(boxes(vocabulary.PARTS));
    const headRatio = height && heightOf(boxes(HEAD)) / height;
    const absent = vocabulary.PARTS.filter((part) => !found.has(part));
    const isOptional = (part: PartName) => vocabulary.OPTIONAL.includes(part);
    const trunk = TRUNK.find((part) => found.has(part));
    return {
      ...sorted,
      parts,
      missing: absent.filter((part) => !isOptional(part)),
      optionalMissing: absent.filter(isOptional),
      count: found.size,
      height,
      headRatio,
      suggest: headRatio > LARGE_HEAD ? "chibi" : "real",
      root: trunk ?? [...found.keys()][0] ?? null,
      usable: found.size >= LEAST_PARTS && trunk !== undefined,
    };
  },
} satisfies Partial<CharRigApi>;
