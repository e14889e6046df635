import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";

const NAMES: Record<Interpolation, string> = {
  linear: "tuyến tính",
  ease: "dễ dàng",
  easeIn: "vào chậm",
  easeOut: "ra chậm",
  hold: "giữ nguyên",
};

const USAGE_TIP =
  "kéo để dời (Shift: thêm/bớt, Alt+kéo ở đầu/cuối: co giãn) • quét chọn nhiều • chuột phải: kiểu nội suy • Delete: xóa";

/** Half the width of a keyframe mark in pixels. The mark's centre is at the time of the keyframe. */
const HALF_WIDTH = 6;

const shownStates = new WeakMap<HTMLElement, string>();

function updateMark(mark: HTMLElement, key: Keyframe, left: number, selected: boolean): void {
  const mode = Anim.interpOf(key);
  const state = `${key.id} ${left} ${mode} ${selected}`;
  if (shownStates.get(mark) === state) return;
  shownStates.set(mark, state);
  mark.className = `kf ip-${mode}${selected ? " sel" : ""}`;
  mark.dataset["kid"] = key.id;
  mark.style.left = `${left}px`;
  mark.title = `Keyframe @${key.t.toFixed(2)}s (${NAMES[mode]}) • ${USAGE_TIP}`;
}

/** Shows a mark for each keyframe of a property. Existing elements are reused, so only changed marks cost time. */
export function showMarks(
  track: HTMLElement,
  layer: Layer,
  prop: string,
  keys: readonly Keyframe[],
  pps: number,
): void {
  const selected = new Set(App.state.selectedKeys);
  while (track.children.length > keys.length) track.lastElementChild!.remove();
  while (track.children.length < keys.length) {
    track.append(util.h("div", { dataset: { layer: layer.id, prop } }));
  }
  for (const [i, key] of keys.entries()) {
    updateMark(track.children[i] as HTMLElement, key, key.t * pps - HALF_WIDTH, selected.has(key.id));
  }
}
