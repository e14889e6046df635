import type { ProjectApi } from "../../project-api";
import { loading } from "./load";
import { saving } from "./save";
import { snapshots } from "./snapshot";

/** The document as text: undo snapshots and the saved file. */
export const format = { ...snapshots, ...saving, ...loading } satisfies Partial<ProjectApi>;
