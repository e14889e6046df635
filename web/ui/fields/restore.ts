import { App } from "../../core/app";
import type { FieldInfo, SchemaItem } from "../../core/defs";

/**
 * Remembers the value of a field before a drag. The returned function restores it, also what could be redone before.
 * If the setting is part of the undo history, the drag's undo step is taken back. Otherwise the exact old value is set,
 * not the rounded one on the screen.
 */
export function restorer(def: SchemaItem, info?: FieldInfo): () => void {
  const value = def.get?.();
  const since = App.History?.undoStack.at(-1);
  const redo = App.History?.redoStack;
  return () => {
    if (!App.History?.takeBack(since, redo) && value !== undefined) def.set?.(value, info);
  };
}
