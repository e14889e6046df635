import { startSteps } from "../../../shell/start";
import type { Shelf } from "./api";
import { databaseShelf, deleteStrays } from "./database";
import { hostShelf } from "./host";
import { withOld } from "./moving";

export type { Shelf, StoredProjectChange } from "./api";

const library = globalThis.svlNative?.library;
const files = library && withOld(hostShelf(library), databaseShelf);

/**
 * Storage of the project library. The desktop window uses files, because a browser may delete its own storage when
 * the disk is full.
 */
export const shelf: Shelf = files ?? databaseShelf;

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
