import { afterAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

const d = await Driver.open({ width: 1280, height: 800 });
afterAll(() => d.close());

const count = () => d.eval(() => window.App.project.layers.length);
const button = (name: string) => d.page.getByRole("button", { name, exact: true }).last();
const card = (name: string) => d.page.locator(".cl-card", { hasText: name });
const cards = () => d.page.locator(".cl-name").allTextContents();
const dragCard = async (name: string, to: { x: number; y: number }) => {
  await card(name).scrollIntoViewIfNeeded();
  const box = (await card(name).boundingBox())!;
  const before = await count();
  await d.drag({ x: box.x + 40, y: box.y + 40 }, to);
  await expect.poll(count).toBe(before + 1);
};
const dropCard = async (name: string, x: number, y: number) => dragCard(name, await d.at(x, y));

/** Adds a figure of simple parts to the composition, with a mark at the shoulder. */
function draw(skin: string): void {
  const { App } = window;
  App.edit("Vẽ nhân vật", () => {
    const part = (name: string, place: [number, number], size: [number, number], color: string) => {
      const layer = App.Project.addLayer("drawing", { select: false, start: 0, dur: 10, index: 0 });
      Object.assign(layer, { name, pos: place, data: { w: size[0], h: size[1] }, rt: {} });
      App.Project.ensureRt(layer);
      const pen = layer.rt.canvas!.getContext("2d") as OffscreenCanvasRenderingContext2D;
      pen.fillStyle = color;
      pen.fillRect(0, 0, ...size);
      App.Draw.pixelsChanged(layer);
      return layer;
    };
    part("hong", [960, 640], [160, 80], "#335577");
    part("Thân", [960, 500], [170, 240], "#6688cc");
    part("Nhóm/Đầu", [960, 290], [160, 170], skin);
    part("Tay trên trái", [1080, 470], [50, 170], skin).rotation = -20;
    part("dui_L", [1000, 750], [60, 170], "#335577");
    part("pivot:tay_tren_L", [1050, 400], [10, 10], "#ff0000");
  });
}

test("a figure rigs itself from its names: nothing moves, and the arm turns about its mark", async () => {
  await d.eval(draw, "#eebb99");
  const points = [
    [960, 290],
    [1080, 470],
    [1100, 530],
    [1000, 800],
  ] as const;
  const before = await d.colours(...points);
  await d.menu("Nhân vật", "Tự động rig nhân vật...");
  const rows = d.page.locator(".rig-parts > li");
  expect([await rows.count(), await d.page.locator(".rig-parts > .found").count()]).toEqual([18, 5]);
  expect(await rows.nth(6).innerText()).toMatch(/tay_tren_L\s+Cánh tay trái — điểm pivot/);
  await button("Rig").click();
  await d.check();
  await d.said(/^Đã rig 5\/18 bộ phận \(Người thật\) • 1 điểm xoay từ lớp pivot • thiếu:/);
  expect(await d.colours(...points)).toEqual(before);
  const shoulder = await d.eval(() => {
    const { App } = window;
    const arm = App.project.layers.find(({ name }) => name === "Tay trên trái")!;
    App.edit("Xoay", () => App.Anim.setValue(arm, "rotation", -100));
    const { x, y } = App.Renderer.anchorWorld(arm, 0);
    return [Math.round(x), Math.round(y)];
  });
  expect(shoulder).toEqual([1050, 400]);
  expect((await d.colours([1100, 530]))[0]).not.toBe(before[2]);
  await d.keys("Control+z");
});

test("it is saved with a picture, and is still there after the page was opened again", async () => {
  await d.menu("Nhân vật", "Hiện panel Thư viện");
  await d.click(".tl-bar");
  await button("+ Lưu").click();
  await d.page.locator(".dlg input[type=text]").fill("Đầu tròn");
  await button("Lưu").click();
  await card("Đầu tròn").waitFor();
  await d.check();
  const size = () =>
    card("Đầu tròn")
      .locator("img")
      .evaluate((image: HTMLImageElement) => [image.naturalWidth, image.naturalHeight]);
  const [width, height] = await size();
  expect([height, width! < 100]).toEqual([160, true]);
  await d.screenshot("characters-saved");
  await d.load();
  await d.menu("Nhân vật", "Hiện panel Thư viện");
  expect([await cards(), (await size())[1]]).toEqual([["Đầu tròn"], 160]);
});

test("dropped on the picture it stands there; one undo removes it; two copies live apart", async () => {
  await dropCard("Đầu tròn", 600, 500);
  const [host] = await d.eval(() => window.App.project.layers.map(({ name, pos }) => ({ name, pos })));
  expect([host!.name, ...host!.pos.map((value) => Math.round(value / 10))]).toEqual(["Đầu tròn", 60, 50]);
  await expect.poll(() => d.colours([600, 460])).toEqual(["#6688cc"]);
  await d.keys("Control+z");
  expect(
    await d.eval(() => [window.App.project.layers.length, window.App.Project.allComps().length]),
  ).toEqual([0, 1]);
  await dropCard("Đầu tròn", 500, 500);
  await dropCard("Đầu tròn", 1400, 500);
  await d.eval(() => {
    const { App } = window;
    const { layers } = App.Project.getCompData(App.project.layers[0]!.data.compId)!;
    App.edit("Ẩn", () => {
      layers.find(({ name }) => name === "Thân")!.visible = false;
    });
  });
  await d.check();
  expect(await d.colours([500, 460], [1400, 460])).toEqual(["#6688cc", "#000000"]);
});

test("names are found without accents, and a star brings a card to the front", async () => {
  await d.drop(".cl-grid", media("picture.png"));
  await card("picture").waitFor();
  expect(await cards()).toEqual(["picture", "Đầu tròn"]);
  await d.page.getByPlaceholder("Tìm theo tên...").fill("dau");
  await expect.poll(cards).toEqual(["Đầu tròn"]);
  await d.page.getByPlaceholder("Tìm theo tên...").fill("");
  await card("Đầu tròn").hover();
  await card("Đầu tròn").getByTitle("Yêu thích (ghim lên đầu)").click();
  await d.page.locator(".cl-card.fav").waitFor();
  expect(await cards()).toEqual(["Đầu tròn", "picture"]);
  await d.page.locator(".cl-filter select").selectOption("image");
  expect([await cards(), await d.text(".cl-tabs .on")]).toEqual([["picture"], "Media"]);
  await d.page.getByRole("tab", { name: "Tất cả" }).click();
  await d.page.locator(".cl-filter select").selectOption("");
  expect(await d.eval(() => window.App.Media.list().length)).toBe(0);
});

test("media go to the picture and the timeline, each file once", async () => {
  await d.drop(".cl-grid", media("clip.mp4"));
  await card("clip").waitFor();
  await d.drop(".cl-grid", media("song.mp3"));
  await card("song").getByTitle("Nghe thử").click();
  await card("song").getByTitle("Dừng").click();
  await card("song").hover();
  await card("song").getByTitle("Xóa khỏi thư viện máy này").click();
  await button("Xóa").click();
  await card("song").waitFor({ state: "detached" });
  const before = await d.eval(() => window.App.project.layers.length);
  await dropCard("picture", 300, 300);
  const row = (await d.page.locator(".tl-row .tl-track").first().boundingBox())!;
  await dragCard("picture", { x: row.x + 200, y: row.y + row.height / 2 });
  await d.check();
  const added = await d.eval(() => window.App.project.layers.map(({ type, start }) => ({ type, start })));
  const pictures = added.filter(({ type }) => type === "image");
  expect([
    added.length - before,
    pictures.length,
    await d.eval(() => window.App.Media.list().length),
  ]).toEqual([2, 2, 1]);
  expect(pictures.some(({ start }) => start > 0)).toBe(true);
});

test("the head of another character fits, and its motion goes on", async () => {
  await d.eval(() => window.App.Project.newProject());
  await d.eval(draw, "#55aa33");
  await d.eval(() => {
    const { App } = window;
    App.CharRig!.rig();
    const head = App.project.layers.find(({ name }) => name === "Nhóm/Đầu")!;
    App.edit("Khóa", () => App.Anim.setKey(head, "rotation", 2, 15));
    App.setSelection([head.id]);
  });
  expect((await d.colours([960, 290]))[0]).toBe("#55aa33");
  await button("Đổi bộ phận").click();
  await d.screenshot("characters-swap");
  await button("Đổi").click();
  await d.said("Đã đổi 1 bộ phận từ “Đầu tròn”");
  await d.check();
  expect((await d.colours([960, 290]))[0]).toBe("#eebb99");
  expect(
    await d.eval(
      () => window.App.project.layers.find(({ name }) => name === "Nhóm/Đầu")!.keys["rotation"]!.length,
    ),
  ).toBe(1);
  expect((await d.steps()).at(-1)).toBe("Đổi bộ phận nhân vật");
});

test("everything goes into one file and comes back from it", async () => {
  const download = d.page.waitForEvent("download");
  await button("Xuất .kivlib").click();
  const path = await (await download).path();
  await d.said(/^Đã xuất 3 mục thư viện \([\d.]+ [KM]B\)/);
  for (const name of await cards()) {
    await card(name).hover();
    await card(name).getByTitle("Xóa khỏi thư viện máy này").click();
    await button("Xóa").click();
    await card(name).waitFor({ state: "detached" });
  }
  const { rename } = await import("node:fs/promises");
  await rename(path, `${path}.kivlib`);
  const steps = await d.steps();
  await d.drop(".cl-grid", `${path}.kivlib`);
  await card("clip").waitFor();
  expect(await cards()).toEqual(["Đầu tròn", "clip", "picture"]);
  expect(await d.steps()).toEqual(steps);
  await d.screenshot("characters-library");
});
