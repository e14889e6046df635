import { App } from "../../../core/app";
import { union } from "../../../core/box";
import { pictureName } from "../../../core/formats";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import {
  Switch,
  type SwitchApi,
  type SwitchData,
  type SwitchFrame,
  type SwitchOptions,
} from "../switch-layer-api";
import { carrierOf, hangOn } from "./carrier";
import { STEP } from "./from-selection";
import { natural } from "./names";

const SHORTEST = 0.5;
/** New pictures take at most so much of the composition. */
const PART = 0.9;
const PICTURE = /\.(png|jpe?g|webp|gif|bmp)$/i;

function addSwitch(data: SwitchData, pos: [number, number], options: SwitchOptions) {
  const { name = "Đổi hình", start, dur, index } = options;
  const media = new Set(data.items.map(({ mediaId }) => mediaId));
  const shown = App.project.layers.filter((one) => media.has(one.data.mediaId));
  const layer = Project.addLayer("switch", { name, data, start, index });
  layer.dur = dur ?? Math.max(SHORTEST, App.project.comp.duration - layer.start);
  Object.assign(layer, { pos, scale: [100, 100], rotation: 0 });
  hangOn(layer, carrierOf(shown, App.state.time));
  return layer;
}

/** Where the pictures lay in their document, which stands in the middle of the composition. */
function framesOfPsd(items: readonly MediaItem[]): SwitchFrame[] {
  const { width, height } = App.project.comp;
  const { psdW = 0, psdH = 0 } = items[0]!.psd ?? {};
  const [ox, oy] = [(width - psdW) / 2, (height - psdH) / 2];
  const order = ({ psd }: MediaItem) => psd?.order ?? 0;
  return items
    .toSorted((a, b) => order(a) - order(b))
    .map((media) => {
      const { left = 0, top = 0, layerName = "" } = media.psd ?? {};
      const place = { x: ox + left, y: oy + top, w: media.width, h: media.height };
      return { media, name: pictureName(layerName), ...place };
    });
}

/** All in the middle, at one scale with which the largest fits. */
function framesOfFiles(items: readonly MediaItem[]): SwitchFrame[] {
  const { width, height } = App.project.comp;
  const [most, highest] = [
    Math.max(1, ...items.map((item) => item.width)),
    Math.max(1, ...items.map((item) => item.height)),
  ];
  const scale = Math.min(1, (PART * width) / most, (PART * height) / highest);
  return items
    .toSorted((a, b) => natural(a.name, b.name))
    .map((media) => {
      const [w, h] = [media.width * scale, media.height * scale];
      return { media, x: (width - w) / 2, y: (height - h) / 2, w, h };
    });
}

/** Layers whose pictures are media. */
export const building = {
  build(frames, options = {}) {
    const boxes = frames.map(({ x, y, w, h }) => ({ x0: x, y0: y, x1: x + w, y1: y + h }));
    const around = boxes.reduce((one, other) => union(one, other), boxes[0] ?? null);
    if (!around) return null;
    const [cx, cy] = [(around.x0 + around.x1) / 2, (around.y0 + around.y1) / 2];
    const data: SwitchData = {
      w: Math.max(1, Math.round(around.x1 - around.x0)),
      h: Math.max(1, Math.round(around.y1 - around.y0)),
      index: 0,
      items: frames.map(({ media, name, x, y, w, h }) => ({
        mediaId: media.id,
        name: name || pictureName(media.name),
        dx: x + w / 2 - cx,
        dy: y + h / 2 - cy,
        k: media.width ? w / media.width : 1,
      })),
    };
    const add = () => addSwitch(data, [cx, cy], options);
    return options.noEdit ? add() : App.edit(STEP, add);
  },

  fromMediaItems(items, { psd, ...options } = {}) {
    const images = items.filter(({ kind }) => kind === "image");
    if (!images.length) {
      UI.toast("Không có ảnh để tạo lớp đổi hình", "warn");
      return null;
    }
    const layer = Switch.build(psd ? framesOfPsd(images) : framesOfFiles(images), options);
    if (layer) UI.toast(`Đã tạo lớp đổi hình "${layer.name}" (${images.length} hình)`, "ok");
    return layer;
  },

  async fromFiles(files, options = {}) {
    const chosen = files.filter(({ name, type }) => PICTURE.test(name) || type.startsWith("image/"));
    if (!chosen.length) {
      UI.toast("Chưa chọn ảnh PNG nào", "warn");
      return null;
    }
    const [folder, inside] = (chosen[0]!.webkitRelativePath ?? "").split("/");
    const name = folder && inside ? `Đổi hình: ${folder}` : "Đổi hình";
    const { mark } = App.project;
    const items = await Media.importFiles(chosen);
    // Another project may have been opened in the meantime.
    if (App.project.mark !== mark) return null;
    const media = items.filter((item): item is MediaItem => item.kind !== "comp");
    return Switch.fromMediaItems(media, { name, ...options });
  },
} satisfies Partial<SwitchApi>;
