import { App } from "../../../core/app";
import type { ProjectApi } from "../api";
import { documentSections } from "../api";
import { loading } from "./load";
import { saving } from "./save";
import { snapshots } from "./snapshot";

/**
 * Part of `Project` that converts the open document to snapshots for undo, and to and from the JSON of project files.
 */
export const format = { ...snapshots, ...saving, ...loading } satisfies Partial<ProjectApi>;

/** Saves the zoom and scroll position of the viewer for each composition. */
documentSections.add({
  id: "views",
  save: () => App.Viewer?.exportViews(),
  load: (saved) => App.Viewer?.resetViews(saved as Parameters<typeof App.Viewer.resetViews>[0]),
});
