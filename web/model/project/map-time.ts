import type { Layer } from "../../core/records";
import { Project } from "./api";
import { hostedComp } from "./nesting";
import { timeAround, timeInside } from "./within";

interface Link {
  parent: string;
  fps: number;
  child: string;
  layer: Layer;
}

interface Place {
  comp: string;
  t: number;
}

function links(): Link[] {
  return Project.allComps().flatMap(({ id: parent, comp: { fps }, layers }) =>
    layers.flatMap((layer) => {
      const child = hostedComp(layer);
      return child && child !== parent ? [{ parent, fps, child, layer }] : [];
    }),
  );
}

/**
 * When the time in `comp` is `t`, other compositions are at other times. Returns the compositions that contain `comp`
 * and those that are nested in it, each with its own time at this moment. Nested compositions that aren't visible at
 * this moment come last.
 */
function neighbours({ comp, t }: Place, all: readonly Link[]): Place[] {
  const connected: Place[] = [];
  const hidden: Place[] = [];
  for (const { parent, fps, child, layer } of all) {
    if (parent === comp) {
      const isVisible = layer.start <= t && t < Project.layerEnd(layer);
      (isVisible ? connected : hidden).push({ comp: child, t: timeInside([layer], t) });
    } else if (child === comp) connected.push({ comp: parent, t: timeAround([layer], t, fps) });
  }
  return [...connected, ...hidden];
}

/**
 * Converts a time of the composition `from` to the time of the composition `to` at the same moment. One may be nested
 * in the other, or both in a third one, at any depth. Returns null if they have nothing to do with each other.
 */
export function mapTime(from: string, to: string, t: number): number | null {
  if (from === to) return t;
  const all = links();
  const visited = new Set([from]);
  const queue: Place[] = [{ comp: from, t }];
  for (const place of queue) {
    for (const next of neighbours(place, all)) {
      if (visited.has(next.comp)) continue;
      if (next.comp === to) return next.t;
      visited.add(next.comp);
      queue.push(next);
    }
  }
  return null;
}
