import "../model";
import "../engine";
import "../layers";
import "./png";
import { afterEach, expect, it, vi } from "vitest";
import { numberIn } from "../../tests/counter";
import { foreignPicture } from "../../tests/foreign";
import counterUrl from "../../tests/media/counter.mp4?url";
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

  Engine.ctx.drawImage(await foreignPicture(), 0, 0);
  expect(() => Engine.canvas.toDataURL()).toThrow("Tainted");
  expect((await App.reg.exporters.get("png")!.run(context)).blob).toBeTruthy();

  vi.spyOn(Engine.canvas, "toBlob").mockImplementation((done) => done(null));
  await expect(App.reg.exporters.get("png")!.run(context)).rejects.toThrow("Không tạo được ảnh");
});

afterEach(() => vi.restoreAllMocks());

it("waits for the picture of a clip that was sought a moment before", async () => {
  const file = new File([await (await fetch(counterUrl)).blob()], "đếm.mp4", { type: "video/mp4" });
  const [{ id: mediaId }] = await App.Media.importFiles([file]);
  const comp = { ...defaultComp(), id: "C1", width: 160, height: 32, fps: 30, duration: 5 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Project.addLayer("video", { mediaId }).start = 0;
  Engine.syncSize();
  const numbers: number[] = [];
  for (const frame of [30, 90, 12]) {
    Engine.seek(frame / 30);
    const context = { comp, options: {}, onProgress() {}, signal: null };
    const { blob } = await App.reg.exporters.get("png")!.run(context);
    numbers.push(numberIn(await createImageBitmap(blob!)));
  }
  expect(numbers).toEqual([30, 90, 12]);
});
