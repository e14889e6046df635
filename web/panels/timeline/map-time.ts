import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";

interface Link {
  parent: string;
  child: string;
  start: number;
  end: number;
  /** Time in the child = time in the parent + shift. */
  shift: number;
}

interface Place {
  comp: string;
  t: number;
}

function links(): Link[] {
  return Project.allComps().flatMap(({ id: parent, layers }) =>
    layers.flatMap((layer) => {
      const { start, dur, srcOffset } = layer;
      const child = hostedComp(layer);
      if (!child || child === parent) return [];
      return { parent, child, start, end: start + dur, shift: (srcOffset || 0) - start };
    }),
  );
}

/** The compositions next to a place, those whose clip is playing there first. */
function neighbours({ comp, t }: Place, all: readonly Link[]): Place[] {
  const inside: Place[] = [];
  const outside: Place[] = [];
  for (const link of all) {
    if (link.parent === comp) {
      const playing = link.start <= t && t < link.end;
      (playing ? inside : outside).push({ comp: link.child, t: t + link.shift });
    } else if (link.child === comp) inside.push({ comp: link.parent, t: t - link.shift });
  }
  return [...inside, ...outside];
}

/** Follows nested compositions, up and down, along the fewest links. */
export function mapTime(from: string, to: string, t: number): number | null {
  if (from === to) return t;
  const all = links();
  const met = new Set([from]);
  const queue: Place[] = [{ comp: from, t }];
  for (const place of queue) {
    for (const next of neighbours(place, all)) {
      if (met.has(next.comp)) continue;
      if (next.comp === to) return next.t;
      met.add(next.comp);
      queue.push(next);
    }
  }
  return null;
}
