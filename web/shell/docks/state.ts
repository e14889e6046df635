import { DockTree } from "./tree";

export const layout = {
  tree: new DockTree(),
  /** The element below the toolbar; null until the shell is built. */
  area: null as HTMLElement | null,
  /** Multi panels whose last instance the user closed since the page was opened. */
  closedByUser: new Set<string>(),
};
