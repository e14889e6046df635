/** What one panel remembers while it is open; the list is built anew from the project each time. */
export interface ListState {
  /** Media groups that were folded (true) or opened (false) by hand. */
  folded: Map<string, boolean>;
  /** The last tap of a finger or pen on a media row. */
  tap: { id: string; time: number; x: number; y: number } | null;
  /** When a medium was last added by its button or by a double tap. */
  added: number;
  render(): void;
}
