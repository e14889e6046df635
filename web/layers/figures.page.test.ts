import "../ui";
import "../model";
import "../engine";
import ".";
import "../panels/viewer";
import "../plugins/effects/distort";
import "../plugins/effects/grade";
import "../plugins/paint/growth";
import "../plugins/rig/puppet";
import "../plugins/shapes/masks";
import "../plugins/interchange/psd";
import { afterEach, expect, test, vi } from "vitest";
import { App } from "../core/app";
import { newBitmap, penOf } from "../core/bitmap";
import { memoryHolders } from "../core/memory";
import type { Layer } from "../core/records";
import { Media } from "../engine/media/api";
import { openFrames, Renderer } from "../engine/renderer/api";
import { defaultComp } from "../model/comp";
import { History } from "../model/history/api";
import { newLayer } from "../model/layer";
import { rect } from "../model/path/bezier";
import { Masks } from "../plugins/shapes/masks-api";
import { Draw } from "./drawing/api";

/**
 * A character's drawings are cropped to their painted pixels and drawn directly into the frame. The result must look
 * as if each drawing were drawn whole, and each composition into a canvas of its own.
 */
const [WIDTH, HEIGHT] = [240, 160];
const SIZE = { width: WIDTH, height: HEIGHT };

afterEach(() => vi.restoreAllMocks());

/** Returns a body part: a drawing as large as the frame, with a soft shadow and its joint at the top. */
function part(id: string, [x, y, w, h]: readonly [number, number, number, number], hue: number): Layer {
  const joint: [number, number] = [x + w / 2 - WIDTH / 2, y - HEIGHT / 2];
  const layer = Object.assign(newLayer(id, "drawing", id, joint), { anchor: joint, rotation: 5 });
  layer.data = { w: WIDTH, h: HEIGHT };
  layer.rt.canvas = newBitmap(WIDTH, HEIGHT);
  const pen = penOf(layer.rt.canvas);
  pen.save();
  pen.fillStyle = `hsl(${hue} 80% 55%)`;
  pen.shadowBlur = 4;
  pen.shadowColor = "#00000080";
  pen.beginPath();
  pen.roundRect(x, y, w, h, 6);
  pen.fill();
  pen.restore();
  return layer;
}

/** Opens a composition that shows a figure in front of a wall. The figure has a body, a head, an arm and a hand. */
function street(change: (host: Layer, parts: Record<string, Layer>) => void): void {
  const parts = {
    hand: part("hand", [150, 84, 34, 12], 30),
    arm: part("arm", [126, 62, 34, 14], 60),
    head: part("head", [102, 22, 36, 34], 20),
    body: part("body", [100, 56, 40, 74], 210),
  };
  parts.hand.parent = "arm";
  parts.arm.parent = parts.head.parent = "body";
  parts.body.pos = [120, 56];
  const figure = { comp: { ...defaultComp(), ...SIZE, id: "figure" }, layers: Object.values(parts) };
  const host = newLayer("host", "comp", "Người", [WIDTH / 2, HEIGHT / 2]);
  host.data = { compId: "figure" };
  const wall = newLayer("wall", "solid", "Tường", [WIDTH / 2, HEIGHT]);
  wall.data = { color: "#6a8f5c", w: WIDTH, h: HEIGHT };
  App.project.replace(
    [{ comp: { ...defaultComp(), ...SIZE, id: "street" }, layers: [host, wall] }, figure],
    "street",
  );
  change(host, parts);
}

function frame(scale = 1, t = 0): ImageData {
  const ctx = new OffscreenCanvas(WIDTH * scale, HEIGHT * scale).getContext("2d", {
    willReadFrequently: true,
  })!;
  Renderer.render(ctx as never, t, { scale });
  return ctx.getImageData(0, 0, WIDTH * scale, HEIGHT * scale);
}

/** Size of the image files. They are three times as large as the frame and empty around the drawing. */
const [SHEET_WIDTH, SHEET_HEIGHT] = [WIDTH * 3, HEIGHT * 3];

async function sheetOf(bitmap: OffscreenCanvas): Promise<File> {
  const pen = penOf(newBitmap(SHEET_WIDTH, SHEET_HEIGHT));
  pen.drawImage(bitmap, (SHEET_WIDTH - WIDTH) / 2, (SHEET_HEIGHT - HEIGHT) / 2);
  return new File([await pen.canvas.convertToBlob()], `${Math.random()}.png`, { type: "image/png" });
}

/** Replaces every drawing of the project by an image file with the same picture. */
async function toFiles(): Promise<void> {
  const drawings = App.Project.allLayers().filter(({ type }) => type === "drawing");
  const files = await Promise.all(drawings.map(({ rt }) => sheetOf(rt.canvas!)));
  const items = await Media.importFiles(files);
  for (const [i, layer] of drawings.entries()) {
    Object.assign(layer, { type: "image", data: { mediaId: items[i]!.id }, rt: {} });
    App.Project.ensureRt(layer);
  }
  await Promise.all(drawings.map((layer) => App.layerType(layer)!.whenReady!(layer)));
}

/** Runs `work` without optimisations: drawings are drawn whole, and compositions into canvases of their own size. */
function withoutOptimisations<T>(work: () => T): T {
  const [drawing, comp, image] = ["drawing", "comp", "image"].map((id) => App.reg.layerTypes.get(id)!);
  const spies = [
    vi.spyOn(image!, "painted").mockReturnValue(undefined),
    vi.spyOn(image!, "draw").mockImplementation((ctx, { rt }, _t, { w, h }) => {
      ctx.drawImage(rt.img!, -w / 2, -h / 2);
    }),
    vi.spyOn(drawing!, "painted").mockReturnValue(undefined),
    vi.spyOn(drawing!, "draw").mockImplementation((ctx, { rt }, _t, { w, h }) => {
      ctx.drawImage(rt.canvas!, -w / 2, -h / 2);
    }),
    vi.spyOn(comp!, "draw").mockImplementation((ctx, layer, t, { w, h }) => {
      ctx.drawImage(comp!.renderTo!(layer, t)!, -w / 2, -h / 2);
    }),
  ];
  try {
    return work();
  } finally {
    for (const spy of spies) spy.mockRestore();
  }
}

/** Returns the largest difference of any colour value, and how many values differ clearly. */
function difference(a: ImageData, b: ImageData): { most: number; clear: number } {
  let [most, clear] = [0, 0];
  for (let i = 0; i < a.data.length; i++) {
    const here = Math.abs(a.data[i]! - b.data[i]!);
    most = Math.max(most, here);
    if (here > 24) clear++;
  }
  return { most, clear };
}

const pins = [-20, 0, 20].map((x, i) => ({
  id: `p${i}`,
  n: i + 1,
  rest: [x + 24, -10],
  pos: [x + 24, i === 2 ? 4 : -10],
}));

const CASES: Record<string, (host: Layer, parts: Record<string, Layer>) => void> = {
  plain: () => {},
  masked: (host, { body }) => {
    Object.assign(Masks.add(body!, rect(-15, -20, 10, 30)), { feather: 6 });
    Object.assign(Masks.add(host, rect(-60, -60, 40, 30)), { feather: 3 });
  },
  graded: (host, { head }) => {
    Object.assign(host, { brightness: 20, saturation: -40 });
    Object.assign(head!, { hue: 90 });
  },
  bent: (_, { arm }) => {
    Object.assign(arm!, { puppet: { pins, density: 12, expand: 1, stiffness: 2, nextN: 4 } });
  },
  distorted: (host, { head }) => {
    Object.assign(head!, { distort: [0.05, 0, 0, 0.05, 0, 0, 0, 0] });
    Object.assign(host, { distort: [0, 0, 0.1, 0, 0, 0, 0, 0] });
  },
  matted: (host, { hand, arm }) => {
    hand!.matte = { src: "arm", mode: "alphaInv" };
    arm!.matte = { src: "body", mode: "luma" };
    App.project.layers.push(Object.assign(newLayer("hole", "solid", "hole", [120, 60]), { visible: false }));
    App.project.layers.at(-1)!.data = { color: "#fff", w: 90, h: 60 };
    host.matte = { src: "hole", mode: "alpha" };
  },
  mirrored: (host, { arm }) => {
    arm!.flipV = true;
    host.flipH = true;
  },
  faded: (host, { hand }) => {
    host.opacity = 55;
    hand!.opacity = 40;
  },
  "cut at the frame": (_, { body }) => {
    body!.pos = [180, 110];
    App.project.comps.get("figure")!.comp.width = 200;
  },
  "under an adjustment": () => {
    const { layers } = App.project.comps.get("figure")!;
    layers.splice(2, 0, Object.assign(newLayer("adj", "adjustment", "adj", [120, 80]), { hue: 120 }));
    layers[2]!.data = { w: WIDTH, h: HEIGHT };
  },
  "a scene that is moved as one": (host) => {
    const { layers } = App.project.comps.get("figure")!;
    for (const hue of [120, 250]) layers.push(part(`wall${hue}`, [10, 10, 220, 140], hue));
    for (const wall of layers.slice(-2)) Object.assign(wall, { pos: [120, 10], saturation: -30 });
    Object.assign(host, { scale: [90, 90], rotation: 7, opacity: 80 });
  },
  "nested twice": (host) => {
    const around = { comp: { ...defaultComp(), ...SIZE, id: "around" }, layers: [{ ...host, rt: {} }] };
    Object.assign(around.layers[0]!, { opacity: 70, pos: [100, 80] });
    App.project.comps.set("around", around);
    host.data = { compId: "around" };
  },
};

test.each(Object.entries(CASES))("%s: drawn as if every sheet were drawn whole", (_, change) => {
  street(change);
  const expected = withoutOptimisations(() => frame());
  expect(difference(frame(), expected).most).toBeLessThanOrEqual(3);
  // The second frame uses the caches that the first one has filled.
  expect(difference(frame(), expected).most).toBeLessThanOrEqual(3);
  const { psd } = App.PsdExport!.build();
  expect(difference(psd.imageData as unknown as ImageData, expected).most).toBeLessThanOrEqual(3);
});

test.each(Object.entries(CASES))("%s: so are sheets from files", async (_, change) => {
  street(change);
  await toFiles();
  const expected = withoutOptimisations(() => frame());
  expect(difference(frame(), expected).most).toBeLessThanOrEqual(3);
  await App.FrameStep.prepareAll();
  const parts = App.Project.allLayers().filter(({ type }) => type === "image");
  for (const part of parts) expect(App.layerType(part)!.painted!(part, 0)).toBeTruthy();
  for (const purpose of ["show", "film"] as const) {
    const now = Renderer.within({ purpose }, () => frame());
    expect(difference(now, expected).most).toBeLessThanOrEqual(3);
  }
  const { psd } = App.PsdExport!.build();
  expect(difference(psd.imageData as unknown as ImageData, expected).most).toBeLessThanOrEqual(3);
});

test("a sheet whose file is replaced shows the new picture, also after its copy was given back", async () => {
  street(() => {});
  await toFiles();
  await App.FrameStep.prepareAll();
  const body = App.Project.allLayers().find(({ id }) => id === "body")!;
  const before = App.layerType(body)!.painted!(body, 0)!;
  const expectRightPicture = () =>
    expect(
      difference(
        frame(),
        withoutOptimisations(() => frame()),
      ).most,
    ).toBeLessThanOrEqual(3);

  // A save moves the medium to another file without changing its picture. The painted area must not be searched
  // again.
  const { mediaId } = body.data;
  Media.rebind(mediaId!, Media.get(mediaId)!.file!);
  expect(App.layerType(body)!.painted!(body, 0)).toEqual(before);
  memoryHolders.each(({ free }) => free?.(false));
  expectRightPicture();
  await App.FrameStep.prepareAll();
  expectRightPicture();

  const other = part("other", [20, 20, 30, 120], 300).rt.canvas!;
  await Media.relinkWith(mediaId!, await sheetOf(other));
  await App.layerType(body)!.whenReady!(body);
  expectRightPicture();
  await App.FrameStep.prepareAll();
  expectRightPicture();
  expect(App.layerType(body)!.painted!(body, 0)).not.toEqual(before);

  const photo = penOf(newBitmap(SHEET_WIDTH, SHEET_HEIGHT));
  photo.fillRect(0, 0, SHEET_WIDTH, SHEET_HEIGHT);
  await Media.relinkWith(mediaId!, new File([await photo.canvas.convertToBlob()], "photo.png"));
  await App.FrameStep.prepareAll();
  expect(App.layerType(body)!.painted!(body, 0)).toBe(undefined);
  expectRightPicture();
});

test.each<[string, Partial<Layer>, number]>([
  ["turned and smaller", { rotation: 25, scale: [60, 60] }, 1],
  ["far away", { rotation: 25, scale: [30, 30] }, 1],
  ["larger and between pixels", { scale: [160, 160], pos: [110.4, 70.7] }, 1],
  ["in the light preview", {}, 0.5],
  ["fading", { opacity: 99.9, scale: [80, 80] }, 1],
])("%s: a little sharper, since it is drawn only once", (_, fields, scale) => {
  street((host) => Object.assign(host, fields));
  const { clear } = difference(
    frame(scale),
    withoutOptimisations(() => frame(scale)),
  );
  expect(clear).toBeLessThan(700);
});

test("a character does not change its sharpness when it has faded in", () => {
  street((host) => Object.assign(host, { scale: [70, 70], rotation: 8, opacity: 99.99 }));
  const fading = frame();
  App.project.layers[0]!.opacity = 100;
  expect(difference(frame(), fading).most).toBeLessThanOrEqual(3);
});

test("while the camera moves into a composition, nothing shines through between two walls that touch", () => {
  street((host, parts) => {
    const halves = [0, 1].map((i) => {
      const half = newLayer(`half${i}`, "solid", "Nửa", [WIDTH * (0.25 + i / 2), HEIGHT / 2]);
      half.data = { color: "#ffffff", w: WIDTH / 2, h: HEIGHT };
      return half;
    });
    App.project.comps.get("figure")!.layers.splice(0, Object.keys(parts).length, ...halves);
    App.project.layers.pop();
    host.pos = [WIDTH / 2 + 0.3, HEIGHT / 2];
  });
  for (const scale of [40, 100, 115, 250, 620]) {
    App.project.layers[0]!.scale = [scale, scale];
    const { data } = frame();
    const middle = Array.from({ length: 20 }, (_, i) => data[4 * (80 * WIDTH + 110 + i)]);
    expect([scale, Math.min(...(middle as number[]))]).toEqual([scale, 255]);
  }
});

/** Opens a composition that shows another one with two slanted bars. */
function bars(change: (host: Layer) => void): void {
  street((host, parts) => {
    const both = [0, 60].map((x) => {
      const bar = newLayer(`bar${x}`, "solid", "Thanh", [WIDTH / 2 + x, HEIGHT / 2]);
      bar.data = { color: "#ffffff", w: 6, h: HEIGHT };
      return Object.assign(bar, { rotation: 20 });
    });
    App.project.comps.get("figure")!.layers.splice(0, Object.keys(parts).length, ...both);
    App.project.layers.pop();
    change(host);
  });
}

test("shapes are sharp however large their composition is shown, unless the picture is gone in a moment", () => {
  bars((host) => Object.assign(host, { scale: [1500, 1500] }));
  const softPixels = () => {
    const { data } = frame();
    const row = Array.from({ length: WIDTH }, (_, x) => data[4 * (80 * WIDTH + x)]!);
    return row.filter((grey) => grey > 30 && grey < 225).length;
  };
  expect(softPixels()).toBeLessThan(5);
  expect(Renderer.within({ isBrief: true }, softPixels)).toBeGreaterThan(5);
});

test("while the camera moves into a composition, its texts don't hop", () => {
  street(() => {
    const text = newLayer("text", "text", "Chữ", [WIDTH / 2, HEIGHT / 2]);
    App.layerType(text)!.create!(text, { text: "HH", size: 16 });
    App.project.comps.get("figure")!.layers = [text, newLayer("null", "null", "", [0, 0])];
    App.project.layers.pop();
  });
  /** Returns how far the letters lie below the middle of the frame, in pixels of the composition. */
  const depthAt = (percent: number) => {
    App.project.layers[0]!.scale = [percent, percent];
    const { data } = frame();
    let [sum, moment] = [0, 0];
    for (let i = 0; i < data.length; i += 4) {
      sum += data[i]!;
      moment += data[i]! * (Math.floor(i / 4 / WIDTH) + 0.5 - HEIGHT / 2);
    }
    return (moment / sum / percent) * 100;
  };
  for (const percent of [500, 600, 700]) {
    const hop = ((depthAt(percent + 1) - depthAt(percent - 1)) * percent) / 100;
    expect(Math.abs(hop)).toBeLessThan(0.3);
  }
});

test("a narrow mask doesn't make a large picture less sharp", () => {
  const part = (change: (host: Layer) => void) => {
    bars((host) => {
      host.rotation = 45;
      change(host);
    });
    const { data, width } = frame(8);
    // The picture's middle row and those around it.
    const from = 4 * width * (HEIGHT * 4 - 8);
    return { data: data.slice(from, from + 4 * width * 16) } as ImageData;
  };
  const whole = part(() => {});
  // Larger canvases of earlier pictures would be used again.
  Renderer.release();
  const strip = part((host) => {
    const [c, s] = [Math.SQRT1_2, -Math.SQRT1_2];
    const corners = [
      [-200, -4],
      [200, -4],
      [200, 4],
      [-200, 4],
    ] as const;
    Masks.add(
      host,
      corners.flatMap(([x, y]) => [x * c - y * s, x * s + y * c, 0, 0, 0, 0]),
    );
  });
  expect(difference(whole, strip).most).toBeLessThan(5);
});

test("a figure is drawn fast while it is dragged, and as sharply as possible afterwards", () => {
  street((host) => App.setSelection([host.id]));
  const drawn: boolean[] = [];
  const { drawNested } = Renderer;
  vi.spyOn(Renderer, "drawNested").mockImplementation((...what) => {
    drawn.push(Renderer.isBrief);
    drawNested(...what);
  });
  const scaleTo = (percent: number) => {
    App.project.layers[0]!.scale = [percent, percent];
    Renderer.within({ purpose: "show", isMoving: true }, frame);
  };
  const drag = History.begin("Kéo");
  scaleTo(900);
  scaleTo(950);
  drag.commit();
  scaleTo(950);
  expect(drawn).toEqual([true, true, false]);
});

test("a figure may reach beyond its open frame, whatever is done to it", () => {
  const remove = openFrames.add({ id: "test", isOpen: ({ comp }) => comp.id === "figure" });
  try {
    for (const change of [
      CASES.plain!,
      CASES.faded!,
      (host: Layer) => Object.assign(host, { saturation: -50 }),
      (host: Layer) => Object.assign(host, { distort: [0, 0, 0, 0, 0, 0, 0, 1e-4] }),
      (host: Layer) => void Masks.add(host, rect(-200, -200, 200, 200)),
    ]) {
      street((host, parts) => {
        parts.body!.pos = [180, 56];
        change(host, parts);
      });
      const whole = frame();
      const { comp } = App.project.comps.get("figure")!;
      // The frame loses 60 pixels on its right side, which moves its centre. The layer that shows the frame moves
      // with the centre.
      comp.width = 180;
      App.project.layers[0]!.pos = [90, HEIGHT / 2];
      expect(difference(frame(), whole).clear).toBeLessThan(60);
    }
  } finally {
    remove();
  }
});

test("what lies still at the bottom is kept as one picture, and looks as if it were drawn in each frame", () => {
  street((host, { body }) => {
    const { layers } = App.project;
    const sheet = (id: string, fields: Partial<Layer>) =>
      layers.push(
        Object.assign(part(id, [20, 20, 180, 90], 100 * layers.length), { pos: [120, 80] }, fields),
      );
    sheet("scaled", { scale: [70, 70], rotation: 10 });
    sheet("graded", { hue: 90, opacity: 60 });
    sheet("matted", { matte: { src: "body", mode: "alpha" } });
    sheet("hole", { visible: false, pos: [60, 60] });
    layers.find(({ id }) => id === "matted")!.matte!.src = "hole";
    App.Anim.setKey(host, "pos", 0, [100, 80]);
    App.Anim.setKey(host, "pos", 1, [140, 80]);
    App.Anim.setKey(body!, "rotation", 0, 0);
    App.Anim.setKey(body!, "rotation", 1, 40);
  });
  const drawing = vi.spyOn(App.reg.layerTypes.get("drawing")!, "draw");
  const { layers } = App.project;
  const named = (name: string) => layers.find(({ id }) => id === name)!;
  const changes: (() => void)[] = [
    () => {},
    () => App.edit("Dời", () => Object.assign(named("scaled"), { pos: [100, 70] })),
    () => App.edit("Mờ", () => Object.assign(named("graded"), { opacity: 30 })),
    () => App.edit("Cắt", () => Object.assign(named("hole"), { pos: [120, 90] })),
    () => App.Anim.setKey(named("matted"), "rotation", 0.9, 30),
    () => {
      penOf(named("matted").rt.canvas!).clearRect(0, 0, 100, 160);
      Draw.pixelsChanged(named("matted"));
    },
  ];
  let t = 0;
  for (const change of changes) {
    change();
    for (let i = 0; i < 4; i++) {
      t += 1 / 30;
      const whole = frame(1, t);
      drawing.mockClear();
      expect(
        difference(
          Renderer.within({ purpose: "film" }, () => frame(1, t)),
          whole,
        ).most,
      ).toBeLessThanOrEqual(3);
    }
    // Only the four moving parts are drawn. Everything else comes from the cache.
    expect(drawing.mock.calls.length).toBe(4);
  }
});

test("what is painted beside the old paint, rubbed out, undone and copied is seen at once", () => {
  street(() => {});
  App.project.openId = "figure";
  const body = () => App.project.layers.find(({ id }) => id === "body")!;
  const dab = (x: number, y: number, erase = false) => {
    const edit = Draw.begin(body(), { grow: true });
    Object.assign(edit, { erase });
    const at = Draw.toLocal(body(), x, y);
    edit.ctx.fillStyle = "lime";
    if (erase) edit.ctx.clearRect(at.x - 9, at.y - 9, 18, 18);
    else edit.ctx.fillRect(at.x - 4, at.y - 4, 8, 8);
    Draw.grow(edit, at.x, at.y, 9);
    Draw.end(edit, "Nét cọ");
  };
  const steps: (() => unknown)[] = [
    () => dab(20, 20),
    () => dab(120, 90, true),
    () => dab(236, 150),
    () => App.History.undo(),
    () => App.History.undo(),
    () => App.History.redo(),
    () => App.Project.duplicate(body()),
    () => {
      App.setSelection(["body"]);
      return App.runCommand("drawing.clear");
    },
    () => dab(30, 120),
  ];
  const seen: string[] = [];
  for (const step of steps) {
    frame();
    step();
    const now = frame();
    expect(
      difference(
        now,
        withoutOptimisations(() => frame()),
      ).most,
    ).toBeLessThanOrEqual(3);
    seen.push(now.data.join());
  }
  expect(seen.map((picture) => seen.indexOf(picture))).toEqual([0, 1, 2, 1, 0, 1, 6, 1, 8]);
  const { x0, y0, x1, y1 } = Draw.painted(body())!;
  expect(Math.max(x1 - x0, y1 - y0)).toBeLessThan(11);
});
