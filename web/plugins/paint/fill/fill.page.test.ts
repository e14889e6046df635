import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../growth";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { cropOf, penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { UI } from "../../../ui/api";

const { History, Project, Renderer } = App;
const [W, H] = [300, 200];
UI.toast = vi.fn();

/** Adds a drawing whose bitmap is cropped closely around a ring. */
function ring(fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.addLayer("drawing"), fields);
  const pen = penOf(layer.rt.canvas!);
  pen.lineWidth = 10;
  pen.strokeStyle = "#0000ff";
  pen.strokeRect(110, 60, 80, 80);
  layer.rt.canvas = cropOf(layer.rt.canvas!, 100, 50, 100, 100);
  Object.assign(layer.data, { w: 100, h: 100 });
  App.setSelection([layer.id]);
  return layer;
}

function colours(): string[] {
  const ctx = new OffscreenCanvas(W, H).getContext("2d") as unknown as CanvasRenderingContext2D;
  Renderer.render(ctx, 0, { transparent: true });
  // Points inside the ring, on the ring, outside, and in the corner of the composition.
  return [
    [150, 100],
    [110, 100],
    [50, 100],
    [299, 199],
  ].map(([x, y]) => [...ctx.getImageData(x!, y!, 1, 1).data].map((v) => (v > 127 ? 1 : 0)).join(""));
}

const fillAt = (x: number, y: number) =>
  App.reg.tools.get("fill")!.onPointerDown!({ button: 0, x, y } as never);

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: W, height: H });
  Object.assign(App.state, { fg: "#ff0000" });
});

test("a fill stays inside its outline, or takes all around the drawing, which grows; undo gives all back", () => {
  const layer = ring();
  fillAt(150, 100);
  expect([colours(), layer.rt.canvas!.width]).toEqual([["1001", "0011", "0000", "0000"], 100]);
  fillAt(20, 20);
  expect([colours(), layer.rt.canvas!.width > W]).toEqual([["1001", "0011", "1001", "1001"], true]);
  History.undo();
  expect(colours()).toEqual(["1001", "0011", "0000", "0000"]);
  History.undo();
  expect(colours()).toEqual(["0000", "0011", "0000", "0000"]);
  History.redo();
  History.redo();
  expect(colours()).toEqual(["1001", "0011", "1001", "1001"]);
});

test("with a locked alpha a fill only colours what is there", () => {
  ring({ alphaLock: true });
  fillAt(150, 100);
  expect(colours()).toEqual(["0000", "0011", "0000", "0000"]);
  fillAt(110, 100);
  expect(colours()).toEqual(["0000", "1001", "0000", "0000"]);
});
