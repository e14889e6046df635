import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { readBitmap } from "../../../../core/resting";
import { isVisual } from "../../../../model/layer";
import { compIn } from "../../../../model/project/within";
import type { AEContent, AELayerBase } from "../../after-effects-api";
import { hexRGB, num } from "../values";
import type { LayerJob } from "./build-state";
import { textOf } from "./text";

/**
 * Exported data that depends on the layer's type. Fields of `AELayerBase` may be included; they replace the values
 * that are exported for every type.
 */
export type Content = AEContent & Partial<AELayerBase>;
export type Converter = (job: LayerJob) => Content | null | Promise<Content | null>;

const size = (value: unknown, fallback: number) => Math.round(num(value, fallback));
const sourceOffset = ({ srcOffset }: Layer) => num(srcOffset);

/** Exports a video layer. If the layer shows a single frozen frame, this frame is exported as a picture. */
export async function video(job: LayerJob): Promise<Content> {
  const { layer, build } = job;
  const { freezeCanvas } = layer.rt;
  if (!layer.data.freeze) return footage(job);
  if (!freezeCanvas) {
    job.warn("Lớp", ": không lấy được khung hình dừng, cả video được xuất thay cho ảnh tĩnh.");
    return footage(job);
  }
  const at = num(layer.data.freezeAt).toFixed(3);
  job.notes.push(`Dừng hình: khung ${at}s của video, xuất thành ảnh tĩnh.`);
  const media = await build.package.addPicture(layer, freezeCanvas);
  return { kind: "footage", media, hasSource: true, muted: true };
}

export async function footage({ layer, build }: LayerJob): Promise<Content> {
  const media = await build.package.mediaFor(layer.data.mediaId);
  const srcOffset = layer.type === "image" ? 0 : sourceOffset(layer);
  return { kind: "footage", media, hasSource: true, srcOffset, noVisual: !isVisual(layer) };
}

export async function drawing({ layer, build }: LayerJob): Promise<Content> {
  const media = await build.package.addPicture(layer, readBitmap(layer.rt)!);
  return { kind: "footage", media, hasSource: true };
}

export function solid({ layer: { data } }: LayerJob): Content {
  return { kind: "solid", color: hexRGB(data.color), w: size(data.w, 1), h: size(data.h, 1) };
}

export function adjustment(job: LayerJob): Content {
  const { width, height } = job.data.comp;
  if (App.AdjLayer?.mode(job.layer) === "sel") {
    job.warn(
      "Lớp điều chỉnh",
      ' đang ở chế độ "Chỉ layer đã chọn" — After Effects không có chế độ này, lớp được xuất thành ' +
        "Adjustment Layer áp cho MỌI lớp bên dưới.",
    );
  }
  // An adjustment layer has no picture of its own. In After Effects, its visibility switch decides whether it affects
  // the layers below.
  const enabled = job.layer.visible !== false;
  return {
    kind: "solid",
    color: [1, 1, 1],
    w: size(width, 1),
    h: size(height, 1),
    adjustment: true,
    enabled,
  };
}

export function empty(job: LayerJob): Content {
  const { size: side } = job.layer.data;
  if (side && side !== 100) job.warn("Lớp rỗng", ": AE luôn dùng khung 100×100 (không ảnh hưởng hiển thị).");
  return { kind: "null" };
}

export function text(job: LayerJob): Content {
  job.warn("Chữ", ": font/khoảng cách chữ trong AE có thể khác chút (font cần được cài trong máy có AE).");
  return { kind: "text", text: textOf(job.layer) };
}

export function nested(job: LayerJob): Content | null {
  const child = compIn(job.layer);
  if (!child) {
    job.warn("Bố cục lồng của", " không tồn tại");
    return null;
  }
  const srcOffset = sourceOffset(job.layer);
  return { kind: "precomp", comp: child.comp.id, hasSource: true, srcOffset };
}

export function amplitude(job: LayerJob): Content {
  job.notes.push("Lớp Biên độ của app. Dữ liệu đã được bake vào thuộc tính của các lớp được liên kết.");
  return { kind: "null" };
}
