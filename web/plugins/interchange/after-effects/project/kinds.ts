import { buildMouthSwap } from "../special/mouth";
import { bakePuppet, isPinned } from "../special/puppet";
import { buildShape } from "../special/shapes";
import { buildSwitch } from "../special/switches";
import type { LayerJob } from "./build-state";
import {
  adjustment,
  amplitude,
  type Content,
  type Converter,
  drawing,
  empty,
  footage,
  nested,
  solid,
  text,
  video,
} from "./contents";

/** Functions that convert layers for After Effects, by layer type. */
const KINDS: Partial<Record<string, Converter>> = {
  image: footage,
  video,
  audio: footage,
  drawing,
  solid,
  null: empty,
  text,
  comp: nested,
  switch: buildSwitch,
  amplitude,
  mouthswap: buildMouthSwap,
  shape: buildShape,
  adjustment,
};

/** Converts the layer's content for After Effects. Returns null if the layer is left out. */
export async function contentOf(job: LayerJob): Promise<Content | null> {
  if (isPinned(job.layer)) return bakePuppet(job);
  return (KINDS[job.layer.type] ?? ((other) => other.unsupported()))(job);
}
