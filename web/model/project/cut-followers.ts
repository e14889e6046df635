/**
 * When a clip that shows a composition is cut, each part gets its own copies of the layers inside. The functions here make
 * whatever follows such a layer, for example a mouth that follows a voice, follow the right copy.
 */

import type { CompData, Layer } from "../../core/records";
import { copiesOf } from "../pieces";
import { passRefsOn } from "../refs";
import { Project } from "./api";
import { compsWithin } from "./nesting";

/** Returns the layers of the compositions with these ids. */
export const layersIn = (ids: Iterable<string>): Layer[] =>
  [...ids].flatMap((id) => Project.getCompData(id)?.layers ?? []);

/**
 * Call this after a clip was cut. `compsBefore` are the compositions that were visible through it, `before` are their
 * layers, and `second` is the composition that the second part shows now.
 *
 * What the cut has copied for the second part, such as a mouth, then follows the copies there, for example of a voice. So
 * does everything else that followed a layer which only the second part still has.
 */
export function followCopies(
  compsBefore: ReadonlySet<string>,
  before: readonly Layer[],
  second: CompData,
): void {
  const inside = [...compsWithin([second.comp.id])];
  const copied = layersIn(inside.filter((id) => !compsBefore.has(id)));
  passRefsOn(copiesOf(before, copied), { instead: true, among: new Set(copied) });
  const gone = before.filter(({ id }) => !Project.compIdOf(id));
  if (gone.length) passRefsOn(copiesOf(gone, layersIn(inside)));
}
