import { App } from "../../../core/app";
import { union } from "../../../core/box";
import { pictureName } from "../../../core/formats";
import { invMat, mulMat } from "../../../core/geometry";
import type { Layer, Matrix, MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { withoutAutoKey } from "../../../model/anim/auto-key";
import { currentDestination, placeMoment } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { mainLayerOf, replaceLayers } from "../../../model/project/carriers";
import { placeAt } from "../../../model/project/hanging";
import { UI } from "../../../ui/api";
import {
  Switch,
  type SwitchApi,
  type SwitchData,
  type SwitchFrame,
  type SwitchOptions,
  switchData,
} from "../switch-layer-api";
import { UNDO_LABEL } from "./from-selection";
import { natural } from "./names";

const MIN_DURATION_S = 0.5;
/** Largest share of the composition's width and height that new pictures fill. */
const MAX_COMP_SHARE = 0.9;
const PICTURE_FILE = /\.(png|jpe?g|webp|gif|bmp)$/i;

/**
 * Returns the layers that a new switch layer replaces. A switch layer shows one of several images, such as mouth
 * shapes. The layers that showed these images before are no longer needed.
 *
 * A layer is only replaced if its image comes from a PSD document, or if a parent or bone moves the layer.
 */
function layersToReplace(data: SwitchData): Layer[] {
  const media = new Set(data.items.map(({ mediaId }) => mediaId));
  const { time } = App.state;
  return App.project.layers
    .filter((layer) => media.has(layer.data.mediaId))
    .filter((layer) => Media.get(layer.data.mediaId)?.psd || Renderer.carriersOf(layer, time).length);
}

/**
 * `layer` can switch between several images, and `other` shows one of them. Moves, turns and scales `layer` so that
 * this image appears exactly where `other` shows it.
 *
 * In `item`, `dx` and `dy` are the image's offset within `layer` in pixels, and `k` is its scale.
 */
function alignPicture(layer: Layer, other: Layer, t: number): void {
  const item = switchData(layer).items.find(({ mediaId }) => mediaId === other.data.mediaId)!;
  const { dx = 0, dy = 0, k = 1 } = item;
  const picture: Matrix = [k || 1, 0, 0, k || 1, dx, dy];
  withoutAutoKey(() => placeAt(layer, mulMat(Renderer.worldMatrix(other, t), invMat(picture)), t));
}

/**
 * `layer` is new and can switch between several pictures. Puts it in the place of the layers that have shown these
 * pictures until now (`shown`), and hides the old layers.
 */
function replace(layer: Layer, shown: readonly Layer[]): void {
  const main = mainLayerOf(shown, App.state.time);
  const t = placeMoment(main);
  const place = () => {
    // In a part of a cut scene, the old layers now last as long as before the cut. So must the new one.
    const start = Math.min(layer.start, ...shown.map((one) => one.start));
    const end = Math.max(Project.layerEnd(layer), ...shown.map(Project.layerEnd));
    Object.assign(layer, { start, dur: end - start });
    alignPicture(layer, main, t);
    for (const one of shown) one.visible = false;
    return layer;
  };
  replaceLayers(shown, place, t, { moving: true });
}

function addSwitch(data: SwitchData, pos: [number, number], options: SwitchOptions) {
  const shown = layersToReplace(data);
  const from = shown.length ? Math.min(...shown.map((one) => one.start)) : undefined;
  const above = shown.length ? App.project.layers.indexOf(shown[0]!) : undefined;
  const { name = "Đổi hình", start = from, dur, index = above } = options;
  const layer = Project.addLayer("switch", { name, data, start, index });
  layer.dur = dur ?? Math.max(MIN_DURATION_S, App.project.comp.duration - layer.start);
  Object.assign(layer, { pos, scale: [100, 100], rotation: 0 });
  if (shown.length) replace(layer, shown);
  return layer;
}

/** Places the pictures as in their PSD document. The document lies in the middle of the composition. */
function framesOfPsd(items: readonly MediaItem[]): SwitchFrame[] {
  const { width, height } = App.project.comp;
  const { psdW = 0, psdH = 0 } = items[0]!.psd ?? {};
  const [offsetX, offsetY] = [(width - psdW) / 2, (height - psdH) / 2];
  const order = ({ psd }: MediaItem) => psd?.order ?? 0;
  return items
    .toSorted((a, b) => order(a) - order(b))
    .map((media) => {
      const { left = 0, top = 0, layerName = "" } = media.psd ?? {};
      const place = { x: offsetX + left, y: offsetY + top, w: media.width, h: media.height };
      return { media, name: pictureName(layerName), ...place };
    });
}

/** Centres all pictures. They share one scale, at which the largest picture fits into the composition. */
function framesOfFiles(items: readonly MediaItem[]): SwitchFrame[] {
  const { width, height } = App.project.comp;
  const [widest, highest] = [
    Math.max(1, ...items.map((item) => item.width)),
    Math.max(1, ...items.map((item) => item.height)),
  ];
  const scale = Math.min(1, (MAX_COMP_SHARE * width) / widest, (MAX_COMP_SHARE * height) / highest);
  return items
    .toSorted((a, b) => natural(a.name, b.name))
    .map((media) => {
      const [w, h] = [media.width * scale, media.height * scale];
      return { media, x: (width - w) / 2, y: (height - h) / 2, w, h };
    });
}

/** Creates switch layers, which show one of several pictures at a time, from media. */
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
    return options.noEdit ? add() : App.edit(UNDO_LABEL, add);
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
    const chosen = files.filter(({ name, type }) => PICTURE_FILE.test(name) || type.startsWith("image/"));
    if (!chosen.length) {
      UI.toast("Chưa chọn ảnh PNG nào", "warn");
      return null;
    }
    const [folder, inside] = (chosen[0]!.webkitRelativePath ?? "").split("/");
    const name = folder && inside ? `Đổi hình: ${folder}` : "Đổi hình";
    const destination = currentDestination();
    const items = await Media.importFiles(chosen);
    const media = items.filter((item): item is MediaItem => item.kind !== "comp");
    return destination.edit(UNDO_LABEL, () => Switch.fromMediaItems(media, { name, ...options }));
  },
} satisfies Partial<SwitchApi>;
