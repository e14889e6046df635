import { App } from "../../core/app";
import type { Layer } from "../../core/records";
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
  App.edit("Kéo", () => {
    layer.srcOffset += start - layer.start;
    Object.assign(layer, { start, dur: end - start });
  });
}
