import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

const drawings = () =>
  app.eval(() =>
    window.App.project.layers.map(({ type, data, rt }) => [type, data.w, data.h, rt.strokeLog?.length ?? 0]),
  );
const take = (colour: string) =>
  app.eval((fg) => {
    window.App.state.fg = fg;
    window.App.emit("color:changed", {});
  }, colour);

/** Holds keys down while `work` runs. */
async function holding(keys: string[], work: () => Promise<void>): Promise<void> {
  for (const key of keys) await app.page.keyboard.down(key);
  await work();
  for (const key of keys) await app.page.keyboard.up(key);
}

const drag = async (from: [number, number], to: [number, number]) =>
  app.drag(await app.at(...from), await app.at(...to));

const BLACK = "#000000";
const RED = "#ff0000";
const BLUE = "#0000ff";

beforeAll(async () => {
  app = await Driver.open({ roundTrip: false });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(async () => {
    const { App } = window;
    await App.Projects.create();
    App.setSelection([]);
    App.Brush.reset("brush");
    App.Brush.reset("eraser");
    App.Brush.set("brush", "size", 40);
  });
  await take(RED);
  await app.keys("b");
});

test("the first stroke makes its layer; a click with Ctrl goes on from its end; what was drawn is there tomorrow", async () => {
  await drag([300, 300], [900, 300]);
  expect([await app.steps(), await drawings()]).toEqual([
    ["Tạo lớp vẽ", "Nét cọ"],
    [["drawing", 1920, 1080, 1]],
  ]);
  await holding(["Control"], async () => app.click(await app.at(900, 900)));
  expect(await app.colours([600, 300], [900, 600], [600, 600])).toEqual([RED, RED, BLACK]);
  await app.keys("/");
  await take(BLUE);
  await drag([600, 100], [600, 500]);
  expect(await app.colours([600, 300], [600, 200])).toEqual([BLUE, BLACK]);
  await app.keys("e");
  await drag([800, 100], [800, 500]);
  const drawn = await app.colours([600, 300], [800, 300], [900, 600]);
  expect(drawn).toEqual([BLUE, BLACK, RED]);

  await app.eval(() => window.App.Projects.save());
  await app.load({ home: true });
  await expect.poll(drawings).toEqual([["drawing", 1920, 1080, 4]]);
  await expect.poll(() => app.colours([600, 300], [800, 300], [900, 600])).toEqual(drawn);
  expect(await app.eval(() => window.App.project.layers[0]!.alphaLock)).toBe(true);
});

test("an outline is filled, its colour picked from the picture, and the brush sized by a drag", async () => {
  await app.page.keyboard.press("b");
  const ring = Array.from({ length: 25 }, (_, i): [number, number] => [
    900 + 300 * Math.cos((i / 24) * 6.4),
    540 + 300 * Math.sin((i / 24) * 6.4),
  ]);
  await app.stroke(...ring);
  await take(BLUE);
  await app.keys("Shift+G");
  await app.click(await app.at(900, 540));
  expect([await app.colours([900, 540], [300, 540]), (await app.steps()).at(-1)]).toEqual([
    [BLUE, BLACK],
    "Đổ màu",
  ]);

  const before = (await app.steps()).length;
  await take("#123456");
  await app.keys("b");
  await holding(["Alt"], () => drag([200, 200], [900, 540]));
  await app.said("Đã lấy màu #0000FF");
  const from = await app.at(900, 540);
  await holding(["Alt", "Control"], () => app.drag(from, { dx: 20, dy: 0 }));
  const size = await app.eval(() => Math.round(40 + 40 / window.App.Viewer.effZoom()));
  await app.said(`Cỡ cọ ${size} px • độ cứng 100%`);
  expect((await app.steps()).length).toBe(before);
});

test("a pen held still picks a colour and leaves no trace; another tool in mid-stroke takes the stroke back", async () => {
  await drag([300, 300], [900, 300]);
  await take(BLUE);
  const before = [await app.steps(), await drawings()];
  const pen = { ...(await app.at(600, 300)), pointerType: "pen", button: "left", clickCount: 1 } as const;
  await app.cdp.send("Input.dispatchMouseEvent", { type: "mousePressed", buttons: 1, force: 0.5, ...pen });
  await expect.poll(() => app.eval(() => window.App.state.fg)).toBe(RED);
  await app.cdp.send("Input.dispatchMouseEvent", { type: "mouseReleased", buttons: 0, ...pen });
  expect([await app.steps(), await drawings()]).toEqual(before);

  const [from, to] = [await app.at(300, 700), await app.at(900, 700)];
  await app.page.mouse.move(from.x, from.y);
  await app.page.mouse.down();
  await app.page.mouse.move(to.x, to.y, { steps: 5 });
  expect(await app.colours([600, 700])).toEqual([RED]);
  await app.keys("v");
  await app.page.mouse.up();
  expect([await app.steps(), await drawings(), await app.colours([600, 700])]).toEqual([...before, [BLACK]]);
});

test("eraser, fill and smudge change the drawing under the pointer if none is selected, never a new one", async () => {
  for (const tool of ["e", "Shift+G"]) {
    await app.keys(tool);
    await app.click(await app.at(600, 300));
    await app.said("Hãy chọn một lớp vẽ (hoặc lớp ảnh)");
  }
  expect(await drawings()).toEqual([]);
  await app.keys("b");
  await drag([300, 300], [900, 300]);
  const deselect = () => app.eval(() => window.App.setSelection([]));
  await deselect();
  await app.keys("e");
  await drag([600, 100], [600, 500]);
  expect(await app.colours([600, 300], [400, 300])).toEqual([BLACK, RED]);
  await deselect();
  await take(BLUE);
  await app.keys("Shift+G");
  await app.click(await app.at(400, 300));
  expect(await app.colours([600, 300], [400, 300])).toEqual([BLACK, BLUE]);
  await deselect();
  await app.eval(() => window.App.setTool("smudge"));
  await drag([400, 300], [400, 340]);
  expect([await app.steps(), (await drawings()).length]).toEqual([
    ["Tạo lớp vẽ", "Nét cọ", "Tẩy", "Đổ màu", "Hòa màu"],
    1,
  ]);
});

/**
 * Creates two timeline rows: a coloured area, and a line above it. Each row has one drawing for the first second and
 * one for the next. Selects the two drawings of the first second.
 */
const drawFrames = () =>
  app.eval(() => {
    const { App } = window;
    App.Engine.seek(0);
    App.edit("Hai hàng", () => {
      for (const [row, x, width] of [
        ["màu", 400, 1000],
        ["nét", 900, 10],
      ] as const)
        for (const start of [0, 1]) {
          const layer = App.Project.addLayer("drawing", { name: `${row} ${start}` });
          Object.assign(layer, { start, dur: 1, row });
          layer.rt.canvas!.getContext("2d")!.fillRect(x, 200, width, 700);
          App.Draw.pixelsChanged(layer);
        }
    });
    const idOf = (name: string) => App.project.layers.find((layer) => layer.name === name)!.id;
    App.setSelection([idOf("màu 0"), idOf("nét 0")]);
  });
/** Returns how many pixels are painted on each drawing that isn't empty. */
const ink = () =>
  app.eval(() => {
    const { layers } = window.App.project;
    const amounts = layers.map(({ name, rt: { canvas } }) => {
      const { data } = canvas!.getContext("2d")!.getImageData(0, 0, canvas!.width, canvas!.height);
      return [name, data.filter((value, i) => i % 4 === 3 && value).length] as const;
    });
    return Object.fromEntries(amounts.filter(([, amount]) => amount));
  });

const clearings: [name: string, clear: () => Promise<unknown>][] = [
  ["the command for it", () => app.eval(() => void window.App.runCommand("drawing.clear"))],
  [
    "deleting selected pixels",
    async () => {
      await app.eval(() => void window.App.runCommand("tool.selrect"));
      await drag([100, 50], [1800, 1000]);
      await app.keys("Delete");
    },
  ],
];
test.each(clearings.flatMap(([name, clear]) => [0, 1].map((t) => [name, t, clear] as const)))(
  "of several selected drawings, %s clears the one that was painted on, at %i s",
  async (_, t, clear) => {
    await drawFrames();
    await app.eval((time) => window.App.Engine.seek(time), t);
    await drag([300, 100], [600, 100]);
    const { [`nét ${t}`]: painted, ...others } = await ink();
    expect(painted).toBeGreaterThan(7000);
    await clear();
    expect(await ink()).toEqual(others);
  },
);

test.each(["màu 0", "màu 1"])(
  "the menu of the clip %s clears this clip, whatever else is selected",
  async (name) => {
    await drawFrames();
    await drag([300, 100], [600, 100]);
    const { [name]: painted, ...others } = await ink();
    expect(painted).toBe(700_000);
    await app.click(`.tl-bar > .tl-bar-label:text-is("${name}")`, { button: "right" });
    for (const entry of ["Hàng", "Xóa toàn bộ nét vẽ"])
      await app.click(`.menu-popup .menu-item:has-text("${entry}")`);
    expect(await ink()).toEqual(others);
  },
);

test("after a stroke on the row's next drawing, the bucket still fills the colours of the other selected row", async () => {
  await drawFrames();
  await app.eval(() => window.App.Engine.seek(1));
  await drag([300, 100], [600, 100]);
  const { "màu 1": colours, ...others } = await ink();
  await app.keys("Shift+G");
  await app.click(await app.at(600, 500));
  const { "màu 1": filled, ...rest } = await ink();
  expect(filled).toBeGreaterThan(colours!);
  expect(rest).toEqual(others);
});

test("of several selected drawings, the eraser takes the one that it touches; without paint, there is no step", async () => {
  await drawFrames();
  await app.keys("e");
  const changed = async (from: [number, number], to: [number, number]) => {
    const before = await ink();
    await drag(from, to);
    const after = await ink();
    return Object.keys(before).filter((name) => before[name] !== after[name]);
  };
  expect(await changed([890, 500], [930, 500])).toEqual(["nét 0"]);
  expect(await changed([600, 500], [650, 500])).toEqual(["màu 0"]);
  // The corner of the line is within the square around the eraser, but not within the eraser.
  expect(await changed([888, 188], [800, 188])).toEqual(["màu 0"]);
  // The smudge tool blends colours up to a line without smearing the line.
  await app.eval(() => window.App.setTool("smudge"));
  expect(await changed([893, 205], [893, 180])).toEqual(["màu 0"]);
  await app.keys("e");
  const steps = await app.steps();
  expect(await changed([100, 500], [200, 500])).toEqual([]);
  await app.said("không có nét ở đây");
  expect(await app.steps()).toEqual(steps);
});

test("a picture that is painted on becomes a drawing where it stands, and grows; undo gives the picture back", async () => {
  await app.eval(async () => {
    const { App } = window;
    const canvas = new OffscreenCanvas(200, 200);
    const pen = canvas.getContext("2d")!;
    pen.fillStyle = "#00ff00";
    pen.fillRect(0, 0, 200, 200);
    const file = new File([await canvas.convertToBlob()], "hình.png", { type: "image/png" });
    await App.Media.importFiles([file]);
    App.edit("Nền", () => App.Project.addLayer("solid", { color: "#000000" }));
    const layer = App.edit("Thêm", () => App.Project.addMedia(App.Media.list()[0]!, 0))!;
    await App.layerType(layer)!.whenReady!(layer);
    App.History.clear();
  });
  const seen = () => app.colours([960, 540], [880, 460], [1300, 540]);
  const before = await seen();
  await drag([960, 540], [1400, 540]);
  expect(await app.steps()).toEqual(["Chuyển ảnh thành lớp vẽ", "Nét cọ"]);
  expect(await seen()).toEqual([RED, before[1], RED]);
  await app.menu("Lớp", "Xóa toàn bộ nét vẽ của lớp vẽ");
  await expect.poll(seen).toEqual(before);
  await app.keys("Control+Z");
  expect(await seen()).toEqual([RED, before[1], RED]);
  await app.keys("Control+Z", "Control+Z");
  expect([await seen(), (await drawings())[0]![0]]).toEqual([before, "image"]);
});

test("a small vector graphic that fills the frame stays sharp when it is painted on", async () => {
  await app.eval(async () => {
    const { App } = window;
    const text = `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="54"><path fill="#0f0" d="M0 0h48v54H0z"/></svg>`;
    await App.Media.importFiles([new File([text], "hình.svg", { type: "image/svg+xml" })]);
    const layer = App.edit("Thêm", () => App.Project.addMedia(App.Media.list()[0]!, 0))!;
    // An empty composition takes the size of its first picture.
    App.Project.setComp({ width: 1920, height: 1080 });
    const place = { pos: [960, 540], scale: [2000, 2000], anchor: [3, 2], rotation: 180, flipH: true };
    App.edit("Đặt", () => {
      Object.assign(layer, place);
      App.Masks!.addRect(layer, -48, -10, 48, 27);
      const child = App.Project.addLayer("solid", { select: false });
      Object.assign(child, { parent: layer.id, pos: [20, 20], scale: [20, 20], keys: {} });
      Object.assign(child.data, { w: 40, h: 40, color: "#0000ff" });
      App.setSelection([layer.id]);
    });
    await App.layerType(layer)!.whenReady!(layer);
  });
  const places = await app.eval(() => {
    const { project, Renderer } = window.App;
    const inPicture = [0, 0, -9, -12, -9, -8, 20, 20];
    const at = (i: number) => Renderer.toComp(project.layers.at(-1)!, 0, inPicture[i]!, inPicture[i + 1]!);
    return [0, 2, 4, 6].map(at).map(({ x, y }): [number, number] => [Math.round(x), Math.round(y)]);
  });
  const [[x], ...points] = places as [[number, number], ...[number, number][]];
  const seen = () => app.colours([x - 3, 700], [x + 3, 700], ...points);
  const before = await seen();
  expect(before.slice(0, 2).sort()).toEqual([BLACK, "#00ff00"]);
  expect(before.slice(2)).toEqual([BLACK, "#00ff00", "#0000ff"]);
  await drag([300, 300], [900, 300]);
  expect(await seen()).toEqual(before);
  await app.keys("Control+Z", "Control+Z");
  expect(await seen()).toEqual(before);
});
