import { App } from "../../../../core/app";
import { timeAround } from "../../../../model/project/within";
import type { AEComp, AELayer } from "../../after-effects-api";
import type { Build, LayerJob, SwitchJob } from "../project/build-state";
import { type Content, nested } from "../project/contents";
import { switchKeys } from "./mouth";

/**
 * Exports a switch layer, which shows one of several pictures at a time, such as mouth shapes. Only switch layers
 * whose pictures are layers of a hidden composition can be exported.
 */
export function buildSwitch(job: LayerJob): Content | null {
  if (App.Switch?.inner(job.layer)) return nested(job);
  return job.unsupported();
}

/**
 * Extends a still picture to the whole duration of its composition. The picture belongs to a layer that shows one of
 * several pictures at a time, such as mouth shapes, so it may be needed at any moment.
 */
function extendStill(comp: AEComp, layer: AELayer, media: ReadonlyMap<string, string>): void {
  const still =
    layer.kind !== "precomp" && (layer.kind !== "footage" || media.get(layer.media ?? "") === "image");
  if (!still) return;
  layer.start = Math.min(0, layer.start);
  layer.dur = Math.max(layer.dur, comp.dur - layer.start);
}

/**
 * Exports a layer that shows one of several pictures at a time, such as mouth shapes. Adds opacity keyframes to the
 * exported pictures, so that only the right one is visible.
 */
function switchPictures({ job, record }: SwitchJob, comp: AEComp, media: ReadonlyMap<string, string>): void {
  const { layer } = job;
  const Switch = App.Switch!;
  comp.dur = Math.max(comp.dur, record.srcOffset + record.dur);
  const count = Math.max(1, Math.round(comp.dur * comp.fps));
  const times = Array.from({ length: count + 1 }, (_, frame) => frame / comp.fps);
  const shown = job.inComp(() => times.map((t) => Switch.indexAt(layer, timeAround([layer], t, job.fps))));
  for (const [index, { id }] of Switch.kids(layer).entries()) {
    const picture = comp.layers.find((one) => one.id === id);
    if (!picture) continue;
    const { opacity } = picture.xf;
    const full = "v" in opacity ? opacity.v : 100;
    picture.xf.opacity = { keys: switchKeys(times, (frame) => (shown[frame] === index ? full : 0)) };
    extendStill(comp, picture, media);
  }
  job.warn("Lớp đổi hình", ': xuất thành bố cục con, các hình bật / tắt bằng keyframe độ mờ "giữ".');
}

/**
 * Some layers show one of several pictures at a time, such as mouth shapes. Adds the keyframes that switch between
 * their pictures in After Effects. Runs when all compositions have been read.
 *
 * If several of these layers use the same composition, each further layer gets its own copy, because they show
 * different pictures at the same time.
 */
export function finishSwitches(build: Build, comps: readonly AEComp[]): void {
  const media = new Map(build.package.media.map(({ id, kind }) => [id, kind]));
  const copies = new Map<string, AEComp>();
  for (const one of build.switches) {
    const comp = comps.find(({ id }) => id === one.record.comp);
    if (!comp) continue;
    const before = copies.get(comp.id);
    if (!before) copies.set(comp.id, structuredClone(comp));
    const own = before ? structuredClone(before) : comp;
    if (before) {
      own.id = `sw_${comp.id}_${one.record.id}`;
      own.name = `${comp.name} (${one.record.name})`;
      one.record.comp = own.id;
      build.extras.push(own);
    }
    switchPictures(one, own, media);
  }
}
