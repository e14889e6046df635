import { App } from "../../../../core/app";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import type { LayerJob } from "./build-state";
import { activeExpression } from "./expressions";

const TRANSFORM = ["anchor", "pos", "scale", "rotation", "opacity", "volume"];
const MAX_SAME_PLACE_PX = 0.01;

/**
 * If a layer's parent was cut into several clips, the layer follows each clip in turn. In After Effects it follows
 * only the first one. Returns whether this makes a difference.
 */
function losesParentMovement({ layer, data }: LayerJob): boolean {
  const firstParent = layer.parent ? data.layers.find(({ id }) => id === layer.parent) : null;
  if (!firstParent) return false;
  return [0, 0.5, 0.999].some((part) => {
    const t = layer.start + part * layer.dur;
    const parent = Renderer.parentOf(layer, t);
    if (!parent || parent === firstParent) return false;
    const [matrixNow, firstMatrix] = [Renderer.localMatrix(parent, t), Renderer.localMatrix(firstParent, t)];
    return matrixNow.some((value, i) => Math.abs(value - firstMatrix[i]!) > MAX_SAME_PLACE_PX);
  });
}

function isDeformed({ layer }: LayerJob, prop: "distort" | "warp"): boolean {
  const { DistortWarp } = App;
  if (!DistortWarp) return false;
  return Anim.hasKeys(layer, prop) || !DistortWarp.nearZero(layer[prop]);
}

/** Returns the mask paths whose keyframes have different numbers of vertices. */
const pathsWithVaryingVertices = ({ layer }: LayerJob): string[] =>
  Object.keys(layer.keys).filter((prop) => {
    if (!/^mask:.*:path$/.test(prop)) return false;
    return new Set(layer.keys[prop]!.map(({ v }) => (v as number[]).length)).size > 1;
  });

const percent = (factor: number) => `${Math.round(factor * 100)} %`;

/**
 * Warns about everything that the layer loses in After Effects. `baked` is true if the layer was exported as a
 * sequence of images, which already contain its speed and its effects.
 */
export function warnAboutLosses(job: LayerJob, baked = false): void {
  const { layer } = job;
  const warnOf = (what: string) => job.warn("Lớp", `: ${what}`);
  if (!baked) {
    const speed = App.clipSpeed(layer);
    if (speed !== 1)
      warnOf(`tốc độ ${percent(speed)} không mang sang được — hãy đặt lại bằng Time Stretch trong AE.`);
    if (layer.reverse) warnOf("phát ngược không mang sang được — trong AE lớp phát xuôi và tắt tiếng.");
    if (layer.wb && layer.wb.on !== false && App.Whiteboard?.supports(layer))
      warnOf("hiệu ứng vẽ tay không mang sang được — trong AE hình hiện ra ngay từ đầu.");
  }
  if (baked && !layer.muted && App.layerType(layer)?.hasAudio)
    warnOf("chuỗi PNG không có tiếng — hãy thêm tiếng của lớp thành một lớp riêng trong AE.");
  if (isDeformed(job, "distort")) warnOf("biến dạng 4 góc (Distort) không mang sang được.");
  if (isDeformed(job, "warp")) warnOf("uốn lưới (Warp) không mang sang được.");
  if (job.inComp(() => losesParentMovement(job)))
    warnOf("lớp cha thay đổi theo thời gian — trong AE lớp chỉ theo lớp cha đầu tiên.");
  for (const prop of pathsWithVaryingVertices(job))
    warnOf(
      `"${Anim.propLabel(layer, prop)}" đổi số đỉnh giữa các keyframe — chỉ xuất keyframe có số đỉnh như keyframe đầu.`,
    );
  const subject = App.Shape?.isShape(layer) ? "Lớp hình" : "Lớp";
  for (const prop of Object.keys(layer.expr ?? {})) {
    if (TRANSFORM.includes(prop) || (baked && prop.startsWith("pin:")) || !activeExpression(layer, prop))
      continue;
    const label = Anim.propLabel(layer, prop);
    job.warn(subject, `: biểu thức của "${label}" không xuất được (chỉ xuất giá trị / keyframe).`);
  }
}
