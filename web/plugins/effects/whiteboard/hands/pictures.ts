import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { readiness } from "../../../../engine/frame-step/api";
import { Media } from "../../../../engine/media/api";
import { planners, Renderer } from "../../../../engine/renderer/api";
import { isPiece, pieceAt } from "../../../../model/pieces";
import { Project } from "../../../../model/project/api";
import { type CustomHandApi, type LayerHand, type PictureHand, Whiteboard } from "../../whiteboard-api";
import { drawPicture } from "../drawing";
import { planReady } from "../plans";
import { isOn } from "../settings";

type Ctx = CanvasRenderingContext2D;

/** Height to which a user's own picture of a hand with a pen is scaled. The built-in pictures are 300 units high. */
const HAND_HEIGHT = 330;
/**
 * A layer can serve as the animated hand that seems to draw another layer, and may itself be drawn by a third layer.
 * This is the maximum depth.
 */
const MAX_NESTED_HANDS = 3;
const HAND_TYPES = new Set(["drawing", "image", "comp"]);

interface Loaded {
  url: string;
  picture: HTMLImageElement;
  done: Promise<void>;
}

const loaded = new Map<string, Loaded>();

/** Returns the picture of a media item, which may still be loading. */
function pictureOf(mediaId: string | undefined): Loaded | undefined {
  const item = Media.get(mediaId);
  if (!item?.url) return undefined;
  const cached = loaded.get(item.id);
  if (cached?.url === item.url) return cached;
  const picture = new Image();
  const done = new Promise<void>((resolve) => {
    picture.onerror = () => resolve();
    picture.onload = () => {
      Renderer.request();
      resolve();
    };
  });
  picture.src = item.url;
  const entry = { url: item.url, picture, done };
  loaded.set(item.id, entry);
  return entry;
}

function drawPictureHand(ctx: Ctx, owner: Layer, { media, tip: [u, v] = [0, 0] }: PictureHand): void {
  const picture = pictureOf(media)?.picture;
  if (picture && !picture.complete) Renderer.reportMissing("part", owner);
  if (!picture?.complete || !picture.naturalWidth) return;
  const { naturalWidth, naturalHeight } = picture;
  const scale = HAND_HEIGHT / naturalHeight;
  const [w, h] = [naturalWidth * scale, HAND_HEIGHT];
  ctx.drawImage(picture, -u * w, -v * h, w, h);
}

/**
 * Finds a layer in the composition that is being drawn, or else in the open one. If the layer was cut into several
 * clips, returns the clip at the time `t`.
 */
function findLayer(id: string | undefined, t: number): Layer | undefined {
  for (const layers of [Renderer.curLayers(), App.project.layers]) {
    const found = layers.find((layer) => layer.id === id);
    if (found) return pieceAt(found, t, layers);
  }
  return undefined;
}

let nested = 0;

function drawLayerHand(ctx: Ctx, owner: Layer, t: number, { id, tip: [u, v] = [0.5, 0.5] }: LayerHand): void {
  const source = findLayer(id, t);
  if (!source || source.id === owner.id || nested >= MAX_NESTED_HANDS) return;
  Project.ensureRt(source);
  const size = Renderer.layerSize(source, t);
  const { w, h, cx = 0, cy = 0 } = size;
  if (!h) return;
  const scale = HAND_HEIGHT / h;
  ctx.save();
  nested++;
  try {
    ctx.scale(scale, scale);
    ctx.translate(-(u - 0.5) * w - cx, -(v - 0.5) * h - cy);
    drawPicture(ctx, source, t, size);
  } finally {
    nested--;
    ctx.restore();
  }
}

/**
 * A layer can appear as if a hand drew it, and another layer can provide the picture of this hand (`wb.hl`). Returns
 * the id of this other layer. Returns undefined if there is none, or if it is also shown at its own position (`hide`
 * is false).
 */
function hiddenHandId(layer: Layer): string | undefined {
  const { wb } = layer;
  if (wb?.hand !== "layer" || !isOn(layer) || wb.hl?.hide === false || wb.hl?.id === layer.id)
    return undefined;
  return wb.hl?.id;
}

/**
 * Returns the layers that aren't shown at their normal position, because they serve as animated hands that seem to
 * draw other layers. If such a layer was cut into several clips, returns all of them.
 */
function layersServingAsHands(layers: readonly Layer[]): Layer[] {
  const ids = new Set(layers.map(hiddenHandId));
  if (ids.size < 2 && ids.has(undefined)) return [];
  const hands = layers.filter(({ id }) => ids.has(id));
  return layers.filter((layer) => hands.some((hand) => isPiece(layer, hand)));
}

planners.add({
  id: "drawing-hands",
  plan({ layers, hidden }) {
    for (const layer of layersServingAsHands(layers)) hidden.add(layer);
  },
});

/**
 * Waits until the picture of the animated hand that seems to draw the layer is loaded. If another layer serves as the
 * hand and was cut into several clips, waits for all of them.
 */
async function handReady(layer: Layer): Promise<void> {
  await Whiteboard.customHand.ready(layer);
  const source = layer.wb?.hand === "layer" && App.findLayer(layer.wb.hl?.id);
  if (!source) return;
  for (const piece of Project.allLayers().filter((one) => isPiece(one, source))) {
    Project.ensureRt(piece);
    await App.layerType(piece)?.whenReady?.(piece);
  }
}

readiness.add({
  id: "whiteboard",
  ready: (layer) => (isOn(layer) ? Promise.all([planReady(layer), handReady(layer)]) : null),
});

export const handPictures = {
  draw(ctx, layer, t, { hand, ch, hl }) {
    if (hand === "custom" && ch) drawPictureHand(ctx, layer, ch);
    else if (hand === "layer" && hl) drawLayerHand(ctx, layer, t, hl);
    else App.WBHands?.draw(ctx, hand);
  },

  hiddenSrc: (layer) => layersServingAsHands(Renderer.curLayers()).includes(layer),

  ready: ({ wb }) => (wb?.hand === "custom" && pictureOf(wb.ch?.media)?.done) || null,

  candidates: ({ id }) => App.project.layers.filter((one) => one.id !== id && HAND_TYPES.has(one.type)),
} satisfies Partial<CustomHandApi>;
