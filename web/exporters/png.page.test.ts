import "../model";
import "../engine";
import "../layers";
import "./png";
import { expect, it, vi } from "vitest";
import { App } from "../core/app";
import { defaultComp } from "../model/comp";

const { Engine } = App;

it("saves the whole frame while the preview is reduced, named after its time", async () => {
  const comp = { ...defaultComp(), id: "C1", name: "a/b:c", width: 320, height: 180, fps: 30 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Project.addLayer("solid", {});
  Engine.start();
  Engine.proxyScale = () => 0.25;
  Engine.seek(1.5);
  Engine.render();
  expect(Engine.canvas.width).toBe(80);
  const context = { comp, options: {}, onProgress() {}, signal: null };
  const { blob, filename } = await App.reg.exporters.get("png")!.run(context);
  const { width, height } = await createImageBitmap(blob!);
  expect([width, height, filename, blob!.type]).toEqual([320, 180, "a_b_c-0-00-01-15.png", "image/png"]);
  expect(Engine.exporting).toBe(false);
  vi.spyOn(Engine.canvas, "toBlob").mockImplementation((done) => done(null));
  await expect(App.reg.exporters.get("png")!.run(context)).rejects.toThrow("Không tạo được ảnh");
});
