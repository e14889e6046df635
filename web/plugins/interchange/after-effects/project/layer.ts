import { App } from "../../../../core/app";
import { Renderer } from "../../../../engine/renderer/api";
import { canSound } from "../../../../model/layer";
import { Project } from "../../../../model/project/api";
import { Tracks } from "../../../../model/tracks/api";
import type { AELayer, AELayerBase } from "../../after-effects-api";
import { isPinned } from "../special/puppet";
import { num } from "../values";
import type { LayerJob } from "./build-state";
import { contentOf } from "./kinds";
import { warnAboutLosses } from "./losses";
import { masksOf } from "./masks";
import { matteOf } from "./mattes";
import { soundOf } from "./sound";
import { transformOf } from "./transform";

function baseOf(job: LayerJob): Omit<AELayerBase, "xf" | "baked" | "masks"> {
  const { layer, fps, data } = job;
  const shown = job.inComp(() => Renderer.shownIn(data.comp, data.layers, num(layer.start)));
  return {
    id: layer.id,
    name: layer.name || layer.type,
    start: num(layer.start),
    dur: Math.max(1 / fps, num(layer.dur, 1)),
    srcOffset: 0,
    enabled: shown.has(layer),
    locked: Boolean(layer.locked),
    // Reversed clips are silent in this program. After Effects would play them forwards, so mute them there.
    muted: Boolean(layer.muted || layer.reverse),
    parent: layer.parent ?? null,
    hasSource: false,
    noVisual: false,
    label: layer.labelColor ? Tracks.labelIndex(layer.labelColor) : 0,
    shy: Boolean(layer.shy),
    ...matteOf(job),
  };
}

function effectsOf(job: LayerJob): Pick<AELayerBase, "effects"> {
  const { Color } = App;
  const effects = Color?.isVisual(job.layer) ? Color.aeEffects(job.layer) : [];
  for (const { note } of effects) {
    if (!note) continue;
    job.notes.push(note);
    job.warn("Lớp", `: ${note}`);
  }
  return effects.length ? { effects } : {};
}

/** Converts a layer for After Effects. Returns null if the layer is left out. */
export async function buildLayer(job: LayerJob): Promise<AELayer | null> {
  const { layer } = job;
  Project.ensureRt(layer);
  await App.layerType(layer)?.whenReady?.(layer);
  const content = await contentOf(job);
  if (!content) return null;
  const isDeformed = isPinned(layer);
  warnAboutLosses(job, isDeformed);
  const { xf, baked } = transformOf(job);
  const masks = masksOf(job);
  const audio = !isDeformed && canSound(layer) ? soundOf(job) : undefined;
  const effects = effectsOf(job);
  const record = {
    ...baseOf(job),
    xf,
    baked,
    masks,
    ...(audio && { audio }),
    ...effects,
    ...content,
    ...(job.notes.length && { comment: job.notes.join("\n") }),
  } as AELayer;
  if (App.Switch?.isSwitch(layer) && record.kind === "precomp") job.build.switches.push({ job, record });
  return record;
}
