import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { imageOf, imageReady, isLoaded } from "../../../layers/images";
import { accessors } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { isKnown } from "../../../model/project/format/aside";
import { timeInside } from "../../../model/project/within";
import { isSwitch, Switch, switchData } from "../switch-layer-api";

type Ctx = CanvasRenderingContext2D;

const COLOR = "#d28b3c";
const DEFAULT_SIDE_PX = 200;

/** Draws a dashed frame for a layer without pictures. */
function drawPlaceholder(ctx: Ctx, w: number, h: number): void {
  ctx.save();
  ctx.setLineDash([6, 4]);
  ctx.strokeStyle = COLOR;
  ctx.strokeRect(-w / 2, -h / 2, w, h);
  ctx.restore();
}

/**
 * Draws one of the pictures between which a switch layer can switch. Each picture is a layer (`picture`) of a hidden
 * composition. The centre of this composition is drawn at the origin.
 */
export function drawKid(ctx: Ctx, layer: Layer, { comp, layers }: CompData, picture: Layer, t: number): void {
  const draw = () => {
    ctx.save();
    ctx.translate(-comp.width / 2, -comp.height / 2);
    try {
      Renderer.drawAlone(ctx, comp, layers, picture, timeInside([layer], t));
    } finally {
      ctx.restore();
    }
  };
  if (picture.visible) Renderer.nest(layer, comp.id, draw);
}

/**
 * The layer can switch between several pictures, such as mouth shapes. Returns how many pixels the shown picture
 * reaches beyond the layer's frame. Effects that bend or cut the layer need canvases with this margin.
 *
 * The margin is at most half the frame's longer side, which keeps the canvases small.
 */
function marginAround(layer: Layer, child: CompData, t: number): number {
  const picture = Switch.shownKid(layer, t);
  if (!picture) return 0;
  const { width, height } = child.comp;
  const corners = Renderer.within({ cur: child }, () => Renderer.corners(picture, timeInside([layer], t)));
  const beyond = corners.flatMap(({ x, y }) => [-x, -y, x - width, y - height]);
  return util.clamp(Math.ceil(Math.max(...beyond)), 0, Math.max(width, height) / 2);
}

function drawItem(ctx: Ctx, layer: Layer, index: number): void {
  const { mediaId, dx = 0, dy = 0, k } = switchData(layer).items[index]!;
  const img = imageOf(layer, mediaId);
  if (img?.complete === false) Renderer.reportMissing("part", layer);
  if (!isLoaded(img)) return;
  const { width, height } = Media.get(mediaId)!;
  const [w, h] = [width * (k || 1), height * (k || 1)];
  ctx.drawImage(img, dx - w / 2, dy - h / 2, w, h);
}

async function kidReady(picture: Layer): Promise<void> {
  Project.ensureRt(picture);
  await App.layerType(picture)?.whenReady?.(picture);
}

layerTypes.add({
  id: "switch",
  label: "Đổi hình (Switch)",
  icon: "image",
  color: COLOR,
  hostsComp: true,

  create(layer, { name, data }) {
    layer.name = (name as string) || "Đổi hình";
    layer.data = (data as Layer["data"]) ?? { w: DEFAULT_SIDE_PX, h: DEFAULT_SIDE_PX, index: 0, items: [] };
    layer.keys[Switch.PROP] = [];
  },

  getSize(layer, t) {
    const { w, h } = switchData(layer);
    const child = Switch.inner(layer);
    if (!child) return { w: w || DEFAULT_SIDE_PX, h: h || DEFAULT_SIDE_PX };
    const { width, height } = child.comp;
    return { w: width, h: height, bleed: marginAround(layer, child, t) };
  },

  shownInside: (layer, t) => Switch.shownKid(layer, t),

  whenReady(layer) {
    const all = Switch.isPre(layer)
      ? Switch.kids(layer).filter(isKnown).map(kidReady)
      : switchData(layer).items.map(({ mediaId }) => imageReady(layer, mediaId));
    return Promise.allSettled(all);
  },

  paintsOnce: () => true,

  draw(ctx, layer, t, { w, h }) {
    const child = Switch.inner(layer);
    const picture = child && Switch.shownKid(layer, t);
    if (child && picture) drawKid(ctx, layer, child, picture, t);
    else if (!Switch.count(layer)) drawPlaceholder(ctx, w, h);
    else if (!Switch.isPre(layer)) drawItem(ctx, layer, Switch.indexAt(layer, t));
  },
});

accessors.add({
  id: "switch",
  match: (prop) => prop === Switch.PROP,
  get: (layer) => switchData(layer).index ?? 0,
  set(layer, _, value) {
    const data = switchData(layer);
    data.index = Math.round(Number(value) || 0);
    delete data.deletedPicture;
  },
  label: () => "Hình đang hiện",
  dim: 1,
  keysOnly: true,
  list: (layer) => (isSwitch(layer) ? [{ prop: Switch.PROP, label: "Hình đang hiện" }] : []),
});
