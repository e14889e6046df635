import { type Ordered, OrderedList } from "./ordered";

export type MemoryKind = "drawing" | "media" | "history" | "buffers";

/** Somebody who keeps much in memory, and can tell how much. */
export interface MemoryHolder extends Ordered {
  kind: MemoryKind;
  bytes(): number;
  /** Gives back what can be made anew. `hard`: the user asked for it, also old undo steps may go. */
  free?(hard: boolean): void;
}

export const memoryHolders = new OrderedList<MemoryHolder>("Bộ nhớ");

export const canvasBytes = ({ width, height }: { width: number; height: number }): number =>
  width * height * 4;
