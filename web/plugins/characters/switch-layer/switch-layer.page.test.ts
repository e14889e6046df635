import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import "../../effects/grade";
import "../../rig/ik";
import "../../timeline/layer-clipboard";
import ".";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer, MediaItem } from "../../../core/records";
import { drawHooks } from "../../../core/registry";
import { UI } from "../../../ui/api";
import { LayerClip } from "../../timeline/layer-clipboard-api";
import { Switch, type SwitchCompatItem, switchData } from "../switch-layer-api";
import { addPictures, choosePicture, removeShown } from "./picture-edits";

const { Anim, History, Inplace, Media, Project, Renderer } = App;
const toast = vi.fn();
UI.toast = toast;
const PROP = Switch.PROP;

/** Creates a drawing as large as the composition, with one painted box. */
function drawing(name: string, color: string, [x, y, w, h]: number[], fields: Partial<Layer> = {}): Layer {
  const layer = Project.addLayer("drawing", { name, start: 0, dur: 4, select: false });
  const pen = penOf(layer.rt.canvas!);
  pen.fillStyle = color;
  pen.fillRect(x!, y!, w!, h!);
  return Object.assign(layer, fields);
}

const red = () => drawing("M10", "#ff0000", [20, 10, 30, 20]);
const lime = () => drawing("A", "#00ff00", [40, 30, 40, 30]);

async function gathered(...layers: Layer[]): Promise<Layer> {
  App.setSelection(layers.map(({ id }) => id));
  return (await Switch.fromSelection())!;
}

/** Returns the colour at points of the composition: r, g, or nothing. */
function seen(t: number, ...points: [x: number, y: number][]): string {
  const ctx = new OffscreenCanvas(200, 100).getContext("2d", { willReadFrequently: true })!;
  Renderer.render(ctx as unknown as CanvasRenderingContext2D, t, { transparent: true });
  return points
    .map(([x, y]) => {
      const [r, g] = ctx.getImageData(x, y, 1, 1).data;
      return r ? "r" : g ? "g" : "-";
    })
    .join("");
}
const RED: [number, number] = [25, 15];
const LIME: [number, number] = [70, 50];

async function photo(name: string, width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")!.fillRect(0, 0, width, height);
  return new File([await canvas.convertToBlob()], name, { type: "image/png" });
}

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: 200, height: 100, fps: 30 });
  toast.mockClear();
});

test("a picture that is moved into a nested composition stays selected, also the topmost one", async () => {
  const layer = await gathered(red(), lime());
  App.edit("Nói", () => [0, 1].map((i) => Switch.setKeyAt(layer, i, i)));
  const before = [0, 1].map((t) => seen(t, RED, LIME));
  const { compId } = switchData(layer);
  App.edit("Gom", () => Project.withComp(compId!, () => Project.precompose([Switch.kids(layer)[1]!])));
  expect([0, 1].map((t) => seen(t, RED, LIME))).toEqual(before);
  expect(new Set(before).size).toBe(2);
});

test("reduced pictures are drawn as smoothly as outside the layer", async () => {
  const seen: string[] = [];
  const type = App.reg.layerTypes.get("drawing")!;
  const draw = vi.spyOn(type, "draw").mockImplementation((ctx) => void seen.push(ctx.imageSmoothingQuality));
  const ctx = new OffscreenCanvas(200, 100).getContext("2d") as unknown as CanvasRenderingContext2D;
  const small = drawing("M10", "#ff0000", [20, 10, 30, 20], { scale: [20, 20] });
  Renderer.render(ctx, 0);
  await gathered(small, lime());
  draw.mockClear();
  Renderer.render(ctx, 0);
  draw.mockRestore();
  expect([seen[0], seen.at(-1)]).toEqual(["medium", "medium"]);
});

test.each([
  [
    "before the first key",
    [
      [1, 0],
      [2, 2],
    ],
    0.5,
    0,
  ],
  [
    "a key counts from its own time",
    [
      [1, 0],
      [2, 2],
    ],
    2,
    2,
  ],
  [
    "rounding before it as well",
    [
      [1, 0],
      [2, 2],
    ],
    1.9999995,
    2,
  ],
  [
    "never in between",
    [
      [1, 0],
      [2, 2],
    ],
    1.99,
    0,
  ],
  ["a value beyond the last picture", [[0, 7]], 1, 2],
  ["one before the first", [[0, -3]], 1, 0],
  ["halves go up", [[0, 1.5]], 1, 2],
  ["without keys the layer's own picture", [], 1, 1],
])("the picture that is shown: %s", (_, keys, t, expected) => {
  const layer = Project.addLayer("switch", {
    data: { w: 9, h: 9, index: 1, items: [{ name: "a" }, { name: "b" }, { name: "c" }] },
  });
  layer.keys[PROP] = (keys as number[][]).map(([at, v]) => ({
    id: `k${at}`,
    t: at!,
    v: v!,
    interp: "linear",
  }));
  expect(Switch.indexAt(layer, t)).toBe(expected);
});

describe("made of selected layers", () => {
  test("the lowest one stays where it was, in a frame as tight as all drawings; undo brings all back", async () => {
    const layers = [red(), lime()];
    const before = Project.snapshot();
    const layer = await gathered(...layers.reverse());
    expect([seen(0, RED, LIME), Switch.kids(layer).map(({ name }) => name)]).toEqual(["r-", ["M10", "A"]]);
    expect([layer.pos, switchData(layer).w, switchData(layer).h]).toEqual([[50, 35], 64, 54]);
    expect(Project.getCompData(layer.data.compId)!.comp).toMatchObject({
      swOf: layer.id,
      width: 64,
      height: 54,
    });
    expect(App.state.selection).toEqual([layer.id]);
    for (const index of [0, 1]) App.edit("Đổi", () => Switch.setKeyAt(layer, index, index));
    expect([seen(0.5, RED, LIME), seen(1, RED, LIME)]).toEqual(["r-", "-g"]);
    for (let step = 0; step < 3; step++) History.undo();
    expect(Project.snapshot().equals(before)).toBe(true);
  });

  test("clips that followed each other become pictures that all last to the end, in their order", async () => {
    const [first, second] = [red(), lime()];
    Object.assign(second!, { start: 2, dur: 1, row: first!.row, visible: false });
    Object.assign(first!, { dur: 2 });
    Anim.setKey(second!, "opacity", 2.5, 100);
    App.Tracks.normalize();
    const names = App.project.layers.map(({ name }) => name).reverse();
    const layer = await gathered(first!, second!);
    const kids = Switch.kids(layer);
    expect(kids.map(({ name, start, dur, visible }) => [name, start, dur, visible])).toEqual(
      names.map((name) => [name, 0, 3, true]),
    );
    expect(kids.find(({ name }) => name === "A")!.keys.opacity![0]!.t).toBe(2.5);
    App.edit("Đổi", () =>
      Switch.setKeyAt(
        layer,
        0,
        kids.findIndex(({ name }) => name === "A"),
      ),
    );
    expect(seen(0, RED, LIME)).toBe("-g");
  });

  test("what hangs on another picture moves with it alone, keyframes of the place included", async () => {
    const [arm, hand] = [red(), lime()];
    Project.setParent(hand!, arm!);
    Anim.setKey(arm!, "pos", 0, [...arm!.pos]);
    const places = [arm!, hand!].map((one) => Renderer.toComp(one, 0, 0, 0));
    const layer = await gathered(arm!, hand!);
    const child = Switch.inner(layer)!;
    const [w, h] = [child.comp.width / 2, child.comp.height / 2];
    const now = Switch.kids(layer).map((kid) =>
      Renderer.within({ cur: child }, () => Renderer.toComp(kid, 0, 0, 0)),
    );
    const back = now.map(({ x, y }) => ({ x: x - w + layer.pos[0], y: y - h + layer.pos[1] }));
    expect(back).toEqual(places);
  });

  test("pictures that lie on a moving head go on following it as one layer", async () => {
    const head = drawing("Đầu", "#0000ff", [0, 0, 90, 70]);
    Anim.setKey(head, "rotation", 0, 10);
    Anim.setKey(head, "rotation", 2, 50);
    const mouths = [red(), lime()];
    for (const mouth of mouths) Project.setParent(mouth, head);
    App.state.time = 1;
    const times = [0, 1, 2];
    const before = times.map((t) => Renderer.toComp(mouths[0]!, t, 0, 0));
    const layer = await gathered(...mouths);
    const { comp, layers } = Switch.inner(layer)!;
    const kid = Switch.kids(layer)[0]!;
    const { x, y } = Renderer.within({ cur: { comp, layers } }, () => Renderer.toComp(kid, 0, 0, 0));
    for (const [i, t] of times.entries()) {
      const now = Renderer.toComp(layer, t, x - comp.width / 2, y - comp.height / 2);
      expect([now.x, now.y]).toEqual([before[i]!.x, before[i]!.y].map((at) => expect.closeTo(at, 3)));
    }
    expect([layer.parent, layer.keys.pos]).toEqual([head.id, []]);
  });

  test("pictures that a track matte cuts out stay cut out as one layer", async () => {
    const matte = drawing("Khuôn", "#ffffff", [20, 10, 10, 20], { visible: false });
    const pictures = [red(), lime()];
    for (const picture of pictures) picture.matte = { src: matte.id, mode: "alpha" };
    const places: [number, number][] = [RED, [45, 15]];
    expect(seen(0, ...places)).toBe("r-");
    await gathered(...pictures);
    expect(seen(0, ...places)).toBe("r-");
  });

  test("only what was chosen becomes a picture, not what it needs: an adjustment layer darkens it up to its edges", async () => {
    const [a, b] = [red(), lime()];
    const grade = Project.addLayer("adjustment", { select: false, start: 0, dur: 4 });
    Object.assign(grade, { colorOn: true, brightness: -100, adj: { mode: "sel", targets: [a.id] } });
    const layer = await gathered(a, b);
    expect(Switch.kids(layer).map(({ name }) => name)).toEqual(["M10", "A"]);
    expect(seen(0, [21, 11], RED, [49, 29])).toBe("---");
  });

  test("a hand keeps its place at the end of an arm with inverse kinematics", async () => {
    const limb = [drawing("Tay", "#0000ff", [0, 0, 9, 9]), drawing("Cẳng", "#0000ff", [0, 0, 9, 9]), red()];
    for (const [i, part] of limb.entries()) {
      Object.assign(part, { pos: [60 + 40 * i, 40 + 10 * i] });
      if (i) Project.setParent(part, limb[i - 1]!);
    }
    const { target } = App.IK!.create({ layers: [limb[2]!] })!;
    const forearm = () => Renderer.worldMatrix(App.getLayer(limb[1]!.id)!, 0).map(Math.round);
    App.getLayer(target.id)!.pos = [110, 80];
    const bent = forearm();
    const layer = await gathered(limb[2]!, lime());
    expect([layer.parent, App.getLayer(limb[1]!.id)!.ik!.end]).toEqual([limb[1]!.id, layer.id]);
    const { x, y } = Renderer.anchorWorld(layer, 0);
    expect([x, y, ...forearm()]).toEqual([expect.closeTo(110, 1), expect.closeTo(80, 1), ...bent]);
  });

  test("they are gone, so the new layer is selected instead, even while the user types", async () => {
    const field = document.body.appendChild(document.createElement("input"));
    field.focus();
    const host = await gathered(red(), lime());
    field.remove();
    expect(App.state.selection).toEqual([host.id]);
  });

  test("one picture is not enough", async () => {
    App.setSelection([red().id]);
    expect(await Switch.fromSelection()).toBeNull();
    expect(toast).toHaveBeenCalledWith(expect.stringContaining("Chọn từ 2 lớp"), "warn");
  });
});

describe("the pictures", () => {
  test("while one is edited in place it is shown, and nothing else can be picked", async () => {
    const layer = await gathered(red(), lime());
    const [m, a] = Switch.kids(layer) as [Layer, Layer];
    Inplace.enter(App.project.openId, [layer.id]);
    const hit = (place: [number, number]) => {
      const { x, y } = Inplace.toChild(...place);
      return Renderer.hitTest(x, y, App.state.time)?.name ?? null;
    };
    expect([seen(App.state.time, RED, LIME), hit(LIME)]).toEqual(["r-", "M10"]);
    App.setSelection([a.id]);
    expect([seen(App.state.time, RED, LIME), hit(LIME)]).toEqual(["-g", "A"]);
    a.locked = true;
    expect(hit(LIME)).toBeNull();
    Inplace.exit();
    expect(seen(0, RED, LIME)).toBe("r-");
    expect(m.visible).toBe(true);
  });

  test("fading the layer fades the picture that it shows", async () => {
    const layer = await gathered(red(), lime());
    const { compId } = layer.data;
    Project.getCompData(compId)!.layers.find(({ name }) => name === "M10")!.opacity = 50;
    const alpha = () => {
      const ctx = new OffscreenCanvas(200, 100).getContext("2d", { willReadFrequently: true })!;
      Renderer.render(ctx as unknown as CanvasRenderingContext2D, 0, { transparent: true });
      return ctx.getImageData(...RED, 1, 1).data[3]!;
    };
    expect(alpha()).toBe(128);
    App.project.layers[0]!.opacity = 50;
    expect(alpha()).toBe(64);
  });

  test("the copy of their names belongs into the step that changes them", async () => {
    const layer = await gathered(red(), lime());
    const { compId } = layer.data;
    const rename = (name: string) => () => void (Project.getCompData(compId)!.layers.at(-1)!.name = name);
    App.edit("Đổi tên", rename("Môi"));
    const names = () => switchData(App.project.layers[0]!).items.map(({ name }) => name);
    expect(names()).toEqual(["Môi", "A"]);
    const { items } = switchData(App.project.layers[0]!);
    App.edit("Mờ", () => void (App.project.layers[0]!.opacity = 50));
    expect(switchData(App.project.layers[0]!).items).toBe(items);
    History.undo();
    History.undo();
    expect(names()).toEqual(["M10", "A"]);
  });

  test("photos are described to those who know media only", async () => {
    const items = (await Media.importFiles([await photo("a.png", 400, 300)])) as MediaItem[];
    const image = Project.addLayer("image", { mediaId: items[0]!.id });
    const layer = await gathered(image, red());
    const child = Switch.inner(layer)!;
    Object.assign(child.comp, { width: 400, height: 300 });
    const kid = child.layers.find(({ type }) => type === "image")!;
    Object.assign(kid, { pos: [300, 200], scale: [50, 50], anchor: [0, 0], keys: {} });
    Switch.syncItems(layer);
    const item = switchData(layer).items.find(({ mediaId }) => mediaId) as SwitchCompatItem;
    expect(item).toEqual({ layerId: kid.id, name: kid.name, mediaId: items[0]!.id, dx: 100, dy: 50, k: 0.5 });
  });

  test("is drawn at its own time, on the way that leads to it, and a failure ends there", async () => {
    const layer = await gathered(red(), lime());
    Object.assign(layer, { start: 1, srcOffset: 0.5 });
    const met: unknown[] = [];
    const remove = drawHooks.add({
      id: "test",
      needed: ({ type }) => type === "drawing",
      run(_ctx, kid, t) {
        met.push([
          kid.name,
          t,
          Renderer.compStack.map((entry) => entry.layer.id),
          Renderer.curLayers().length,
        ]);
        throw new Error("x");
      },
    });
    const error = vi.spyOn(console, "error").mockReturnValue();
    seen(2);
    remove();
    error.mockRestore();
    // Only the shown picture is drawn.
    expect(met).toEqual([["M10", 1.5, [layer.id], 2]]);
    expect([Renderer.compStack, Renderer.cur, Renderer._depth]).toEqual([[], null, 0]);
  });

  test("deleting one leaves every layer that shows the others on its picture", async () => {
    const layer = await gathered(red(), lime(), drawing("B", "#0000ff", [0, 0, 9, 9]));
    const twin = App.edit("Nhân đôi", () => Project.duplicate(layer));
    const key = (one: Layer, ...values: number[]) =>
      values.forEach((value, i) => void Switch.setKeyAt(one, i, value));
    App.edit("Khóa", () => {
      key(layer, 1, 0, 2);
      key(twin, 2, 1);
      switchData(twin).index = 2;
    });
    App.setSelection([layer.id]);
    App.state.time = 0;
    removeShown(layer.id);
    const values = (one: Layer) => App.getLayer(one.id)!.keys[PROP]!.map(({ v }) => v);
    expect([values(layer), values(twin), switchData(App.getLayer(twin.id)!).index]).toEqual([
      [0, 0, 1],
      [1, 0],
      1,
    ]);
    expect([Switch.count(App.getLayer(layer.id)!), App.state.selection]).toEqual([2, [layer.id]]);
    History.undo();
    expect(values(layer)).toEqual([1, 0, 2]);
  });

  test("keyframes keep their pictures when others are added or deleted in the timeline, but not when they change places", async () => {
    const layer = await gathered(red(), lime(), drawing("B", "#0000ff", [0, 0, 9, 9]));
    const twin = App.edit("Nhân đôi", () => Project.duplicate(layer));
    App.edit("Khóa", () => [0, 1, 2].forEach((v) => void Switch.setKeyAt(twin, v, v)));
    const { compId } = switchData(layer);
    const edit = (work: () => void) => App.edit("Sửa hình", () => Project.withComp(compId!, work));
    const names = () => {
      const now = App.getLayer(twin.id)!;
      return now.keys[PROP]!.map(({ v }) => Switch.nameOf(now, Number(v))).join(" ");
    };
    const [before, inOrder] = [names(), App.getLayer(twin.id)!.keys[PROP]!.map(({ v }) => v)];
    const kid = (i: number) => Switch.kids(layer)[i]!;
    edit(() => void Project.addLayer("drawing", { name: "Mới", index: App.project.layers.length }));
    expect(names()).toBe(before);
    edit(() => Project.removeLayers([kid(2).id]));
    const [first, , last] = before.split(" ");
    expect(names()).toBe([first, first, last].join(" "));
    History.undo();
    History.undo();
    expect(names()).toBe(before);
    edit(() => Project.moveLayer(kid(0).id, 0));
    expect(App.getLayer(twin.id)!.keys[PROP]!.map(({ v }) => v)).toEqual(inOrder);
  });

  describe("that are replaced", () => {
    let mouth: Layer;
    const now = () => App.findLayer(mouth.id)!;
    const kid = (name: string) => Switch.kids(now()).find((one) => one.name === name)!;
    const edit = (work: () => void) =>
      App.edit("Sửa hình", () => Project.withComp(switchData(now()).compId!, work));
    const selected = () => now().keys[PROP]!.map(({ v }) => Switch.nameOf(now(), Number(v)));

    beforeEach(async () => {
      mouth = await gathered(red(), lime(), drawing("B", "#0000ff", [0, 0, 9, 9]));
      App.edit("Khóa", () => [0, 1, 2].forEach((v) => void Switch.setKeyAt(mouth, v, v)));
    });

    test("leave their keyframes to a copy, and get them back when they are pasted", () => {
      const cut = (name: string) => {
        edit(() => void LayerClip.copy([kid(name)]));
        edit(() => Project.removeLayers([kid(name).id]));
      };
      edit(() => void Object.assign(Project.duplicate(kid("A")), { name: "A2" }));
      cut("A");
      expect(selected()).toEqual(["M10", "A2", "B"]);
      cut("M10");
      expect(selected()).toEqual(["A2", "A2", "B"]);
      edit(() => void LayerClip.paste());
      expect(selected()).toEqual(["M10", "A2", "B"]);
      expect(Switch.kids(now()).map(({ name }) => name)).toEqual(["A2", "M10", "B"]);
    });

    test("leave their keyframes to the first copy only", () => {
      edit(() => void LayerClip.copy([kid("A")]));
      edit(() => void Object.assign(Project.duplicate(kid("A")), { name: "A2" }));
      edit(() => Project.removeLayers([kid("A").id]));
      edit(() => void LayerClip.paste());
      expect(selected()).toEqual(["M10", "A2", "B"]);
    });

    test("leave their keyframes to a new one when it gets the same name, wherever it is moved and whatever its name is then", () => {
      edit(() => Project.removeLayers([kid("A").id]));
      edit(() => void Project.addLayer("drawing", { name: "Lớp vẽ", index: 0 }));
      expect(selected()).toEqual(["M10", "M10", "B"]);
      edit(() => void (kid("Lớp vẽ").name = "A"));
      expect(selected()).toEqual(["M10", "A", "B"]);
      edit(() => void (kid("A").name = "A2"));
      expect(selected()).toEqual(["M10", "A2", "B"]);
      History.undo();
      edit(() => Project.moveLayer(kid("A").id, 1));
      expect(selected()).toEqual(["M10", "A", "B"]);
    });

    test("leave them to a new one only if the user gives it the name, not if its automatic name would be the same", () => {
      const last = () => Switch.kids(now()).at(-1)!;
      const add = () => edit(() => void Project.addLayer("drawing", { index: 0 }));
      edit(() => void (last().name = "Lớp vẽ 3"));
      edit(() => Project.removeLayers([last().id]));
      const names = selected();
      add();
      add();
      expect([last().name, selected()]).toEqual(["Lớp vẽ 5", names]);
      edit(() => void (last().name = "Lớp vẽ 3"));
      expect(selected()).toEqual([...names.slice(0, 2), "Lớp vẽ 3"]);
    });

    test("leave their keyframes to a later one, but not those that were set anew since; also in a saved project", () => {
      App.state.time = 1;
      removeShown(mouth.id);
      App.edit("Khóa", () => void Switch.setKeyAt(now(), 3, 0));
      Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
      const replace = () => edit(() => Project.moveLayer(Project.addLayer("drawing", { name: "A2" }).id, 1));
      replace();
      expect(selected()).toEqual(["M10", "A2", "B", "M10"]);
      History.undo();
      App.state.time = 1;
      choosePicture(mouth.id, 0, true);
      replace();
      expect(selected()).toEqual(["M10", "M10", "B", "M10"]);
    });
  });

  test("keyframes of an older file, which doesn't contain the names of deleted pictures, select what is put into their place", async () => {
    const mouth = await gathered(red(), lime(), drawing("B", "#0000ff", [0, 0, 9, 9]));
    App.edit("Khóa", () => void Switch.setKeyAt(mouth, 1, 1));
    App.state.time = 1;
    removeShown(mouth.id);
    const json = JSON.parse(JSON.stringify(Project.toJSON()));
    const { data } = json.layers[0];
    data.knownPictures = data.knownPictures.map(({ id }: Layer) => id);
    Project.loadJSON(json);
    const now = () => App.project.layers[0]!;
    App.edit("Thay", () =>
      Project.withComp(
        switchData(now()).compId!,
        () => void Project.addLayer("drawing", { name: "A2", index: 1 }),
      ),
    );
    expect(now().keys[PROP]!.map(({ v }) => Switch.nameOf(now(), Number(v)))).toEqual(["A2"]);
  });

  test("keyframes keep their pictures when another edit begins before the one that deletes a picture ends", async () => {
    const layer = await gathered(red(), lime());
    App.edit("Khóa", () => [0, 1].forEach((v) => void Switch.setKeyAt(layer, v, v)));
    App.edit("Xóa", () => {
      Project.withComp(switchData(layer).compId!, () => Project.removeLayers([Switch.kids(layer)[0]!.id]));
      App.edit("Mờ", () => void (layer.opacity = 50));
    });
    expect(App.getLayer(layer.id)!.keys[PROP]!.map(({ v }) => v)).toEqual([0, 0]);
  });

  test("keyframes keep their pictures when the first edit corrects the outdated list of a file", async () => {
    const layer = await gathered(red(), lime());
    App.edit("Khóa", () => [0, 1].forEach((v) => void Switch.setKeyAt(layer, v, v)));
    for (const outdated of [[], switchData(layer).items.slice(1)]) {
      const json = JSON.parse(JSON.stringify(Project.toJSON()));
      json.layers[0].data.items = outdated;
      Project.loadJSON(json);
      App.edit("Mờ", () => void (App.project.layers[0]!.opacity = 50));
      const now = App.project.layers[0]!;
      expect([now.keys[PROP]!.map(({ v }) => v), switchData(now).items.length]).toEqual([[0, 1], 2]);
    }
  });

  test("choosing one keys it only where keys are wanted or there already", async () => {
    const layer = await gathered(red(), lime());
    choosePicture(layer.id, 1, false);
    expect([switchData(layer).index, Anim.hasKeys(layer, PROP)]).toEqual([1, false]);
    choosePicture(layer.id, 0, true);
    choosePicture(layer.id, 1, false);
    expect(layer.keys[PROP]).toMatchObject([{ t: App.state.time, v: 1, interp: "hold" }]);
    expect(History.undoStack.at(-1)!.label).toBe("Đổi hình → A");
  });
});

test("a file leaves out the pictures of a deleted layer, which an undo still brings back", async () => {
  const layer = await gathered(red(), lime());
  const saved = () => Project.toJSON().comps!.map(({ comp }) => comp.id);
  const hidden = switchData(layer).compId;
  expect(saved()).toEqual([hidden]);
  App.edit("Xóa", () => Project.removeLayers([layer.id]));
  expect(saved()).toEqual([]);
  History.undo();
  expect([saved(), seen(0, RED)]).toEqual([[hidden], "r"]);
});

test("what a damaged file holds is shown as an empty frame, and can be edited and saved", async () => {
  const json = Project.toJSON();
  const broken = [
    undefined,
    { items: [null, 5, { mediaId: 7 }], index: "x" },
    { compId: "C99", items: null },
  ];
  json.layers = broken.map((data, i) => ({
    ...JSON.parse(JSON.stringify(Project._ser(Project.makeBase("switch")))),
    id: `L${i + 1}`,
    data,
  }));
  Project.loadJSON(JSON.parse(JSON.stringify(json)));
  const { layers } = App.project;
  expect(layers.map((one) => [Switch.count(one), Switch.indexAt(one, 0)])).toEqual([
    [0, 0],
    [1, 0],
    [0, 0],
  ]);
  const error = vi.spyOn(console, "error");
  await Promise.all(layers.map((one) => App.layerType(one)!.whenReady!(one)));
  seen(0);
  for (const { id } of layers) removeShown(id);
  Project.toJSON();
  expect(error).not.toHaveBeenCalled();
});

test("a picture of an unknown type stays at its place among the others", async () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  const layer = await gathered(red(), drawing("Lạ", "#0000ff", [0, 0, 9, 9]), lime());
  Switch.kids(layer).find(({ name }) => name === "Lạ")!.type = "later";
  const names = () => Switch.kids(App.getLayer(layer.id)!).map(({ name }) => name);
  const order = names();
  const show = (name: string) => {
    choosePicture(layer.id, order.indexOf(name), false);
    return seen(0, RED, LIME);
  };
  const reopen = () => Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  reopen();
  await App.layerType(layer)!.whenReady!(App.getLayer(layer.id)!);
  expect([names(), show("M10"), show("Lạ"), show("A")]).toEqual([order, "r-", "--", "-g"]);
  expect(switchData(App.getLayer(layer.id)!).items.map(({ name }) => name)).toEqual(order);
  show("M10");
  removeShown(layer.id);
  order.splice(order.indexOf("M10"), 1);
  expect(names()).toEqual(order);
  App.registerLayerType({ ...App.reg.layerTypes.get("drawing")!, id: "later" });
  reopen();
  expect(names()).toEqual(order);
  App.reg.layerTypes.remove("later");
  reopen();
  show("Lạ");
  removeShown(layer.id);
  expect(names()).toEqual(["A"]);
  History.undo();
  expect(names()).toEqual(order);
  log.mockRestore();
});

describe("made of files", () => {
  test("in the order in which people count, the largest fitted into the composition", async () => {
    const files = await Promise.all(["m10.png", "m2.png", "m1.png"].map((name) => photo(name, 400, 100)));
    const layer = (await Switch.fromFiles(files))!;
    const { items, w, h } = switchData(layer);
    expect(items.map(({ name, k }) => [name, k])).toEqual([
      ["m1", 0.45],
      ["m2", 0.45],
      ["m10", 0.45],
    ]);
    expect([w, h, layer.pos]).toEqual([180, 45, [100, 50]]);
    await App.layerType(layer)!.whenReady!(layer);
    const ctx = new OffscreenCanvas(200, 100).getContext("2d")!;
    Renderer.render(ctx as unknown as CanvasRenderingContext2D, 0, { transparent: true });
    expect([ctx.getImageData(12, 50, 1, 1).data[3], ctx.getImageData(5, 50, 1, 1).data[3]]).toEqual([255, 0]);
  });

  test("pictures come to the layer for which they were chosen, or to none", async () => {
    const layer = await gathered(red(), lime());
    const files = [await photo("m10.png", 640, 540), await photo("m2.png", 640, 540)];
    App.pickFiles = async () => files;
    App.setSelection([]);
    await addPictures(layer);
    const added = Switch.kids(App.getLayer(layer.id)!).slice(2);
    expect(added.map(({ name, scale }) => [name, scale])).toEqual([
      ["m2", [10, 10]],
      ["m10", [10, 10]],
    ]);
    App.edit("Xóa", () => Project.removeLayers([layer.id]));
    await addPictures(layer);
    expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("không còn"), "error");
  });

  test("a cut layer changes the piece that is seen; pictures are added to all pieces, and deleted from all", async () => {
    const photos = (...names: string[]) => Promise.all(names.map((name) => photo(name, 400, 100)));
    const first = (await Switch.fromFiles(await photos("a.png", "b.png", "c.png"), { start: 0, dur: 4 }))!;
    const second = App.edit("Chia", () => Project.split(first, 2))!;
    const state = () =>
      [first, second].map(({ id }) => {
        const { index, items } = switchData(App.getLayer(id)!);
        return `${items.map(({ name }) => name).join("")} ${index}`;
      });
    App.state.time = 1;
    choosePicture(second.id, 1, false);
    expect(state()).toEqual(["abc 1", "abc 0"]);
    removeShown(second.id);
    expect(state()).toEqual(["ac 0", "ac 0"]);
    const files = await photos("d.png");
    App.pickFiles = async () => files;
    await addPictures(second);
    expect(state()).toEqual(["acd 0", "acd 0"]);
  });

  test("folders of a layered document keep their places; the likely one is offered first", () => {
    const psd = { left: 0, top: 0, opacity: 1, hidden: false, psdW: 100, psdH: 50 };
    const add = (layerName: string, order: number, more = {}) => {
      const id = `m${order + 1}`;
      const size = { width: 20, height: 10, duration: 0, size: 1 };
      const item = { id, name: `Mèo/${layerName}`, kind: "image", group: "Mèo", ...size } as MediaItem;
      Media.items.set(id, { ...item, psd: { ...psd, layerName, order, ...more } });
    };
    add("Nền/Trời", 0);
    add("Mặt/Miệng/To", 2, { left: 30, top: 10 });
    add("Mặt/Miệng/Nhỏ", 1, { left: 10, top: 10 });
    add("Tóc", 3);
    add("PSD gộp", 4, { flat: true });
    const folders = [...Switch.psdFolders("Mèo")].map(([name, items]) => [name, items.length]);
    expect(folders).toEqual([
      ["Nền", 1],
      ["Mặt/Miệng", 2],
      ["(gốc)", 1],
    ]);
    expect(Switch.fromPsdGroup("Mèo")).toBeNull();
    const list = document.querySelector<HTMLSelectElement>(".dialog select, .dlg select, select.f-input")!;
    expect(list.value).toBe("Mặt/Miệng");
    const layer = Switch.fromPsdGroup("Mèo", "Mặt/Miệng")!;
    expect(switchData(layer)).toMatchObject({
      w: 40,
      h: 10,
      items: [
        { name: "Nhỏ", dx: -10 },
        { name: "To", dx: 10 },
      ],
    });
    expect(layer.pos).toEqual([80, 40]);
  });

  /** Adds two pictures from the folder "Miệng" of a layered document. */
  const mouthsOfDocument = () => {
    const psd = { top: 10, opacity: 1, hidden: false, psdW: 100, psdH: 50 };
    const add = (name: string, order: number, left: number) => {
      const id = `p${order}`;
      const size = { width: 20, height: 10, duration: 0, size: 1 };
      const item = { id, name, kind: "image", group: "Bé", ...size } as MediaItem;
      Media.items.set(id, { ...item, psd: { ...psd, left, layerName: `Miệng/${name}`, order } });
      return Project.addLayer("image", { mediaId: id, name, start: 0, dur: 4, select: false });
    };
    return [add("Nhỏ", 1, 10), add("To", 2, 30)] as const;
  };

  test("of a document begin and end at the cuts of their scene, and get longer with its parts", () => {
    const first = Project.precompose([...mouthsOfDocument()])!;
    const second = App.edit("Chia", () => Project.split(first, 1))!;
    const make = () => Switch.fromPsdGroup("Bé", "Miệng")!;
    for (const part of [first, second]) Project.withComp(part.data.compId!, make);
    const spans = () =>
      [first, second].map((part) =>
        Project.getCompData(part.data.compId!)!.layers.map(({ start, dur }) => [start, dur].join("+")),
      );
    expect(spans()).toEqual([Array(3).fill("0+1"), Array(3).fill("1+3")]);
    App.edit("Kéo", () => {
      first.dur = 4;
      Object.assign(second, { start: 0, srcOffset: 0, dur: 4 });
    });
    expect(spans()).toEqual([Array(3).fill("0+4"), Array(3).fill("0+4")]);
  });

  test("of a document come in the place of the single ones, wherever a moving head has taken these", () => {
    const [small, wide] = mouthsOfDocument();
    // The character was enlarged by 2, so the pictures of both mouths are 40 pixels apart.
    Object.assign(small, { pos: [60, 40], scale: [200, 200] });
    Object.assign(wide, { pos: [100, 40], scale: [200, 200] });
    const head = drawing("Đầu", "#0000ff", [0, 0, 90, 70]);
    for (const mouth of [small, wide]) Project.setParent(mouth, head);
    const beard = drawing("Râu", "#0000ff", [0, 0, 9, 9]);
    Project.setParent(beard, small);
    Anim.setKey(head, "rotation", 0, 0);
    Anim.setKey(head, "rotation", 2, 80);
    App.state.time = 1;
    const layer = Switch.fromPsdGroup("Bé", "Miệng")!;
    for (const t of [0, 1, 2]) {
      for (const [i, mouth] of [small, wide].entries()) {
        const { dx = 0, dy = 0 } = switchData(layer).items[i]!;
        const { x, y } = Renderer.toComp(mouth, t, 0, 0);
        expect(Renderer.toComp(layer, t, dx, dy)).toEqual({
          x: expect.closeTo(x, 3),
          y: expect.closeTo(y, 3),
        });
      }
    }
    expect([small.visible, wide.visible, layer.start, layer.parent]).toEqual([false, false, 0, head.id]);
    expect(beard.parent).toBe(layer.id);
  });
});
