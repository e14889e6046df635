import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import type { DropItem } from "../../api";
import type { MediaDropTarget } from "../api";

/** Inserts items one after the other, starting at the target. A sound starts together with the item after it. */
export function placeMedia(items: readonly DropItem[], target: MediaDropTarget, select = true): Layer[] {
  const joined = target.kind === "join" ? target.row : undefined;
  const place = (_: DropItem, before: Layer | undefined) => {
    const row = before?.row ?? joined;
    return row ? { row, aboveRow: row } : { aboveRow: target.above };
  };
  return Project.addInTurn(items, target.t, place, select);
}
