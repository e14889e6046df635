import { App } from "../../core/app";
import type { CompData, Layer, LayerSize } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { guarded } from "../../engine/renderer/report";
import { Inplace } from "../../model/inplace/api";
import { hasPicture, isFilm } from "../../model/layer";
import { compIn, timeInside } from "../../model/project/within";

type Ctx = CanvasRenderingContext2D;

/**
 * Width and height in pixels of a small canvas. The areas of all videos are filled on this canvas, to estimate how
 * much of the frame they cover.
 */
const CANVAS_SIDE_PX = 32;
/** If videos cover at least this share of a frame, the frame is encoded with the settings for camera pictures. */
const MIN_FILMED_SHARE = 0.5;

/** Determines which areas of the picture are covered by videos at one point in time. */
class FilmedPlaces {
  /** Whether the frame contains a visible layer that isn't a video. */
  hasOtherLayers = false;
  #hasFilm = false;

  paint(ctx: Ctx, { comp, layers }: CompData, t: number): void {
    const otherComp = comp === App.project.comp ? null : { comp, layers };
    Renderer.within({ cur: otherComp, plan: null }, () => {
      for (const layer of [...layers].reverse())
        if (Renderer.isActive(layer, t))
          guarded(ctx, layer, () => this.#layer(ctx, { comp, layers }, layer, t));
    });
  }

  /**
   * Returns the share of the frame that is covered by videos, from 0 to 1. The canvas is opaque where a video is
   * visible and transparent elsewhere, so the share is the average alpha.
   */
  shareOf(ctx: Ctx): number {
    if (!this.#hasFilm) return 0;
    const { data } = ctx.getImageData(0, 0, CANVAS_SIDE_PX, CANVAS_SIDE_PX);
    let sum = 0;
    for (let i = 3; i < data.length; i += 4) sum += data[i]!;
    return sum / (255 * CANVAS_SIDE_PX * CANVAS_SIDE_PX);
  }

  #layer(ctx: Ctx, { comp, layers }: CompData, layer: Layer, t: number): void {
    if (!layer.visible || !hasPicture(layer)) return;
    const content = this.#markerOf(layer, t);
    if (!content) return;
    const cover = (to: Ctx) => Renderer.drawCoverage(to, layer, t, content);
    if (layer.matte?.src) Renderer.drawMatted(ctx, comp, layers, layer, t, cover);
    else cover(ctx);
  }

  /**
   * The program marks the videos on a small canvas to measure how much of the frame they cover. Returns a function that
   * marks the area of a video, or of the videos in a nested composition. For an opaque layer above a video, the
   * function erases the area of this layer. Returns null for other layers.
   */
  #markerOf(layer: Layer, t: number) {
    const child = compIn(layer);
    if (child) return (to: Ctx, size: LayerSize) => this.#markVideosInside(to, size, layer, child, t);
    const isVideo = isFilm(layer);
    if (isVideo) this.#hasFilm = true;
    else this.hasOtherLayers = true;
    const hides =
      App.layerType(layer)?.isOpaque && this.#hasFilm && Renderer.isPlain(layer, t) && !layer.matte?.src;
    if (!isVideo && !hides) return null;
    return (to: Ctx, { w, h }: LayerSize) => {
      to.globalCompositeOperation = isVideo ? "source-over" : "destination-out";
      to.fillRect(-w / 2, -h / 2, w, h);
    };
  }

  #markVideosInside(ctx: Ctx, { w, h }: LayerSize, host: Layer, child: CompData, t: number): void {
    const { comp, layers } = child;
    const time = timeInside([host], t);
    const only = App.layerType(host)?.shownInside;
    ctx.save();
    ctx.translate(-w / 2, -h / 2);
    if (!Renderer.isOpenFrame(child)) {
      ctx.beginPath();
      ctx.rect(0, 0, comp.width, comp.height);
      ctx.clip();
    }
    Renderer.nest(host, comp.id, () => {
      if (!only) return this.paint(ctx, child, time);
      const shown = only(host, t);
      const otherComp = comp === App.project.comp ? null : child;
      if (shown)
        Renderer.within({ cur: otherComp, plan: null }, () =>
          this.#layer(ctx, { comp, layers }, shown, time),
        );
    });
    ctx.restore();
  }
}

/**
 * Whether most of the picture comes from videos. If only videos are visible, this is true even if they cover little
 * of the frame.
 */
export function isFilmed(time: number): boolean {
  const shown = Inplace.hostData();
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(CANVAS_SIDE_PX, CANVAS_SIDE_PX, { read: true });
    ctx.scale(CANVAS_SIDE_PX / shown.comp.width, CANVAS_SIDE_PX / shown.comp.height);
    const places = new FilmedPlaces();
    places.paint(ctx, shown, Inplace.hostTime(time));
    return !places.hasOtherLayers || places.shareOf(ctx) >= MIN_FILMED_SHARE;
  });
}
