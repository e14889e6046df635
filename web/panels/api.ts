import type { PopupMenuItem } from "../core/defs";
import type { Point } from "../core/geometry";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Layer, MediaItem } from "../core/records";
import type { CompItem } from "../model/media-item";

export type DropItem = MediaItem | CompItem;

/** What a timeline has to know of a thing to mark its place before it is let go. */
export type DropShape = Pick<DropItem, "kind" | "duration"> & { begin?: number };

/** Where something was let go. */
export interface DropPlace {
  /** On the picture, in coordinates of the edited composition. */
  point?: Point;
  /** On a timeline: puts items where it has marked their place, also after they had to be read first. */
  place?(items: readonly DropItem[]): Layer[];
}

/** A kind of thing that can be dragged onto the picture and the timelines. */
export interface DropKind extends Ordered {
  /** The type under which a drag carries the data. */
  type: string;
  /** What is under way now. Timelines mark no place for what has none of its own. */
  shape(): DropShape | null;
  drop(data: string, place: DropPlace): void;
}
export const dropKinds = new OrderedList<DropKind>("Thả");

/** What the drag carries, if it is known here. */
export const dropKindOf = ({ dataTransfer }: DragEvent): DropKind | undefined =>
  dropKinds.sorted().find(({ type }) => dataTransfer?.types.includes(type));

/** Entries of the menu on a medium of the project whose file is there. */
export interface MediaMenuItems extends Ordered {
  items(item: MediaItem): PopupMenuItem[];
}
export const mediaMenu = new OrderedList<MediaMenuItems>("Menu media");
