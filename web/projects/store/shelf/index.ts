import { startSteps } from "../../../shell/start";
import type { ProjectStorage } from "./api";
import { databaseStorage } from "./database";
import { fileStorage } from "./host";
import { withOldStorage } from "./moving";
import { deleteStrays } from "./unused";

export type { ProjectStorage as Shelf, StoredProjectChange } from "./api";

const library = globalThis.svlNative?.library;
const files = library && withOldStorage(fileStorage(library), databaseStorage);

/**
 * Storage of the project library. The desktop window uses files, because a browser may delete its own storage when
 * the disk is full.
 */
export const projectStorage: ProjectStorage = files ?? databaseStorage;

if (files) {
  const run = () => {
    files.moveAll().catch((error) => console.warn("[Thư viện dự án]", error));
  };
  startSteps.add({ id: "move-projects", order: 30, run });
} else {
  const run = () => {
    deleteStrays().catch((error) => console.warn("[Thư viện dự án]", error));
  };
  startSteps.add({ id: "stray-files", order: 90, run });
}
