import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { commitWorks } from "../history/api";
import { Inplace } from "../inplace/api";
import { isCounterpart } from "../pieces";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { bringOver, compsIn, compsOfOtherParts } from "./bring-over";
import { beginsAtCut, endsAtCut, growEnd, growStart, limitsOf, TOLERANCE } from "./cut-comps";
import { ceilToFrame, floorToFrame } from "./timing";
import { compIn, timeInside } from "./within";

/**
 * When a clip is cut, the composition that it shows is cut too. If the user then makes the clip longer again, for
 * example by moving the cut, the layers that were shortened in the composition grow with it. `othersOf` returns the
 * compositions of the clip's other parts, from which lost layers are copied.
 */
function regrow(clip: Layer, othersOf: (data: CompData, isLater: boolean) => readonly CompData[]): void {
  const data = compIn(clip);
  const cut = data?.comp.cut;
  if (!cut) return;
  const { comp, layers } = data;
  const from = floorToFrame(timeInside([clip], clip.start), comp.fps);
  const to = ceilToFrame(timeInside([clip], Project.layerEnd(clip)), comp.fps);
  const limits = limitsOf(comp);
  const [isLater, isEarlier] = [to > limits.to + TOLERANCE, from < limits.from - TOLERANCE];
  if (!isLater && !isEarlier) return;
  if (isLater) for (const layer of layers) if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, to);
  if (isEarlier) for (const layer of layers) if (beginsAtCut(layer, comp)) growStart(layer, comp.fps, from);
  const others = othersOf(data, isLater);
  if (isLater) bringOver(data, others, { from: limits.to, to, isLater });
  if (isEarlier) bringOver(data, others, { from, to: limits.from, isLater: false });
  Object.assign(cut, isLater && { to }, isEarlier && { from });
  const allLayers = [data, ...others].flatMap((one) => one.layers);
  for (const layer of layers)
    regrow(layer, () => compsIn(allLayers.filter((other) => isCounterpart(layer, other))));
  Tracks.normalize(layers, comp);
}

function regrowAll(clips: readonly Layer[]): void {
  for (const clip of clips) regrow(clip, (data, isLater) => compsOfOtherParts(clip, data, isLater));
}

commitWorks.add({
  id: "regrow",
  order: 15,
  run() {
    // Editing a nested composition in place may lengthen the clips through which it is seen.
    const { st } = Inplace;
    for (const { layer, compId } of (st && Inplace.resolve(st.hostId, st.chain)?.links) ?? [])
      Project.withComp(compId, () => regrowAll([layer]));
    regrowAll(App.project.layers);
  },
});
