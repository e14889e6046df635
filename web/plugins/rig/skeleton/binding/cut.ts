import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { commitWorks } from "../../../../model/history/api";
import { pieceAt } from "../../../../model/pieces";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "./groups";

const SAME = 1e-6;

function standAlike(one: Layer, other: Layer, t: number): boolean {
  const { world } = Skeleton.solve(other, t);
  return Object.entries(Skeleton.solve(one, t).world).every(([id, frame]) =>
    frame.every((value, i) => Math.abs(value - world[id]![i]!) < SAME),
  );
}

/** The part of a cut skeleton that is on show when the layer begins; null where nothing has to change. */
function laterPart(layer: Layer, id: string): Layer | null {
  const s = App.getLayer(id);
  const shown = s && pieceAt(s, layer.start);
  return s && shown !== s && standAlike(s, shown!, layer.start) ? shown : null;
}

/** After a cut the later pictures hang on the later part, which is posed there, and the first one can be deleted. */
commitWorks.add({
  id: "skeleton-cut",
  order: 96,
  run() {
    for (const layer of App.project.layers) {
      for (const bound of [layer, ...groupsOf(layer).map(({ store }) => store)]) {
        const part = bound.bone && laterPart(layer, bound.bone.s);
        if (part) bound.bone!.s = part.id;
      }
    }
  },
});
