import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import type { DropItem } from "../../api";
import type { MediaDropTarget } from "../api";

/** Inserts items one after the other, starting at the target. A sound starts together with the item after it. */
export function placeMedia(items: readonly DropItem[], target: MediaDropTarget): Layer[] {
  const joined = target.kind === "join" ? target.row : undefined;
  return Project.addInTurn(items, target.t, (_, before) => {
    const row = before?.row ?? joined;
    return row ? { row, aboveRow: row } : { aboveRow: target.above };
  });
}
