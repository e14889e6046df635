import type { MediaKind } from "../../../../model/media-item";
import { type DropShape, dropKinds } from "../../../../panels/api";
import { CharLib, type LibraryItem, type MediaPayload } from "../../library-api";
import { orShowError } from "../store";

const DRAGGED = "text/svl-charlib";

let dragged: LibraryItem | null = null;

/**
 * Returns how the timeline previews a library item while the user drags it. Characters have no preview, because they
 * are always inserted at the playhead.
 */
function shapeOf(item: LibraryItem | null): DropShape | null {
  if (!item || !CharLib.isMedia(item)) return null;
  const { media } = item.payload as Partial<MediaPayload>;
  return { kind: item.category as MediaKind, duration: media?.duration ?? 0 };
}

/**
 * Lets the user drag a library item from the library panel to the viewer or the timeline. `card` is the element that
 * shows the item.
 */
export function dragAs(card: HTMLElement, item: LibraryItem): void {
  card.draggable = true;
  card.addEventListener("dragstart", ({ dataTransfer }) => {
    dragged = item;
    dataTransfer?.setData(DRAGGED, item.id);
    if (dataTransfer) dataTransfer.effectAllowed = "copy";
  });
  card.addEventListener("dragend", () => {
    dragged = null;
  });
}

dropKinds.add({
  id: "library",
  order: 20,
  type: DRAGGED,
  shape: () => shapeOf(dragged),
  drop(id, { point, place }) {
    dragged = null;
    void orShowError(CharLib.insert(id, point, place), "Không chèn được");
  },
});
