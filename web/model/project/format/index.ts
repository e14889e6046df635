import { App } from "../../../core/app";
import type { ProjectApi } from "../api";
import { documentSections } from "../api";
import { loading } from "./load";
import { saving } from "./save";
import { snapshots } from "./snapshot";

/** The document as text: undo snapshots and the saved file. */
export const format = { ...snapshots, ...saving, ...loading } satisfies Partial<ProjectApi>;

/** Zoom and place of the picture in each composition. Without a viewer there are none. */
documentSections.add({
  id: "views",
  save: () => App.Viewer?.exportViews(),
  load: (saved) => App.Viewer?.resetViews(saved as Parameters<typeof App.Viewer.resetViews>[0]),
});
