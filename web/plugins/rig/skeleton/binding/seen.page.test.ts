import { beforeEach, expect, test } from "vitest";
import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { endMove, movedOnCanvas } from "../../../../tools/edited-layers";
import { Skeleton } from "../../skeleton-api";
import { figure, picture } from "../test-kit";

const { Anim, Engine, History, Project, Renderer } = App;
const Shape = App.Shape!;

const square = (side: number) => [0, 0, 0, 0, 0, 0, side, 0, 0, 0, 0, 0, side, side, 0, 0, 0, 0];

/**
 * Creates a face that fills most of the frame, with an eye that can be attached to a bone. The eye never reaches the
 * edge of the face.
 */
function face(): { layer: Layer; eye: string } {
  const layer = Project.addLayer("shape", { select: false, start: 0, dur: 10 });
  Object.assign(layer, { pos: [200, 100], scale: [90, 90] });
  Shape.addPath(layer, square(900));
  const eye = Shape.addGroup(layer, { name: "mắt" });
  Shape.addPath(layer, square(120), { group: eye });
  const { store } = Shape.groupList(layer).find(({ id }) => id === eye)!;
  Object.assign(store, { fill: { on: true, color: "#ff0000", opacity: 100 }, tf: { posX: 400, posY: 400 } });
  return { layer, eye };
}

const pixels = (ctx: CanvasRenderingContext2D) =>
  ctx.getImageData(0, 0, ctx.canvas.width, ctx.canvas.height).data;

const canvas = () => {
  const { width, height } = App.project.comp;
  return new OffscreenCanvas(width, height).getContext("2d", {
    alpha: false,
    willReadFrequently: true,
  }) as never as CanvasRenderingContext2D;
};

/** Returns how many colour values differ from those of a newly drawn picture. */
function differingValues(shown: CanvasRenderingContext2D, t: number): number {
  const anew = canvas();
  Renderer.within({ purpose: "whole" }, () => Renderer.render(anew, t));
  const there = pixels(anew);
  return pixels(shown).filter((value, i) => Math.abs(value - there[i]!) > 3).length;
}

beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
  Engine.start();
});

test("a part of a shape that hangs on a bone comes along when the skeleton or its parent is turned by hand", () => {
  const s = figure();
  const carrier = picture({ pos: [900, 500] });
  const { layer, eye } = face();
  picture({ pos: [500, 300] });
  expect(Skeleton.attachGroup(layer, eye, s, "head")).toBe(true);
  Project.setParent(s, carrier, true);
  Engine._dirty = true;
  Engine.render();
  for (const turned of [s, carrier]) {
    App.setSelection([turned.id]);
    const tx = History.begin("Xoay");
    for (const rotation of [5, 12, 30]) {
      turned.rotation = rotation;
      movedOnCanvas();
      Engine.render();
      expect(differingValues(Engine.ctx, 0)).toBe(0);
    }
    endMove(tx);
    Engine.render();
    expect(differingValues(Engine.ctx, 0)).toBe(0);
  }
});

test("what changes inside of a shape is seen in each frame of a film: a part on a bone, and a path", () => {
  const { layer, eye } = face();
  const { layer: other, eye: mouth } = face();
  const s = figure();
  Skeleton.attachGroup(layer, eye, s, "head");
  const path = Shape.groupList(other).find(({ id }) => id === mouth)!.paths[0]!;
  for (const [t, angle] of [
    [0, 0],
    [1, 40],
  ] as const) {
    Anim.setKey(s, "bone:head", t, angle);
    Anim.setKey(other, `mask:${path.id}:path`, t, square(120 + 2 * angle));
  }
  for (const only of [layer, other]) {
    for (const one of [layer, other]) one.visible = one === only;
    const film = canvas();
    const seen = new Set<string>();
    for (const t of [0, 0.1, 0.2, 0.3]) {
      Renderer.within({ purpose: "film" }, () => Renderer.render(film, t));
      expect(differingValues(film, t)).toBe(0);
      seen.add(String(pixels(film).reduce((sum, value, i) => sum + value * (i % 977), 0)));
    }
    expect(seen.size).toBe(4);
  }
});
