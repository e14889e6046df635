import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { clip } from "../test-kit";
import { Project } from "./api";

/** Returns the composition that the clip shows. */
export const compOf = (layer: Layer) => Project.getCompData(layer.data.compId)!;

/** Describes when each layer in the clip's composition is shown, and from which time of its source. */
export const spans = (layer: Layer) =>
  compOf(layer).layers.map(({ name, start, dur, srcOffset }) => `${name} ${start}+${dur} from ${srcOffset}`);

/** Creates a composition with the layers that `fill` adds. Returns a clip of it in the open composition. */
export function nest(name: string, fill: () => void, fields: Partial<Layer> = {}): Layer {
  const compId = Project.createComp({ name });
  Project.withComp(compId, fill);
  return clip({ type: "comp", name, dur: 10, data: { compId }, ...fields });
}

/** Changes the start and end of a clip in one edit, as dragging its edges does. */
export function dragEdges(layer: Layer, start: number, end: number): void {
  App.edit("Kéo", () => setSpan(layer, start, end));
}

/** Creates a generator of random numbers from 0 to `below`. The same seed gives the same numbers. */
export function numbers(seed: number): (below: number) => number {
  let state = seed * 2_654_435_761;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return (state / 2 ** 32) * below;
  };
}

export type Numbers = ReturnType<typeof numbers>;

/** Returns the time of a random frame between two times. */
export const frameIn = (next: Numbers, from: number, to: number) => util.snapTime(from + next(to - from));

/** Changes the start and end of a clip. Each remaining frame shows the same picture of the source as before. */
export function setSpan(part: Layer, start: number, end: number): void {
  part.srcOffset += start - part.start;
  Object.assign(part, { start, dur: end - start });
}
