/** What one panel remembers while it is open; the list is built anew from the project each time. */
export interface ListState {
  /** Media groups that were folded (true) or opened (false) by hand. */
  folded: Map<string, boolean>;
  render(): void;
}
