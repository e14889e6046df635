import { App } from "../../../core/app";
import { sharedLayers } from "../../../model/project/format/save";
import { withReference } from "../../file/pictures";
import { handOver } from "./beside";
import { MIN_WORKER_LENGTH, textOfLayer } from "./document";

/** Milliseconds of work before the page may handle input again. */
const SLICE_MS = 8;

/**
 * Converts changed layers to text before a save, in short slices between which the user can go on working. The save
 * itself then has little left to do.
 */
export async function convertChangedLayers(): Promise<void> {
  await App.ProjectFile.settled();
  let begun = performance.now();
  let length = 0;
  for (const { compId, layer } of sharedLayers()) {
    // In a hidden page, browsers delay timers, so each pause below would take a second. Stop here; the save converts
    // the remaining layers.
    if (document.hidden) return;
    const text = textOfLayer(compId, withReference(layer));
    length += text.length;
    if (length > MIN_WORKER_LENGTH) handOver(text);
    if (performance.now() - begun < SLICE_MS) continue;
    await new Promise((resolve) => setTimeout(resolve));
    begun = performance.now();
  }
}
