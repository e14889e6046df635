import type { KeptRows } from "./kept-rows";

/** What one panel remembers while it is open. */
export interface ListState {
  /** Media groups that were folded (true) or opened (false) by hand. */
  folded: Map<string, boolean>;
  rows: KeptRows;
  render(): void;
}
