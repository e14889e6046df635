import { App } from "../../core/app";
import type { Layer, LayerSize } from "../../core/records";
import { layerTypes } from "../../core/registry";
import type { FilmPicture } from "../../engine/decode/api";
import { hasPicture, isForeign } from "../../engine/exact-picture";
import { glimpse, glimpseTime } from "../../engine/glimpses";
import { hasCard } from "../../engine/gpu";
import { addressOf, loadNow } from "../../engine/loading";
import { Media } from "../../engine/media/api";
import { Engine } from "../../engine/playback/api";
import { Renderer } from "../../engine/renderer/api";
import { isPassing } from "../../engine/renderer/lacks";
import { away, hand } from "../../engine/seeking";
import { shownLength } from "../../model/media-item";
import { askFor } from "../on-show";
import { fillPicture, importedItem, mediaSize } from "../source";
import { decorateBar } from "./bar";
import { initFreeze, whenFrozen } from "./freeze";
import { initPlayer } from "./player";

declare module "../../core/records" {
  interface LayerRuntime {
    /** The picture that a reversed clip showed last. */
    lastReversed?: ImageBitmap;
  }
}

/** False for a frame that its decoder has taken back. */
const usable = (frame: VideoFrame | ImageBitmap | HTMLCanvasElement): boolean =>
  ("displayWidth" in frame ? frame.displayWidth : frame.width) > 0;

/** What was decoded for the film being made. */
const decodedFor = ({ rt, data }: Layer): FilmPicture | null =>
  (Renderer.purpose === "film" && !data.freeze && rt.exportFrame) || null;

function reversedPicture(layer: Layer, t: number): ImageBitmap | null {
  const { VideoReverse } = App;
  const { rt } = layer;
  const picture = VideoReverse.frame(layer, App.mediaTimeAt(layer, t));
  if (picture) {
    rt.lastReversed = picture;
    return picture;
  }
  // Where decoding falls behind, the last picture is nearer than that of the element, which stands anywhere.
  const last = Renderer.purpose === "film" || !rt.revReady?.() ? null : rt.lastReversed;
  return last && usable(last) ? last : null;
}

function pictureAt(layer: Layer, t: number): CanvasImageSource | null {
  const { rt, data } = layer;
  askFor(rt);
  if (data.freeze && rt.freezeCanvas) return rt.freezeCanvas;
  const decoded = decodedFor(layer)?.whole;
  if (decoded && usable(decoded)) return decoded;
  const reversed = layer.reverse && !data.freeze;
  const prepared = reversed ? reversedPicture(layer, t) : null;
  if (prepared) return prepared;
  const { video, held } = rt;
  const isGone = Boolean(video && isForeign(video));
  const inPassing = video && (isGone || away.has(video)) && isPassing();
  const small = inPassing && glimpse(addressOf(video), glimpseTime(layer, App.mediaTimeAt(layer, t)));
  if (small) {
    // Of a film whose file has gone nothing better comes.
    Renderer.lacks(isGone ? "detail" : "part");
    return small;
  }
  const rests = video && !Engine.playing && video.currentTime === held?.time;
  if (held && (rests || video?.error)) return held.picture;
  if (isGone) return held?.picture ?? null;
  if (video) rt.pictured ||= hasPicture(video);
  return video && rt.pictured ? video : (held?.picture ?? null);
}

function drawNotice(ctx: CanvasRenderingContext2D, layer: Layer, { w, h }: LayerSize): void {
  ctx.fillStyle = "#2a2a2a";
  ctx.fillRect(-w / 2, -h / 2, w, h);
  ctx.fillStyle = "#aaa";
  ctx.font = `${Math.round(h / 14)}px sans-serif`;
  ctx.textAlign = "center";
  ctx.textBaseline = "middle";
  const { video, freezeReady } = layer.rt;
  const comes = video ? !isForeign(video) : freezeReady;
  const text = comes ? "Đang tải video..." : `Thiếu tệp: ${layer.name} (hãy nhập lại)`;
  ctx.fillText(text, 0, 0, w);
}

App.on("layer:left", (rt) => void delete rt.lastReversed);

layerTypes.add({
  id: "video",
  label: "Video",
  icon: "film",
  color: "#4f86c6",
  mediaKind: "video",
  hasAudio: true,

  create(layer, options) {
    const item = importedItem(options);
    fillPicture(layer, item, shownLength(item) || 5);
    layer.srcOffset = item.begin ?? 0;
  },

  init(layer) {
    const { url } = Media.get(layer.data.mediaId) ?? {};
    if (!url) return;
    if (layer.data.freeze) initFreeze(layer, url);
    else initPlayer(layer, url);
  },

  mediaEl: ({ data, rt }) => (data.freeze ? null : (rt.video ?? null)),
  whenReady: (layer) => (layer.data.freeze && layer.rt.freezeReady ? whenFrozen(layer) : null),
  mediaDuration: ({ data }) => (data.freeze ? 0 : Media.get(data.mediaId)?.duration || 0),
  getSize: (layer) => mediaSize(layer, { w: 1280, h: 720 }),
  decorateBar,
  picture: pictureAt,

  draw(ctx, layer, t, size) {
    const { w, h } = size;
    const decoded = decodedFor(layer)?.drawnOn(ctx, w, h);
    const picture = decoded && usable(decoded) ? decoded : App.layerType(layer)?.picture?.(layer, t);
    if (picture) {
      // The processor takes longer to shrink a film smoothly than to draw all of it, and nobody sees it in moving pictures.
      if (Renderer.purpose === "light" && !hasCard()) ctx.imageSmoothingEnabled = false;
      ctx.drawImage(picture, -w / 2, -h / 2, w, h);
    } else {
      if (layer.rt.video && hand.rests) loadNow(layer.rt.video);
      const isGone = Media.get(layer.data.mediaId)?.missing || layer.rt.video?.error;
      if (!isGone) Renderer.lacks("part");
      drawNotice(ctx, layer, size);
    }
  },
});
