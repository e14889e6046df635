import { DockTree } from "./tree";

export const layout = {
  tree: new DockTree(),
  /** The element below the toolbar that holds all panels. Null until the interface is built. */
  area: null as HTMLElement | null,
  /**
   * Ids of panels that can be open several times, and whose last instance was closed by the user since the page was
   * opened.
   */
  closedByUser: new Set<string>(),
};
