import { App } from "../../core/app";
import { panels } from "../../core/registry";
import { util } from "../../core/util";
import { Engine } from "../../engine/playback/api";
import { Renderer } from "../../engine/renderer/api";
import { notifyResize } from "../../shell/docks/render";
import { UI } from "../../ui/api";
import { dropKindOf } from "../api";
import { toolCursor, Viewer } from "./api";
import { buildBar } from "./bar";
import { listen } from "./input";
import { sizeOverlay } from "./overlay";
import { reducedPicture, refreshReduced } from "./reduced";

const { h } = util;

/** Measures the viewer's drawing area ("stage") and updates the view. */
function resize(): void {
  const stage = Viewer.stage!;
  Viewer.stageW = stage.clientWidth;
  Viewer.stageH = stage.clientHeight;
  Object.assign(Viewer.overlay!.style, { width: `${Viewer.stageW}px`, height: `${Viewer.stageH}px` });
  sizeOverlay();
  if (Viewer.fitMode) Viewer.fit();
  else Viewer.applyView();
}

/**
 * Watches the display scale and the page zoom. They change the number of device pixels, but not the viewer's size in
 * CSS pixels.
 */
function watchResolution(): void {
  const query = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
  const changed = () => {
    resize();
    // Canvases outside the viewer, such as the timeline's ruler, are also drawn in device pixels and must be redrawn.
    notifyResize();
    watchResolution();
  };
  query.addEventListener("change", changed, { once: true });
}

/** Redraws all canvases after a restart of the browser's graphics process, because the restart leaves them blank. */
function watchGraphics(): void {
  const redraw = () => {
    Renderer.request();
    Viewer.drawOverlay();
    App.Timeline?.schedule();
  };
  window.addEventListener("contextrestored", redraw, true);
}

/**
 * Browsers scroll an element into view when it gets the focus. The viewer must never scroll, so this function undoes
 * such scrolling.
 */
function keepInPlace(stage: HTMLElement): void {
  stage.addEventListener("scroll", () => {
    if (!stage.scrollLeft && !stage.scrollTop) return;
    stage.scrollTo(0, 0);
    Viewer.drawOverlay();
  });
}

function acceptDrops(stage: HTMLElement): void {
  stage.addEventListener("dragover", (event) => {
    if (dropKindOf(event)) event.preventDefault();
  });
  stage.addEventListener("drop", (event) => {
    const kind = dropKindOf(event);
    if (!kind) return;
    event.preventDefault();
    event.stopPropagation();
    const { x, y } = Viewer.clientToStage(event.clientX, event.clientY);
    kind.drop(event.dataTransfer!.getData(kind.type), { point: Viewer.screenToComp(x, y) });
  });
}

function follow(): void {
  App.on("comp:changed", () => {
    if (!Viewer.switchComp()) {
      if (Viewer.fitMode) Viewer.fit();
      else Viewer.applyView();
    }
    UI.refreshTabs();
  });
  App.on("project:changed", (change) => {
    if (change?.comp) UI.refreshTabs();
  });
  App.on("frame:rendered", () => {
    refreshReduced();
    Viewer.drawOverlay();
  });
  App.on("selection:changed", () => Viewer.drawOverlay());
  App.on("tool:changed", () => {
    Viewer.setCursor(toolCursor());
    Viewer.drawOverlay();
  });
}

function create(body: HTMLElement) {
  Viewer.wrap = h("div", { class: "comp-wrap" }, Engine.canvas, reducedPicture);
  Viewer.overlay = h("canvas", { class: "viewer-overlay" });
  Viewer.octx = Viewer.overlay.getContext("2d")!;
  Viewer.stage = h("div", { class: "viewer-stage" }, Viewer.wrap, Viewer.overlay);
  body.classList.add("viewer");
  body.append(Viewer.stage, buildBar());
  follow();
  listen(Viewer.overlay);
  acceptDrops(Viewer.stage);
  keepInPlace(Viewer.stage);
  new ResizeObserver(resize).observe(Viewer.stage);
  window.addEventListener("resize", () => {
    if (sizeOverlay()) resize();
  });
  watchResolution();
  watchGraphics();
  resize();
  return { onShow: () => void setTimeout(resize) };
}

panels.add({
  id: "viewer",
  title: () => `Bố cục: ${Viewer.dispComp()?.name ?? ""}`,
  dock: "center",
  order: 10,
  create,
});
