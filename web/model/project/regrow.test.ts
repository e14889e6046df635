import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { markPieces } from "../pieces";
import { usersOf } from "../ref-users";
import { passRefsOn, refs } from "../refs";
import { clip } from "../test-kit";
import { Project } from "./api";
import { savedComp } from "./format/save";
import { compOf, dragEdges, nest, setSpan, spans } from "./test-kit";

beforeEach(() => Project.newProject());

test("what a cut has shortened grows again with its clip, at any depth, but not beyond its old length", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "qua", start: 1, dur: 6, fadeIn: 1, fadeOut: 2 });
    nest("Trong", () => clip({ name: "a", dur: 9 }), { start: 1, dur: 8 });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  dragEdges(host, 0, 3.5);
  dragEdges(second, 3.5, 10);
  expect(spans(second)).toEqual(["qua 3.5+3.5 from 2.5", "Trong 3.5+5.5 from 2.5"]);
  expect(spans(compOf(second).layers[1]!)).toEqual(["a 2.5+6.5 from 2.5"]);
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  dragEdges(host, 0, 5);
  expect(spans(host)).toEqual(["qua 1+4 from 0", "Trong 1+4 from 0"]);
  dragEdges(host, 0, 10);
  expect([spans(host), spans(compOf(host).layers[1]!)]).toEqual([
    ["qua 1+6 from 0", "Trong 1+8 from 0"],
    ["a 0+8 from 0"],
  ]);
  expect(compOf(host).layers[0]).toMatchObject({ fadeIn: 1, fadeOut: 2 });
});

test("what a cut has shortened also grows again after the frame rate of the scene has changed", () => {
  const host = nest("Cảnh", () => clip({ name: "a", dur: 9 }));
  App.project.comp.fps = 25;
  compOf(host).comp.fps = 25;
  App.edit("Chia", () => Project.split(host, 3.8));
  App.edit("Tốc độ khung", () => Project.withComp(compOf(host).comp.id, () => Project.setComp({ fps: 24 })));
  dragEdges(host, 0, 6);
  expect(spans(host)).toEqual(["a 0+6 from 0"]);
});

test("a clip that takes over time from the part behind the cut also shows what began there", () => {
  const host = nest("Cảnh", () => {
    const body = clip({ name: "thân", dur: 9 });
    clip({ name: "mũ", start: 5, dur: 2, parent: body.id });
    clip({ name: "xa", start: 8, dur: 1 });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  App.edit("Dời", () => {
    Object.assign(second, { start: 6, srcOffset: 6, dur: 4 });
    host.dur = 6;
  });
  expect(spans(host).sort()).toEqual(["mũ 5+2 from 0", "thân 0+6 from 0"]);
  const [body, hat] = ["thân", "mũ"].map((name) => compOf(host).layers.find((one) => one.name === name)!);
  expect(hat!.parent).toBe(body!.id);
  expect(spans(second)).toHaveLength(3);
});

test("what was shortened by hand in a cut composition stays so", () => {
  const host = nest("Cảnh", () => clip({ name: "a", dur: 9 }));
  App.Tracks.normalizeAll();
  App.edit("Chia", () => Project.split(host, 4));
  compOf(host).layers[0]!.dur = 3;
  dragEdges(host, 0, 6);
  expect(spans(host)).toEqual(["a 0+3 from 0"]);
});

test("what lay behind the cut comes back inside a nested scene too, also after the other part was deleted", () => {
  const host = nest("Ngoài", () => {
    nest("Cảnh", () => {
      clip({ name: "thân", dur: 10 });
      clip({ name: "mũ", start: 5, dur: 2 });
      clip({ name: "xa", start: 8, dur: 1 });
    });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  const inside = () => spans(compOf(host).layers[0]!).sort();
  dragEdges(second, 7.5, 10);
  dragEdges(host, 0, 7.5);
  expect(inside()).toEqual(["mũ 5+2 from 0", "thân 0+7.5 from 0"]);
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  dragEdges(host, 0, 10);
  expect(inside()).toEqual(["mũ 5+2 from 0", "thân 0+10 from 0", "xa 8+1 from 0"]);
});

/** Creates a scene and cuts it at 4 s. Returns both parts. */
function cutScene(): [Layer, Layer] {
  const host = nest("Cảnh", () => {
    for (const name of ["nhà", "cây"]) clip({ name, dur: 10 });
    clip({ name: "trời", start: 5, dur: 5 });
    clip({ name: "gà", dur: 2 });
  });
  App.Tracks.normalizeAll();
  return [host, App.edit("Chia", () => Project.split(host, 4))!];
}

const inside = (layer: Layer, work: () => void) =>
  App.edit("Sửa", () => Project.withComp(layer.data.compId!, work));
const remove = (...names: string[]) =>
  Project.removeLayers(App.project.layers.filter(({ name }) => names.includes(name)).map(({ id }) => id));

test("when a cut is moved, each part keeps what the user has deleted and added there", () => {
  const [host, second] = cutScene();
  inside(host, () => remove("gà"));
  inside(host, () => remove("cây"));
  inside(second, () => clip({ name: "tên", start: 4, dur: 6 }));
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host).sort()).toEqual(["nhà 0+6 from 0", "trời 5+5 from 0"]);
  inside(host, () => remove("trời"));
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  dragEdges(host, 0, 10);
  expect(spans(host)).toEqual(["nhà 0+10 from 0"]);
});

test.each([util.timeOfFrame(119), 4, 6])(
  "an old ending returns below the new one that begins at %d s, in whatever steps the clip is drawn out",
  (start) => {
    for (const ends of [[10], [5.5, 10], [7, 10]]) {
      Project.newProject();
      const [host, second] = cutScene();
      App.edit("Xóa", () => Project.removeLayers([second.id]));
      inside(host, () => {
        remove("nhà", "gà");
        App.project.layers.unshift(clip({ name: "kết", start, dur: 3 }));
        App.project.layers.pop();
      });
      for (const end of ends) dragEdges(host, 0, end);
      expect(spans(host)).toEqual([`kết ${start}+3 from 0`, "cây 0+10 from 0", "trời 5+5 from 0"]);
    }
  },
);

test("what the next part shows comes along, although something was added behind the cut", () => {
  const [host, second] = cutScene();
  inside(host, () => clip({ name: "tên", start: 5, dur: 2 }));
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host).sort()).toEqual([
    "cây 0+6 from 0",
    "gà 0+2 from 0",
    "nhà 0+6 from 0",
    "trời 5+5 from 0",
    "tên 5+2 from 0",
  ]);
});

test("what is deleted between two cuts stays away from the parts that the second one makes", () => {
  const [, second] = cutScene();
  const third = App.edit("Chia", () => Project.split(second, 6))!;
  inside(third, () => remove("cây"));
  const last = App.edit("Chia", () => Project.split(third, 8))!;
  dragEdges(last, 6, 10);
  expect(spans(last).sort()).toEqual(["nhà 6+4 from 6", "trời 6+4 from 1"]);
});

test("media that may come back into a part count as used, until the last part is deleted", () => {
  const parts = cutScene();
  inside(parts[1], () => {
    for (const layer of App.project.layers) if (layer.name === "trời") layer.data.mediaId = "m1";
  });
  parts.push(App.edit("Chia", () => Project.split(parts[1], 5))!);
  const uses = parts.reverse().map((part) => {
    const { compId } = part.data;
    App.edit("Xóa", () => {
      Project.removeLayers([part.id]);
      Project.removeComp(compId!);
    });
    return usersOf("media", "m1").length > 0;
  });
  expect([uses, Project.storedComps().length]).toEqual([[true, false, false], 1]);
});

test("what the user deletes or adds before the end of one part doesn't prevent lost layers from coming back", () => {
  const [host, second] = cutScene();
  inside(host, () => remove("cây"));
  inside(host, () => clip({ name: "tên", start: 3.7, dur: 5 }));
  dragEdges(host, 0, 1);
  dragEdges(second, 1, 10);
  expect(spans(second)).toContain("gà 0+2 from 0");
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host)).toContain("trời 5+5 from 0");
});

test("a clip that was cut inside the scene doesn't come back, not even a piece, after it was deleted in one part", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "trời", dur: 10 });
    Project.split(clip({ name: "nhà", dur: 10 }), 6);
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  inside(host, () => remove("nhà"));
  dragEdges(second, 8, 10);
  dragEdges(host, 0, 8);
  expect(spans(host)).toEqual(["trời 0+8 from 0"]);
});

test("a group in one part of a cut scene ends at the cut like its layers, and grows with the part", () => {
  const [host, second] = cutScene();
  inside(host, () => Project.precompose([App.project.layers[0]!], "Nhóm"));
  const group = () => spans(host).find((one) => one.startsWith("Nhóm"));
  expect(group()).toBe("Nhóm 0+4 from 0");
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(group()).toBe("Nhóm 0+6 from 0");
});

// A group is written as its length and, in brackets, its layers.
test.each<[string, string, string]>([
  ["above a group that would cover it", "mây chữ người ngày", "mây chữ 10 s(người ngày)"],
  ["below a group with the background before it", "mây người đêm ngày", "mây 10 s(người ngày) đêm"],
  ["below everything that was above it", "người mây ngày đêm", "10 s(người ngày) mây đêm"],
  ["beside a group of a single layer", "đêm ngày", "đêm 6 s(ngày)"],
  ["in a group of everything that the part contained", "chữ người đêm ngày", "10 s(chữ người đêm ngày)"],
])("what the cut has taken returns %s", (_, scene, expected) => {
  const times: Record<string, Partial<Layer>> = {
    chữ: { start: 5, dur: 5 },
    đêm: { start: 6, dur: 4 },
    ngày: { dur: scene.includes("đêm") ? 6 : 10 },
  };
  const host = nest("Cảnh", () => {
    for (const name of scene.split(" ")) clip({ name, dur: 10, ...times[name] });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  inside(host, () =>
    Project.precompose(
      App.project.layers.filter(({ name }) => name !== "mây"),
      "Nhóm",
    ),
  );
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  dragEdges(host, 0, 10);
  const namesIn = (clip: Layer): string =>
    compOf(clip)
      .layers.map((layer) => (layer.type === "comp" ? `${layer.dur} s(${namesIn(layer)})` : layer.name))
      .join(" ");
  expect(namesIn(host)).toBe(expected);
});

test("a restored layer stays above a shadow that was made from a copy of what lies above it", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "người", dur: 10 });
    clip({ name: "cây", start: 6, dur: 4 });
    for (const name of ["nhà", "trời"]) clip({ name, dur: 10 });
  });
  App.Tracks.normalizeAll();
  App.edit("Chia", () => Project.split(host, 4));
  inside(host, () => {
    const figure = Project.precompose(App.project.layers.slice(0, 1), "Nhóm")!;
    const shadow = Project.duplicate(figure);
    const others = App.project.layers.filter((layer) => layer !== shadow);
    App.project.layers = others.toSpliced(-1, 0, Object.assign(shadow, { name: "bóng" }));
  });
  dragEdges(host, 0, 8);
  expect(compOf(host).layers.map(({ name }) => name)).toEqual(["Nhóm", "cây", "nhà", "bóng", "trời"]);
});

test("what the cut has taken returns to the scene if a group of everything was dissolved, or if another part is shown in it", () => {
  const [host, second] = cutScene();
  const names = (clip: Layer) => spans(clip).map((span) => span.split(" ")[0]);
  const before = names(second);
  inside(host, () => {
    const group = Project.precompose([...App.project.layers], "Nhóm")!;
    const { layers } = compOf(group);
    App.project.layers.push(...layers.splice(0));
  });
  inside(second, () => clip({ type: "comp", name: "nhớ", start: 5, dur: 3, data: { ...host.data } }));
  dragEdges(host, 0, 9);
  expect(names(host)).toEqual(expect.arrayContaining(before));
  dragEdges(second, 1, 10);
  expect(names(second)).toEqual(expect.arrayContaining([...before, "gà"]));
});

test("what is grouped in one part lasts as long as before the cut, and the other part stays as it was", () => {
  const [host, second] = cutScene();
  const group = (...names: string[]) =>
    Project.precompose(
      App.project.layers.filter(({ name }) => names.includes(name)),
      "Nhóm",
    );
  inside(host, () => group("cây", clip({ name: "tên", start: 3, dur: 5 }).name));
  inside(second, () => group("trời", "cây"));
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host).sort()).toEqual([
    "Nhóm 0+10 from 0",
    "gà 0+2 from 0",
    "nhà 0+6 from 0",
    "trời 5+5 from 0",
  ]);
  expect(spans(compOf(host).layers.find(({ name }) => name === "Nhóm")!)).toEqual([
    "cây 0+10 from 0",
    "tên 3+5 from 0",
  ]);
});

test("a layer that comes back is still moved by a parent that lay before the part", () => {
  const host = nest("Cảnh", () => {
    const parent = clip({ name: "trục", dur: 3 });
    clip({ name: "mũ", start: 7, dur: 2, parent: parent.id });
    clip({ name: "nhà", dur: 10 });
  });
  App.Tracks.normalizeAll();
  const last = App.edit("Chia", () => Project.split(host, 5))!;
  const middle = App.edit("Chia", () => Project.split(host, 4))!;
  App.edit("Xóa", () => Project.removeLayers([last.id]));
  dragEdges(middle, 4, 10);
  const [parent, hat] = ["trục", "mũ"].map((name) => compOf(middle).layers.find((one) => one.name === name));
  expect([parent?.start, hat?.parent]).toEqual([0, parent?.id]);
});

test("a copy of a cut clip, and one from another project, find again what the cut took", () => {
  const [host] = cutScene();
  const copy = App.edit("Nhân đôi", () => Project.duplicate(host));
  dragEdges(copy, 0, 6);
  expect(spans(copy)).toContain("trời 5+5 from 0");
  App.History.undo();
  const comps = Project.storedComps().map((data) => savedComp(data));
  const [scene] = App.edit("Nhập", () => Project.bringIn({ comps })).comps;
  const part = savedComp(Project.getCompData(host.data.compId)!);
  const alone = App.edit("Nhập", () => Project.bringIn({ comps: [part] })).comps[0]!;
  dragEdges(clip({ type: "comp", dur: 4, data: { compId: alone.comp.id } }), 0, 6);
  expect(alone.layers.map(({ name }) => name)).toEqual(["nhà", "cây", "gà"]);
  Project.openComp(scene!.comp.id);
  const later = App.project.layers.find(({ start }) => start === 4)!;
  dragEdges(App.project.layers.find(({ start }) => start === 0)!, 0, 1);
  dragEdges(later, 1, 10);
  expect(spans(later).sort()).toEqual([
    "cây 1+9 from 1",
    "gà 0+2 from 0",
    "nhà 1+9 from 1",
    "trời 5+5 from 0",
  ]);
});

test("what is added to a part of an imported scene stays there", () => {
  App.project.nextLayerId = 100;
  cutScene();
  const comps = Project.storedComps().map((data) => savedComp(data));
  Project.newProject();
  const [scene] = App.edit("Nhập", () => Project.bringIn({ comps })).comps;
  Project.openComp(scene!.comp.id);
  const [first, second] = App.project.layers.toSorted((a, b) => a.start - b.start) as [Layer, Layer];
  inside(second, () => {
    for (let i = 0; i < 100; i++) clip({ name: "tên", start: 4, dur: 6 });
  });
  dragEdges(second, 6, 10);
  dragEdges(first, 0, 6);
  expect(spans(first).sort()).toEqual([
    "cây 0+6 from 0",
    "gà 0+2 from 0",
    "nhà 0+6 from 0",
    "trời 5+5 from 0",
  ]);
});

test("parts of a scene that an earlier version has cut show what they have, and let it grow", () => {
  const parts = cutScene();
  const json = Project.toJSON();
  for (const { comp } of json.comps!) delete comp.cut?.whole;
  Project.loadJSON(json);
  const [host, second] = parts.map(({ id }) => App.getLayer(id)!) as [Layer, Layer];
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host).sort()).toEqual(["cây 0+6 from 0", "gà 0+2 from 0", "nhà 0+6 from 0"]);
});

test("clips of a document whose notes of cuts are damaged can still be cut and drawn out", () => {
  const parts = cutScene();
  const json = Project.toJSON();
  const [first, second] = parts.map(({ data }) => json.comps!.find(({ comp }) => comp.id === data.compId)!);
  Object.assign(first!.comp, { cut: null });
  Object.assign(second!.comp.cut!, { to: "x", whole: 5 });
  for (const { uncut } of second!.layers!) if (uncut) Object.assign(uncut, { fadeIn: "x" });
  Project.loadJSON(json);
  const [host, later] = parts.map(({ id }) => App.getLayer(id)!) as [Layer, Layer];
  App.edit("Chia", () => Project.split(host, 2));
  dragEdges(later, 0, 10);
  expect(spans(host).sort()).toEqual(["cây 0+2 from 0", "gà 0+2 from 0", "nhà 0+2 from 0"]);
  expect(compOf(later).layers.map(({ name, fadeIn }) => [name, fadeIn])).toContainEqual(["nhà", 0]);
});

test("undo and redo also restore what an edit has changed in the copy from which a cut scene grows", () => {
  const voice = refs.add({
    id: "voice",
    visit({ data }, ref) {
      if (data.voice) data.voice = ref("layer", String(data.voice), "anywhere") ?? undefined;
    },
  });
  const [old, next] = [clip({ name: "lời" }), clip({ name: "lời mới" })];
  const host = nest("Cảnh", () => {
    clip({ name: "nhà", dur: 10 });
    clip({ name: "miệng", start: 6, dur: 2, data: { voice: old.id } });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  App.edit("Thay", () => passRefsOn(new Map([[old.id, next.id]]), { instead: true }));
  const voiceThatComesBack = () => {
    dragEdges(App.getLayer(host.id)!, 0, 10);
    const mouth = compOf(App.getLayer(host.id)!).layers.find(({ name }) => name === "miệng");
    App.History.undo();
    return mouth?.data.voice;
  };
  expect(voiceThatComesBack()).toBe(next.id);
  App.History.undo();
  expect(voiceThatComesBack()).toBe(old.id);
  App.edit("Thay", () => passRefsOn(new Map([[old.id, next.id]]), { instead: true }));
  App.History.undo();
  App.History.redo();
  expect(voiceThatComesBack()).toBe(next.id);
  voice();
});

test("edits of a scene that a damaged file marks as a hidden copy can be undone and redone", () => {
  const host = nest("Cảnh", () => clip({ name: "nhà" }));
  const json = Project.toJSON();
  for (const { comp } of [json, ...json.comps!]) comp.hidden = true;
  Project.loadJSON(json);
  const layers = () => [App.getLayer(host.id)!, compOf(host).layers[0]!];
  App.edit("Tên", () => layers().forEach((layer) => void (layer.name = "mới")));
  App.History.undo();
  expect(layers().map(({ name }) => name)).toEqual(["Cảnh", "nhà"]);
  App.History.redo();
  expect(layers().map(({ name }) => name)).toEqual(["mới", "mới"]);
});

test("layers that come back are on their old rows, and hang on nothing in the other part", () => {
  const host = nest("Cảnh", () => {
    for (const start of [0, 4, 6]) clip({ name: `nét ${start}`, start, dur: start ? 2 : 4, row: "R1" });
    Object.assign(
      nest("Trong", () => clip({ name: "a" })),
      { start: 5, dur: 5 },
    );
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  inside(second, () => {
    const carrier = clip({ name: "trục", start: 8, dur: 1 });
    compOf(second).layers.find(({ name }) => name === "Trong")!.parent = carrier.id;
  });
  dragEdges(second, 7, 10);
  dragEdges(host, 0, 7);
  const { layers } = compOf(host);
  const named = (name: string, all = layers) => all.find((layer) => layer.name === name)!;
  expect(layers.filter(({ row }) => row === "R1").map(({ name }) => name)).toEqual([
    "nét 0",
    "nét 4",
    "nét 6",
  ]);
  expect(named("Trong").parent).toBeFalsy();
  expect(spans(named("Trong"))).toEqual(["a 0+5 from 0"]);
});

/** Creates a scene in which clips show the same cat at these times, and cuts it at 4 s. Returns both parts and the cat. */
function sceneWithCat(...times: [start: number, end: number][]): [Layer, Layer, string] {
  const cat = Project.createComp({ name: "Mèo" });
  Project.withComp(cat, () => clip({ name: "đuôi", dur: 10 }));
  const host = nest("Cảnh", () => {
    clip({ name: "nhà", dur: 10 });
    for (const [start, end] of times)
      clip({ type: "comp", name: `mèo ${start}`, start, dur: end - start, data: { compId: cat } });
  });
  App.Tracks.normalizeAll();
  return [host, App.edit("Chia", () => Project.split(host, 4))!, cat];
}

const reopen = () => Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));

test.each<[string, [number, number][], (second: Layer) => void]>([
  ["behind the cut", [[5, 9]], () => {}],
  [
    "behind it, beside one that the cut goes through",
    [
      [2, 6],
      [5, 9],
    ],
    () => {},
  ],
  ["behind it, if the other part was deleted", [[5, 9]], (second) => Project.removeLayers([second.id])],
])("a clip %s comes back with the present look of what it shows", (_, times, work) => {
  const [{ id }, second, cat] = sceneWithCat(...times);
  App.edit("Sửa", () => work(second));
  App.edit("Tô", () => void (Project.getCompData(cat)!.layers[0]!.name = "đuôi mới"));
  reopen();
  const host = App.getLayer(id)!;
  dragEdges(host, 0, 10);
  const shown = compOf(host).layers.find(({ name }) => name === "mèo 5")!;
  const [tail] = compOf(shown).layers;
  expect([shown.data.compId, tail!.name, tail!.dur >= shown.dur]).toEqual([cat, "đuôi mới", true]);
});

test("a composition that only one clip shows is still shown by it after a second cut, not only by a hidden copy", () => {
  const [host, second, cat] = sceneWithCat([5, 9]);
  const third = App.edit("Chia", () => Project.split(second, 7))!;
  const catIn = (part: Layer) => compOf(part).layers.find(({ name }) => name === "mèo 5")!.data.compId;
  expect([catIn(second), catIn(third) === cat]).toEqual([cat, false]);
  App.edit("Tô", () => void (Project.getCompData(cat)!.layers[0]!.name = "đuôi mới"));
  // The parts are independent now, so the first one gets the cat back as it was when the cut went through it.
  dragEdges(host, 0, 10);
  expect(compOf(compOf(host).layers.find(({ name }) => name === "mèo 5")!).layers[0]!.name).toBe("đuôi");
  App.History.undo();
  expect(catIn(second)).toBe(cat);
});

test("a composition that may come back can't be deleted, and doesn't come back into itself", () => {
  const [host, second, cat] = sceneWithCat([5, 9]);
  App.edit("Xóa", () => {
    Project.removeLayers([second.id]);
    Project.removeComp(second.data.compId!);
  });
  expect(App.edit("Xóa", () => Project.removeComp(cat))).toBe(false);
  App.edit("Lồng", () =>
    Project.withComp(cat, () => clip({ type: "comp", name: "Cảnh", dur: 4, data: { ...host.data } })),
  );
  dragEdges(host, 0, 10);
  expect(spans(host)).toEqual(["nhà 0+10 from 0"]);
});

test("a clip whose first piece comes back keeps its place in the stack", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "trời", start: 5, dur: 5, row: "R1" });
    Project.split(clip({ name: "nhà", dur: 10, row: "R2" }), 2);
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  dragEdges(host, 0, 1);
  dragEdges(second, 1, 10);
  expect(spans(second)).toEqual(["trời 5+5 from 0", "nhà 0+2 from 0", "nhà 2+8 from 2"]);
});

test("a scene with cut clips that was cut several times is whole again when its first part is made as long as before", () => {
  const host = nest("Cảnh", () => {
    Project.split(clip({ name: "nhà", dur: 10 }), 6);
    clip({ name: "trời", start: 5, dur: 4 });
  });
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  const third = App.edit("Chia", () => Project.split(second, 7))!;
  App.edit("Xóa", () => Project.removeLayers([second.id, third.id]));
  dragEdges(host, 0, 10);
  expect(spans(host).sort()).toEqual(["nhà 0+6 from 0", "nhà 6+4 from 6", "trời 5+4 from 0"]);
});

test("a clip that returns is a part of the same cut clip as before, also if both parts were made separately", () => {
  const host = nest("Cảnh", () =>
    markPieces(clip({ name: "câu 1", dur: 5 }), clip({ name: "câu 2", start: 5, dur: 5 })),
  );
  App.edit("Chia", () => Project.split(host, 4));
  dragEdges(host, 0, 8);
  expect(new Set(compOf(host).layers.map(({ pieceOf }) => pieceOf)).size).toBe(1);
});

test("a restored layer never joins a row that only has the same number as its old one", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "An", dur: 10 });
    const day = clip({ name: "ngày", dur: 4 });
    clip({ name: "đêm", start: 4, dur: 6 });
    App.Tracks.normalizeAll();
    App.project.layers[2]!.row = day.row;
  });
  App.edit("Hàng", () => App.Tracks.normalizeAll());
  const cut = (part: Layer, time: number) => App.edit("Chia", () => Project.split(part, time))!;
  const edit = (part: Layer, work: () => unknown) =>
    App.edit("Sửa", () => Project.withComp(compOf(part).comp.id, work));
  const last = cut(host, 3);
  edit(host, () => void (App.project.layers[1]!.dur = 4.6));
  const middle = cut(host, 1.5);
  edit(middle, () => {
    clip({ name: "tựa", start: 1.5, dur: 1 });
    const { layers } = App.project;
    layers.unshift(layers.pop()!);
    App.Tracks.normalize();
  });
  dragEdges(last, 6, 10);
  dragEdges(middle, 1.5, 6);
  expect(compOf(middle).layers.map(({ name }) => name)).toEqual(["tựa", "An", "đêm", "ngày"]);
});

test("if one part of a cut clip was extended, the next part returns behind it", () => {
  const host = nest("Cảnh", () => {
    const voice = clip({ name: "nói", type: "audio", dur: 10 });
    Project.split(voice, 4);
    clip({ name: "An", dur: 10 });
  });
  App.edit("Hàng", () => App.Tracks.normalizeAll());
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  App.edit("Dài", () => void (compOf(host).layers.find(({ name }) => name === "nói")!.dur = 4.6));
  dragEdges(second, 6, 10);
  dragEdges(host, 0, 6);
  expect(spans(host).sort()).toEqual(["An 0+6 from 0", "nói 0+4.6 from 0", "nói 4.6+5.4 from 4.6"]);
});

test.each([
  ["the cut scene", false],
  ["a scene inside it", true],
])(
  "if a caption in %s replaces a deleted middle part, what the next part shows still returns",
  (_, isInside) => {
    const fill = () => {
      clip({ name: "nhà", dur: 10 });
      clip({ name: "cũ", start: 4, dur: 0.9 });
      clip({ name: "đêm", start: 4, dur: 6 });
      clip({ name: "nói", start: 5.2, dur: 4 });
    };
    const host = nest("Phim", () => (isInside ? void nest("Cảnh", fill) : fill()));
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const middle = App.edit("Chia", () => Project.split(host, 3))!;
    const last = App.edit("Chia", () => Project.split(middle, 5))!;
    App.edit("Xóa", () => Project.removeLayers([middle.id]));
    const home = () => (isInside ? compOf(compOf(host).layers[0]!) : compOf(host));
    App.edit("Chữ", () =>
      Project.withComp(home().comp.id, () => clip({ name: "hôm sau", start: 3, dur: 2 })),
    );
    const seenAt = (t: number) => {
      const seen = home().layers.filter((one) => one.start <= t && t < Project.layerEnd(one));
      return seen.map(({ name }) => name).sort();
    };
    dragEdges(host, 0, 5);
    expect(seenAt(4.5)).toEqual(["cũ", "hôm sau", "nhà", "đêm"]);
    dragEdges(last, 6.5, 10);
    dragEdges(host, 0, 6.5);
    expect(seenAt(6)).toEqual(["nhà", "nói", "đêm"]);
  },
);

test("if a cut is moved into a scene inside the scene, both parts get their own copy of it", () => {
  const host = nest("Phim", () => {
    nest("Sân", () => clip(), { dur: 3 });
    nest("Bếp", () => clip({ name: "mũ" }), { start: 3, dur: 3 });
    nest("Phố", () => clip(), { start: 6, dur: 4 });
  });
  App.edit("Hàng", () => App.Tracks.normalizeAll());
  const second = App.edit("Chia", () => Project.split(host, 6))!;
  App.edit("Dời", () => {
    setSpan(host, 0, 5);
    setSpan(second, 5, 10);
  });
  const kitchens = [host, second].map(
    (part) => compOf(part).layers.find(({ name }) => name.startsWith("Bếp"))!,
  );
  expect(compOf(kitchens[0]!)).not.toBe(compOf(kitchens[1]!));
});

test("a group in a later part of a cut scene begins at the cut, like its layers, until the cut is moved", () => {
  const host = nest("Cảnh", () => clip({ name: "An", dur: 10 }));
  App.Tracks.normalizeAll();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  inside(second, () => Project.precompose([...App.project.layers], "Nhóm"));
  expect(spans(second)).toEqual(["Nhóm 4+6 from 4"]);
  dragEdges(host, 0, 2);
  dragEdges(second, 2, 10);
  expect(spans(second)).toEqual(["Nhóm 2+8 from 2"]);
});
