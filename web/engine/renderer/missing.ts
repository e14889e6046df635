import type { Missing } from "../../core/memory";
import type { Layer } from "../../core/records";
import { Renderer, type RendererApi } from "./api";

/** All values of `Missing`, from a complete picture to the least complete one. */
const WORST_LAST: readonly Missing[] = ["nothing", "detail", "part"];

const worse = (one: Missing, other: Missing): Missing =>
  WORST_LAST.indexOf(one) > WORST_LAST.indexOf(other) ? one : other;

/** What is missing so far in the picture being drawn. */
let missingSoFar: Missing = "nothing";

/** The layers that lack pictures in what is being drawn; null if nobody wants to know them. */
let lackingLayers: Set<Layer> | null = null;

/** Runs `draw` and returns the layers whose pictures couldn't be drawn. */
export function layersLackingAfter(draw: () => void): Layer[] {
  const outer = lackingLayers;
  const lacking = new Set<Layer>();
  lackingLayers = lacking;
  try {
    draw();
    return [...lacking];
  } finally {
    lackingLayers = outer;
  }
}

/**
 * Whether the picture is drawn for the viewer. Missing parts are acceptable in the viewer, since they are added in
 * one of the next frames.
 */
export const isForViewer = (): boolean => Renderer.purpose === "show" || Renderer.purpose === "light";

/** Keeps track of parts that couldn't be drawn yet, so that incomplete pictures aren't cached as complete ones. */
export const completeness = {
  reportMissing(what: Missing, layer?: Layer): void {
    missingSoFar = worse(missingSoFar, what);
    if (layer) lackingLayers?.add(layer);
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
