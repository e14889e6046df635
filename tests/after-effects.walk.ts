/*
 * Exports a project to an After Effects package through the editor's menu, then runs the packaged
 * script in a test kit and checks the composition that it builds. The zip file is read inside the
 * page, because the export lies in the browser's private file system.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { runInAfterEffects } from "../web/plugins/interchange/after-effects/script/test-kit";
import { Driver, media } from "./driver";

let app: Driver;
beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app?.close());

test("a project goes into a package by the menu, and its script builds the project from the unpacked files", async () => {
  await app.drop({ x: 600, y: 300 }, media("picture.png"));
  await app.page.locator(".tl-row.layer").waitFor();
  await app.click(`.btn:text-is("+ Văn bản")`);
  await app.menu("Tệp", "Xuất sang After Effects...");
  await app.saveExport();
  const { names, script } = await app.eval(async () => {
    const folder = await navigator.storage.getDirectory();
    const zip = await window.App.Zip.read(await (await folder.getFileHandle("Bo_cuc_1_AE.zip")).getFile());
    return { names: zip.names, script: await zip.text(zip.names.find((name) => name.endsWith(".jsx"))!) };
  });
  const files = names.map((name) => `/home/${name}`);
  const film = runInAfterEffects(script, { files, script: files[0] });
  // The text was added after the picture and is expected before it, so the list runs from the top
  // layer down.
  expect(film.comp("Bố cục 1").all.map(({ name }) => name)).toEqual(["Văn bản", "picture.png"]);
  expect(film.summary).toContain("- 1 bố cục, 2 lớp, 0 keyframe, 0 mặt nạ, 1 tệp media.");
});
