import type { ReusedRows } from "./kept-rows";

/** State of one project panel while it is open. */
export interface ListState {
  /** Media groups that the user has folded (true) or unfolded (false). */
  folded: Map<string, boolean>;
  rows: ReusedRows;
  render(): void;
}
