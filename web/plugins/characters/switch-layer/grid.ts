import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { FrameStep } from "../../../engine/frame-step/api";
import { Media } from "../../../engine/media/api";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { pieceAt } from "../../../model/pieces";
import { isKnown } from "../../../model/project/format/aside";
import { isSwitch, Switch, switchData } from "../switch-layer-api";
import { drawKid } from "./layer-type";
import { addPictures, choosePicture, removeShown } from "./picture-edits";
import "./grid.css";

const { h } = util;
const THUMBNAIL_SIDE_PX = 56;

/**
 * Draws a thumbnail of one of the pictures between which the layer can switch. Each picture is a layer of a hidden
 * composition (`child`).
 */
function paintKid(canvas: HTMLCanvasElement, layer: Layer, index: number): void {
  const child = Switch.inner(layer);
  const picture = Switch.kids(layer)[index];
  const ctx = canvas.getContext("2d");
  if (!child || !picture || !isKnown(picture) || !ctx) return;
  const { width, height } = child.comp;
  const scale = canvas.width / Math.max(1, width, height);
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.clearRect(0, 0, canvas.width, canvas.height);
  ctx.setTransform(scale, 0, 0, scale, canvas.width / 2, canvas.height / 2);
  Renderer.borrowing(() => drawKid(ctx, layer, child, picture, App.state.time));
}

function thumbOf(layer: Layer, index: number): HTMLElement {
  if (Switch.isPre(layer)) {
    const side = Math.round(THUMBNAIL_SIDE_PX * (devicePixelRatio || 1));
    const canvas = h("canvas", { class: "sw-thumb", width: side, height: side });
    paintKid(canvas, layer, index);
    return canvas;
  }
  const item = Media.get(switchData(layer).items[index]?.mediaId);
  // Thumbnails (`thumb`) have no transparency, so a picture of dark lines would be completely black. The original
  // picture is used if it is available.
  const src = item?.url ?? item?.thumb;
  return src ? h("img", { class: "sw-thumb", src, alt: "" }) : h("span", { class: "sw-thumb" }, "?");
}

function cellOf(layer: Layer, index: number, choose: () => void): HTMLElement {
  const name = Switch.nameOf(layer, index);
  const number = index + 1;
  return h(
    "button",
    { type: "button", class: "btn sw-cell", title: name || `Hình ${number}`, onclick: choose },
    thumbOf(layer, index),
    h("span", { class: "sw-name" }, `${number}. ${name}`),
  );
}

/** Draws the thumbnails again when all photos and drawings are loaded, including those of nested compositions. */
async function repaint(layer: Layer, cells: readonly HTMLElement[]): Promise<void> {
  const shown = new Set<Layer>();
  Engine.walkMedia((one) => shown.add(one), {
    layers: Switch.kids(layer).filter(isKnown),
    t: App.state.time,
  });
  await FrameStep.whenReady([...shown]);
  for (const [index, cell] of cells.entries()) {
    const canvas = cell.querySelector("canvas");
    if (canvas?.isConnected) paintKid(canvas, layer, index);
  }
}

function notes(layer: Layer, count: number): HTMLElement[] {
  const texts = [
    count
      ? "Bấm / chạm một hình = đặt keyframe (giữ nguyên) tại đầu phát."
      : 'Chưa có hình — bấm "+ Thêm ảnh".',
  ];
  if (Switch.isPre(layer)) {
    texts.push(
      "Các hình vẫn là lớp gốc: bấm ▸ trên hàng timeline để xổ ra, chọn một hình để dời / co giãn / xoay hoặc vẽ thêm nét ngay trên khung hình.",
    );
  }
  return texts.map((text) => h("p", { class: "hint" }, text));
}

/**
 * Returns a text that identifies the layer's pictures. If a layer was cut into several clips, clips with the same
 * pictures have the same text.
 */
const picturesOf = (layer: Layer): string =>
  Switch.inner(layer)?.comp.id ??
  switchData(layer)
    .items.map(({ mediaId }) => mediaId)
    .join();

/** Creates a button for each picture. `refresh` shows the pictures of the clip at the playhead. */
function pictureGrid(getLayer: SectionPort["getLayer"], choose: (index: number) => void) {
  const el = h("div", { class: "sw-grid" });
  let cells: HTMLElement[] = [];
  let pictures: string | undefined;
  const fill = (clip: Layer) => {
    pictures = picturesOf(clip);
    cells = Array.from({ length: Switch.count(clip) }, (_, index) =>
      cellOf(clip, index, () => {
        choose(index);
        refresh();
      }),
    );
    el.replaceChildren(...cells);
    if (Switch.isPre(clip)) void repaint(clip, cells);
  };
  const refresh = () => {
    const now = getLayer();
    const { time } = App.state;
    const clip = now && pieceAt(now, time);
    if (clip && picturesOf(clip) !== pictures) fill(clip);
    const shown = clip ? Switch.indexAt(clip, time) : -1;
    for (const [index, cell] of cells.entries()) cell.classList.toggle("on", index === shown);
  };
  return { el, refresh };
}

function build(container: HTMLElement, layer: Layer, { field, add, getLayer }: SectionPort): void {
  const { id } = layer;
  let keyed = true;
  const grid = pictureGrid(getLayer, (index) => choosePicture(id, index, keyed));
  const box = field.checkbox({ get: () => keyed, set: (on: boolean) => void (keyed = on) });
  const buttons = [
    { label: "+ Thêm ảnh...", run: () => void addPictures(layer) },
    { label: "Xóa hình đang hiện", run: () => removeShown(id) },
  ];
  const { LipSync } = App;
  if (LipSync) buttons.push({ label: "Tự khớp khẩu hình...", run: () => LipSync.dialog(getLayer()) });
  container.append(
    ...notes(layer, Switch.count(layer)),
    grid.el,
    h("label", { class: "sw-keyed" }, box.el, "Tạo keyframe khi chọn hình"),
    h(
      "div",
      { class: "sw-buttons" },
      buttons.map((one) => field.button(one).el),
    ),
  );
  add(grid);
  grid.refresh();
}

sections.add({ id: "switch", title: "Đổi hình", order: 4, appliesTo: isSwitch, build });
