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
 * Returns the compositions that contain the composition `comp` or are nested in it. Compositions whose clip plays at
 * the given time come first.
 */
function neighbours({ comp, t }: Place, all: readonly Link[]): Place[] {
  const inside: Place[] = [];
  const outside: Place[] = [];
  for (const { parent, fps, child, layer } of all) {
    if (parent === comp) {
      const playing = layer.start <= t && t < Project.layerEnd(layer);
      (playing ? inside : outside).push({ comp: child, t: timeInside([layer], t) });
    } else if (child === comp) inside.push({ comp: parent, t: timeAround([layer], t, fps) });
  }
  return [...inside, ...outside];
}

/**
 * Converts a time of one composition to a time of another one, through the fewest possible nested layers. Returns
 * null if they aren't connected.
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
