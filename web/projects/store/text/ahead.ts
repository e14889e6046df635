import { App } from "../../../core/app";
import { sharedLayers } from "../../../model/project/format/save";
import { withReference } from "../../file/pictures";
import { handOver } from "./beside";
import { LONG, textOfLayer } from "./document";

/** Milliseconds of the page's time in one go. */
const SLICE = 8;

/**
 * Copies and writes down what has changed, in slices between which the user goes on working. The document as it is when
 * it is stored a moment later is then taken at once, as hardly anything is left to do.
 */
export async function writeAhead(): Promise<void> {
  await App.ProjectFile.settled();
  let begun = performance.now();
  let length = 0;
  for (const { compId, layer } of sharedLayers()) {
    const text = textOfLayer(compId, withReference(layer));
    length += text.length;
    if (length > LONG) handOver(text);
    if (performance.now() - begun < SLICE) continue;
    await new Promise((resolve) => setTimeout(resolve));
    begun = performance.now();
  }
}
