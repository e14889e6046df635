import type { Missing } from "../../core/memory";
import type { Layer } from "../../core/records";
import { Renderer, type RendererApi } from "./api";

/** All values of `Missing`, from a complete picture to the least complete one. */
const WORST_LAST: readonly Missing[] = ["nothing", "detail", "part"];

const worse = (one: Missing, other: Missing): Missing =>
  WORST_LAST.indexOf(one) > WORST_LAST.indexOf(other) ? one : other;

/** What is missing so far in the picture being drawn. */
let missingSoFar: Missing = "nothing";

/**
 * The layers whose pictures couldn't be drawn, each with the error that is the reason, if there is one. Null if no
 * caller needs this list.
 */
let incompleteLayers: Map<Layer, unknown> | null = null;

/**
 * Whether to check, for each canvas that is used for drawing, that the browser had enough memory for it. This takes
 * some time, so it is only done for pictures that replace others.
 */
let checksMemory = false;

export const mustCheckMemory = (): boolean => checksMemory;

/** Runs `draw` and returns the layers whose pictures couldn't be drawn, with the errors that are the reason. */
export function findIncompleteLayers(draw: () => void, checkMemory = false): Map<Layer, unknown> {
  const outer = { incompleteLayers, checksMemory };
  const found = new Map<Layer, unknown>();
  incompleteLayers = found;
  checksMemory = checkMemory;
  try {
    draw();
    return found;
  } finally {
    ({ incompleteLayers, checksMemory } = outer);
  }
}

/** Runs `draw` and returns the layers whose pictures couldn't be drawn. */
export const layersLackingPictures = (draw: () => void): Layer[] => [...findIncompleteLayers(draw).keys()];

/**
 * Whether the picture is drawn for the viewer. Missing parts are acceptable in the viewer, since they are added in
 * one of the next frames.
 */
export const isForViewer = (): boolean => Renderer.purpose === "show" || Renderer.purpose === "light";

/** Keeps track of parts that couldn't be drawn yet, so that incomplete pictures aren't cached as complete ones. */
export const completeness = {
  reportMissing(what: Missing, layer?: Layer, error?: unknown): void {
    missingSoFar = worse(missingSoFar, what);
    if (layer) incompleteLayers?.set(layer, error ?? incompleteLayers.get(layer));
  },

  missingAfter(draw: () => void): Missing {
    const outerMissing = missingSoFar;
    missingSoFar = "nothing";
    try {
      draw();
      return missingSoFar;
    } finally {
      // `draw` may have drawn only a part of a larger picture. If this part is incomplete, the larger picture is
      // incomplete too.
      missingSoFar = worse(outerMissing, missingSoFar);
    }
  },

  isGoodEnough(missing: Missing): boolean {
    const isEnough = missing === "nothing" || (missing === "detail" && isForViewer());
    if (isEnough) Renderer.reportMissing(missing);
    return isEnough;
  },
} satisfies Partial<RendererApi>;
