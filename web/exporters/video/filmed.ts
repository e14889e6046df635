import { App } from "../../core/app";
import type { CompData, Layer, LayerSize } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { guarded } from "../../engine/renderer/report";
import { Inplace } from "../../model/inplace/api";
import { hasPicture, isFilm } from "../../model/layer";
import { compIn, timeInside } from "../../model/project/within";

type Ctx = CanvasRenderingContext2D;

/** Of the picture that only the films are painted in. */
const SIDE = 32;
/** Covered by so much of films, a picture is like one of a camera. */
const MOST = 0.5;

/** One look at where the films are seen. */
class FilmedPlaces {
  /** Something else than films is seen. */
  isDrawn = false;
  #hasFilm = false;

  paint(ctx: Ctx, { comp, layers }: CompData, t: number): void {
    const cur = comp === App.project.comp ? null : { comp, layers };
    Renderer.within({ cur, plan: null }, () => {
      for (const layer of [...layers].reverse())
        if (Renderer.isActive(layer, t))
          guarded(ctx, layer, () => this.#layer(ctx, { comp, layers }, layer, t));
    });
  }

  /** The covered part of the canvas. */
  shareOf(ctx: Ctx): number {
    if (!this.#hasFilm) return 0;
    const { data } = ctx.getImageData(0, 0, SIDE, SIDE);
    let sum = 0;
    for (let i = 3; i < data.length; i += 4) sum += data[i]!;
    return sum / (255 * SIDE * SIDE);
  }

  #layer(ctx: Ctx, { comp, layers }: CompData, layer: Layer, t: number): void {
    if (!layer.visible || !hasPicture(layer)) return;
    const content = this.#contentOf(layer, t);
    if (!content) return;
    const cover = (to: Ctx) => Renderer.drawCoverage(to, layer, t, content);
    if (layer.matte?.src) Renderer.drawMatted(ctx, comp, layers, layer, t, cover);
    else cover(ctx);
  }

  /** What shows the films in the layer; null when there can't be any. */
  #contentOf(layer: Layer, t: number) {
    const child = compIn(layer);
    if (child) return (to: Ctx, size: LayerSize) => this.#inside(to, size, layer, child, t);
    const filmed = isFilm(layer);
    if (filmed) this.#hasFilm = true;
    else this.isDrawn = true;
    const hides =
      App.layerType(layer)?.isOpaque && this.#hasFilm && Renderer.isPlain(layer, t) && !layer.matte?.src;
    if (!filmed && !hides) return null;
    return (to: Ctx, { w, h }: LayerSize) => {
      to.globalCompositeOperation = filmed ? "source-over" : "destination-out";
      to.fillRect(-w / 2, -h / 2, w, h);
    };
  }

  #inside(ctx: Ctx, { w, h }: LayerSize, host: Layer, child: CompData, t: number): void {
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
      const cur = comp === App.project.comp ? null : child;
      if (shown) Renderer.within({ cur, plan: null }, () => this.#layer(ctx, { comp, layers }, shown, time));
    });
    ctx.restore();
  }
}

/**
 * Most of the picture at a time comes from films. One that is put together from nothing else is taken as such, however
 * little of the frame they cover.
 */
export function isFilmed(time: number): boolean {
  const shown = Inplace.hostData();
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(SIDE, SIDE, { read: true });
    ctx.scale(SIDE / shown.comp.width, SIDE / shown.comp.height);
    const places = new FilmedPlaces();
    places.paint(ctx, shown, Inplace.hostTime(time));
    return !places.isDrawn || places.shareOf(ctx) >= MOST;
  });
}
