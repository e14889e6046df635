import { App } from "../../core/app";
import type { Layer, LayerSize } from "../../core/records";
import { layerTypes } from "../../core/registry";
import type { FilmPicture } from "../../engine/decode/api";
import { hasPicture, taintsCanvas } from "../../engine/exact-picture";
import { hasCard } from "../../engine/gpu";
import { fileUrlOf, loadNow } from "../../engine/loading";
import { Media } from "../../engine/media/api";
import { Engine } from "../../engine/playback/api";
import { previewAt, previewTime } from "../../engine/previews";
import { Renderer } from "../../engine/renderer/api";
import { isForViewer } from "../../engine/renderer/missing";
import { notAtPlayhead, playheadMotion, unreachedTime } from "../../engine/seeking";
import { standInAt } from "../../engine/stand-ins";
import { shownLength } from "../../model/media-item";
import { noteNeeded } from "../on-show";
import { fillPicture, importedItem, mediaSize } from "../source";
import { decorateBar } from "./bar";
import { captureAgain, initFreeze, noteUse, whenFrozen } from "./freeze";
import "./freeze-memory";
import { initPlayer } from "./player";

declare module "../../core/records" {
  interface LayerRuntime {
    /** The last picture that a reversed clip has shown. */
    lastReversed?: ImageBitmap;
  }
}

/** Returns false for a frame that its decoder has already closed. */
const isOpenFrame = (frame: VideoFrame | ImageBitmap | HTMLCanvasElement): boolean =>
  ("displayWidth" in frame ? frame.displayWidth : frame.width) > 0;

/** Returns the picture that the running export has decoded for this layer; null otherwise. */
const exportPicture = ({ rt, data }: Layer): FilmPicture | null =>
  (Renderer.purpose === "film" && !data.freeze && rt.exportFrame) || null;

function reversedPicture(layer: Layer, t: number): ImageBitmap | null {
  const { VideoReverse } = App;
  const { rt } = layer;
  const picture = VideoReverse.frame(layer, App.mediaTimeAt(layer, t));
  if (picture) {
    rt.lastReversed = picture;
    return picture;
  }
  // If the frames of the reversed video aren't decoded in time, show the previous one again. Don't show the video
  // element instead: it can't play backwards, so its picture may be from a completely different time.
  const last = Renderer.purpose === "film" || !rt.revReady?.() ? null : rt.lastReversed;
  return last && isOpenFrame(last) ? last : null;
}

/**
 * Returns a small preview picture if the video's file is missing, or while the video is still seeking to the
 * playhead. Returns null if the video itself can be shown.
 */
function previewPicture(layer: Layer, t: number): CanvasImageSource | null {
  const { video } = layer.rt;
  if (!video || !isForViewer()) return null;
  // A video element whose file is missing must not be drawn. The browser would treat the canvas like one with
  // pictures from another website, and would refuse to return its pixels.
  const isFileMissing = taintsCanvas(video);
  if (!isFileMissing && !notAtPlayhead.has(video)) return null;
  const picture = previewAt(fileUrlOf(video), previewTime(layer, App.mediaTimeAt(layer, t)));
  // "part": the video is still seeking, so the frame is drawn again when it has reached the playhead. "detail": the
  // frame stays as it is, because a missing file will never load.
  if (picture) Renderer.reportMissing(isFileMissing ? "detail" : "part");
  return picture || null;
}

/** Returns the video element, or the separately decoded picture (`held`) if the element can't show the present time. */
function elementPicture({ rt }: Layer): CanvasImageSource | null {
  const { video, held } = rt;
  if (!video || taintsCanvas(video)) return held?.picture ?? null;
  const isHeldCurrent = !Engine.playing && video.currentTime === held?.time;
  if (held && (isHeldCurrent || video.error || unreachedTime(video) !== undefined)) return held.picture;
  rt.pictured ||= hasPicture(video);
  return rt.pictured ? video : (held?.picture ?? null);
}

/**
 * Whether frames are drawn at once even if pictures aren't ready: in the viewer, and in a film that is recorded during
 * playback.
 */
const canNotWait = (): boolean => isForViewer() || (Engine.exporting && Engine.playing);

/**
 * Returns the picture of a freeze frame. If this picture isn't in memory, but the frame must be drawn at once, returns
 * a small copy.
 */
function frozenPicture(layer: Layer): CanvasImageSource | null {
  const { freezeCanvas, freezeStored } = layer.rt;
  if (freezeCanvas && !isForViewer()) noteUse(layer.rt);
  if (freezeCanvas) return freezeCanvas;
  captureAgain(layer);
  if (!freezeStored || !canNotWait()) return null;
  Renderer.reportMissing("part");
  return freezeStored.preview;
}

/** Returns the best picture of the clip that is available now. */
function pictureAt(clip: Layer, t: number): CanvasImageSource | null {
  // A frame may show several moments of the same clip, for example if its composition is nested twice. Each further
  // moment is then shown by a copy of the layer, which `standInAt` returns.
  const layer = standInAt(clip, t);
  const { rt, data } = layer;
  noteNeeded(rt);
  if (data.freeze) return frozenPicture(layer);
  const decoded = exportPicture(layer)?.whole;
  if (decoded && isOpenFrame(decoded)) return decoded;
  const reversed = layer.reverse ? reversedPicture(layer, t) : null;
  return reversed ?? previewPicture(layer, t) ?? elementPicture(layer);
}

function drawNotice(ctx: CanvasRenderingContext2D, layer: Layer, { w, h }: LayerSize): void {
  ctx.fillStyle = "#2a2a2a";
  ctx.fillRect(-w / 2, -h / 2, w, h);
  ctx.fillStyle = "#aaa";
  ctx.font = `${Math.round(h / 14)}px sans-serif`;
  ctx.textAlign = "center";
  ctx.textBaseline = "middle";
  const { video, freezeReady } = layer.rt;
  const comes = video ? !taintsCanvas(video) : freezeReady;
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
    if (layer.data.freeze) initFreeze(layer);
    else initPlayer(layer, url);
  },

  mediaEl: ({ data, rt }) => (data.freeze ? null : (rt.video ?? null)),
  whenReady: (layer) => (layer.data.freeze && layer.rt.freezeReady ? whenFrozen(layer) : null),
  isStored: ({ rt }) => Boolean(rt.freezeStored && !rt.freezeCanvas),
  mediaDuration: ({ data }) => (data.freeze ? 0 : Media.get(data.mediaId)?.duration || 0),
  getSize: (layer) => mediaSize(layer, { w: 1280, h: 720 }),
  decorateBar,
  picture: pictureAt,

  draw(ctx, clip, t, size) {
    const layer = standInAt(clip, t);
    const { w, h } = size;
    const decoded = exportPicture(layer)?.drawnOn(ctx, w, h);
    const picture = decoded && isOpenFrame(decoded) ? decoded : App.layerType(layer)?.picture?.(layer, t);
    if (picture) {
      // Without a graphics card, smooth scaling takes longer than drawing everything else, and nobody notices the
      // difference during playback.
      if (Renderer.purpose === "light" && !hasCard()) ctx.imageSmoothingEnabled = false;
      ctx.drawImage(picture, -w / 2, -h / 2, w, h);
    } else {
      if (layer.rt.video && playheadMotion.isStill) loadNow(layer.rt.video);
      const isGone = Media.get(layer.data.mediaId)?.missing || layer.rt.video?.error;
      if (!isGone) Renderer.reportMissing("part", layer);
      drawNotice(ctx, layer, size);
    }
  },
});
