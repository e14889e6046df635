/*
 * Checks that a colour and a project card can still be read after a cross-origin picture has
 * tainted the viewer's canvas. Both are read once from a clean orange frame and must come out the
 * same afterwards.
 */
import "../model";
import "../engine";
import "../layers";
import { expect, test } from "vitest";
import { foreignPicture } from "../../tests/foreign";
import { App } from "../core/app";
import { defaultComp } from "../model/comp";
import { thumb } from "../projects/store/thumb";
import { colourAt } from "./colour-at";

test("colours and cards are taken from the picture also after something foreign was drawn into it", async () => {
  const comp = { ...defaultComp(), id: "C1", width: 320, height: 180 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Project.addLayer("solid", { color: "#ff8000" });
  const { Engine } = App;
  Engine.start();
  Engine.render();
  const before = [colourAt(9, 9), thumb()];
  expect(before).toEqual([expect.stringMatching(/^#/), expect.stringMatching(/^data:/)]);
  const foreign = await foreignPicture();
  // The canvas is tainted again before each reader, so neither depends on what the other left
  // behind.
  for (const read of [() => colourAt(9, 9), thumb]) {
    Engine.ctx.drawImage(foreign, 0, 0);
    // Proves that the taint took effect; otherwise the next check would show nothing.
    expect(() => Engine.canvas.toDataURL()).toThrow("Tainted");
    expect(before).toContain(read());
  }
});
