import type { PopupMenuItem } from "../core/defs";
import type { Point } from "../core/geometry";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Layer, MediaItem } from "../core/records";
import type { CompItem } from "../model/media-item";

export type DropItem = MediaItem | CompItem;

/** What a timeline needs to know about a dragged item to show where it would be placed. */
export type DropShape = Pick<DropItem, "kind" | "duration"> & { begin?: number };

/** Where the user has dropped something. */
export interface DropPlace {
  /** Where on the viewer's picture the user dropped the items, in pixels of the edited composition. */
  point?: Point;
  /**
   * Set when the drop was on a timeline: adds the items at the place that was marked during the drag. May be called
   * some time after the drop, when dropped files have been read.
   */
  place?(items: readonly DropItem[]): Layer[];
}

/** A kind of item that can be dragged onto the picture and the timelines. */
export interface DropKind extends Ordered {
  /** Type of the browser's drag data. A dragged item belongs to this kind if its drag data have this type. */
  type: string;
  /** Describes the item that the user is dragging now; null if timelines can't mark a place for it. */
  shape(): DropShape | null;
  drop(data: string, place: DropPlace): void;
}
export const dropKinds = new OrderedList<DropKind>("Thả");

/** Returns the kind of the dragged item; undefined if no kind is registered for its data. */
export const dropKindOf = ({ dataTransfer }: DragEvent): DropKind | undefined =>
  dropKinds.sorted().find(({ type }) => dataTransfer?.types.includes(type));

/** Adds entries to the menu of a media file in the project panel. Media without a readable file have no menu. */
export interface MediaMenuItems extends Ordered {
  items(item: MediaItem): PopupMenuItem[];
}
export const mediaMenu = new OrderedList<MediaMenuItems>("Menu media");
