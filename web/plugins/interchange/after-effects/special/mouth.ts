import { App } from "../../../../core/app";
import { Media } from "../../../../engine/media/api";
import { Renderer } from "../../../../engine/renderer/api";
import type { MouthPicture, MouthSlot, MouthSwapData } from "../../../sound/mouth-swap-api";
import type { AEComp, AEKey, AELayer } from "../../after-effects-api";
import type { LayerJob } from "../project/build-state";
import type { Content } from "../project/contents";
import { num, r6 } from "../values";

const EPS = 1e-6;
/**
 * The mouth pictures in their z-order from top to bottom. The number is the mouth's state in which a picture is
 * visible.
 */
const SLOTS: readonly (readonly [MouthSlot, number])[] = [
  ["open", 2],
  ["mid", 1],
  ["closed", 0],
];

/**
 * Returns a keyframe for each change of a value that jumps. `times` are the times of the frames, and `valueAt`
 * returns the value in a frame.
 */
export function switchKeys(times: readonly number[], valueAt: (frame: number) => number): AEKey<number>[] {
  const keys: AEKey<number>[] = [];
  for (const [frame, t] of times.entries()) {
    const v = valueAt(frame);
    if (keys.at(-1)?.v !== v) keys.push({ t: r6(t), v, i: "hold" });
  }
  return keys;
}

/**
 * Returns for each frame whether the mouth is closed (0), half open (1) or open (2), or null after the layer's end.
 * The first frame is the one in which the layer begins.
 */
function statesOf({ layer, fps }: LayerJob, dur: number): (number | null)[] {
  const end = layer.start + layer.dur - EPS;
  return Array.from({ length: Math.max(1, Math.round(dur * fps)) }, (_, frame) => {
    const t = layer.start + frame / fps;
    return t < end ? App.MouthSwap!.stateAt(layer, t) : null;
  });
}

async function pictureOf(
  job: LayerJob,
  [slot, number]: readonly [MouthSlot, number],
  { mediaId, dx, dy, k }: MouthPicture,
  comp: AEComp,
  states: readonly (number | null)[],
): Promise<AELayer> {
  const scale = num((k || 1) * 100, 100);
  const times = states.map((_, frame) => frame / job.fps);
  return {
    id: `ms_${slot}`,
    name: `${Media.get(mediaId)?.name || slot} [${slot}]`,
    kind: "footage",
    media: await job.build.package.mediaFor(mediaId),
    start: 0,
    dur: comp.dur,
    srcOffset: 0,
    hasSource: true,
    enabled: true,
    locked: false,
    muted: false,
    parent: null,
    noVisual: false,
    baked: 0,
    masks: [],
    xf: {
      anchor: { v: [0, 0] },
      pos: { v: [num(comp.w / 2 + (dx || 0)), num(comp.h / 2 + (dy || 0))] },
      scale: { v: [scale, scale] },
      rotation: { v: 0 },
      opacity: { keys: switchKeys(times, (frame) => (states[frame] === number ? 100 : 0)) },
    },
  };
}

/** Exports a mouth as a composition in which the mouth pictures are switched on and off. */
export async function buildMouthSwap(job: LayerJob): Promise<Content | null> {
  const { layer, data, build } = job;
  const mouth = layer.data as unknown as MouthSwapData;
  const used = SLOTS.filter(([slot]) => mouth[slot]?.mediaId);
  if (!used.length || !App.MouthSwap) {
    job.warn("Lớp đổi miệng", " chưa có ảnh — đã bỏ qua.");
    return null;
  }
  const { w, h } = Renderer.layerSize(layer, layer.start);
  const comp: AEComp = {
    id: `ms_${data.comp.id}_${layer.id}`,
    name: `${layer.name || "Đổi miệng"} (đổi miệng)`,
    w: Math.round(w),
    h: Math.round(h),
    fps: num(job.fps, 30),
    dur: num(data.comp.duration, 1),
    bg: [0, 0, 0],
    layers: [],
  };
  const states = job.inComp(() => statesOf(job, comp.dur));
  for (const slot of used) comp.layers.push(await pictureOf(job, slot, mouth[slot[0]]!, comp, states));
  build.extras.push(comp);
  job.warn(
    "Lớp đổi miệng",
    ': đổi thành bố cục con với các ảnh bật/tắt bằng keyframe "giữ" (bake theo biên độ lúc xuất).',
  );
  return { kind: "precomp", comp: comp.id, hasSource: true, srcOffset: 0 };
}
