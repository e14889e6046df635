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

/** Measures the stage and brings the view in line with it. */
function resize(): void {
  const stage = Viewer.stage!;
  Viewer.stageW = stage.clientWidth;
  Viewer.stageH = stage.clientHeight;
  Object.assign(Viewer.overlay!.style, { width: `${Viewer.stageW}px`, height: `${Viewer.stageH}px` });
  sizeOverlay();
  if (Viewer.fitMode) Viewer.fit();
  else Viewer.applyView();
}

/** Display scaling and page zoom change the screen's pixels without changing the stage. */
function watchResolution(): void {
  const query = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
  const changed = () => {
    resize();
    // Ruler, sound waves and whatever else is drawn for the screen's own pixels.
    notifyResize();
    watchResolution();
  };
  query.addEventListener("change", changed, { once: true });
}

/** A restart of the browser's graphics process leaves every canvas of the page blank: all are drawn anew. */
function watchGraphics(): void {
  const redraw = () => {
    Renderer.request();
    Viewer.drawOverlay();
    App.Timeline?.schedule();
  };
  window.addEventListener("contextrestored", redraw, true);
}

/** Focus moving into the stage must not scroll the picture away. */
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
