import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { clip } from "../test-kit";
import { Project } from "./api";
import { compOf, nest, spans } from "./test-kit";
import { timeInside } from "./within";

beforeEach(() => Project.newProject());

const names = () =>
  [...App.project.comps.values()].flatMap(({ comp }) => (comp.hidden ? [] : comp.name)).join();

test("each part of a nested clip has a composition of its own with its side of the cut; one undo restores it", () => {
  const host = nest("Cảnh", () => {
    clip({ name: "trước", start: 0, dur: 4 });
    clip({ name: "sau", start: 4, dur: 3 });
    clip({ name: "qua", type: "video", start: 2, dur: 4, srcOffset: 1, speed: 2, fadeIn: 1, fadeOut: 1 });
  });
  App.Tracks.normalizeAll();
  App.History.clear();
  const before = Project.snapshot();
  const second = App.edit("Chia", () => Project.split(host, 4))!;
  expect([names(), compOf(host).comp.name, compOf(second).comp.name]).toEqual([
    "Bố cục 1,Cảnh,Cảnh 2",
    "Cảnh",
    "Cảnh 2",
  ]);
  expect([spans(host), spans(second)]).toEqual([
    ["trước 0+4 from 0", "qua 2+2 from 1"],
    ["sau 4+3 from 0", "qua 4+2 from 5"],
  ]);
  expect(compOf(host).layers[1]).toMatchObject({ fadeIn: 1, fadeOut: 0 });
  expect(compOf(second).layers[1]).toMatchObject({ fadeIn: 0, fadeOut: 1 });
  expect([second.srcOffset, compOf(second).layers[0]!.id]).toEqual([
    4,
    expect.not.stringMatching(/^L[123]$/),
  ]);
  App.History.undo();
  expect(Project.snapshot().equals(before)).toBe(true);
});

test.each([
  [30, 24],
  [30, 25],
  [25, 30],
  [24, 60],
  [60, 24],
])(
  "a film of %i frames a second that is cut shows each frame of a scene of %i, also when it is opened again",
  (fps, inner) => {
    Project.setComp({ fps });
    const host = nest("Cảnh", () => {
      Project.setComp({ fps: inner });
      clip({ name: "qua", type: "video", start: 0, dur: 9, srcOffset: 1 });
    });
    host.dur = 9;
    App.Tracks.normalizeAll();
    const cut = util.timeOfFrame(Math.round(3.5 * fps) + 2);
    const second = Project.split(host, cut)!;
    Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
    const [first, last] = [host, second].map(({ id }) => App.getLayer(id)!) as [Layer, Layer];
    const shown = (layer: Layer, t: number) => {
      const [video] = compOf(layer).layers;
      const time = timeInside([layer], t);
      return time >= video!.start - 1e-6 && time < Project.layerEnd(video!) - 1e-6;
    };
    const frame = 1 / fps;
    expect([shown(first, cut - frame), shown(last, cut), shown(last, cut + frame)]).toEqual([
      true,
      true,
      true,
    ]);
    const [head, tail] = [first, last].map((layer) => compOf(layer).layers[0]!) as [Layer, Layer];
    expect(tail.srcOffset - tail.start).toBeCloseTo(head.srcOffset - head.start, 9);
  },
);

test("what others show stays whole, inside too", () => {
  const host = nest("Cảnh", () => {
    nest("Trong", () => clip({ name: "a", dur: 9 }), { start: 1, dur: 8 });
  });
  const { compId } = host.data;
  const other = clip({ type: "comp", name: "khác", start: 20, data: { compId } });
  App.Tracks.normalizeAll();
  const second = Project.split(host, 5)!;
  expect(names()).toBe("Bố cục 1,Cảnh,Trong,Cảnh 2,Trong 2,Cảnh 3,Trong 3");
  expect([other.data.compId, spans(other)]).toEqual([compId, ["Trong 1+8 from 0"]]);
  expect([spans(host), spans(second)]).toEqual([["Trong 1+4 from 0"], ["Trong 5+4 from 4"]]);
  const inside = [other, host, second].map((layer) => spans(compOf(layer).layers[0]!));
  expect(inside).toEqual([["a 0+9 from 0"], ["a 0+4 from 0"], ["a 4+5 from 4"]]);
});

test("layers keep those that they follow or are cut out by, whatever their time", () => {
  const host = nest("Cảnh", () => {
    const [body, sleeve, gone] = ["thân", "khuôn", "thừa"].map((name) => clip({ name, dur: 2 }));
    clip({ name: "tay", dur: 9, parent: body!.id, matte: { src: sleeve!.id, mode: "alpha" } });
    expect(gone!.name).toBe("thừa");
  });
  App.Tracks.normalizeAll();
  const second = Project.split(host, 5)!;
  const [body, sleeve, hand] = compOf(second).layers;
  expect(compOf(second).layers.map(({ name }) => name)).toEqual(["thân", "khuôn", "tay"]);
  expect(hand).toMatchObject({ parent: body!.id, matte: { src: sleeve!.id } });
});

test("the pictures of a switch layer are not cut, nor is anything when both parts are to share it", () => {
  const host = nest("Cảnh", () => clip({ dur: 9 }));
  expect(Project.split(host, 5, { shallow: true })!.data.compId).toBe(host.data.compId);
  compOf(host).comp.swOf = host.id;
  expect(Project.split(host, 3)!.data.compId).toBe(host.data.compId);
  expect(App.project.comps.size).toBe(2);
});

test("a composition is copied with its links, its rows and the layers of unknown types", () => {
  const host = nest("Cảnh 4", () => {
    const text = clip({ name: "L2" });
    clip({ parent: text.id, data: { text: text.id } });
  });
  const { comp } = compOf(host);
  const stranger = { id: "L77", type: "x", parent: "L1", data: {}, keys: {} } as never;
  comp.aside = [{ layer: stranger, below: compOf(host).layers[0]!.id }];
  const copy = Project.getCompData(Project.cloneComp(comp.id))!;
  const [text, child] = copy.layers;
  expect([copy.comp.name, child!.parent, text!.name]).toEqual(["Cảnh 5", text!.id, "L2"]);
  expect(child!.data.text).toBe(compOf(host).layers[0]!.id);
  expect(copy.comp.aside).toMatchObject([{ layer: { parent: text!.id }, below: text!.id }]);
  expect(copy.comp.aside![0]!.layer.id).not.toBe("L77");
  expect(Project.cloneComp("C99")).toBeNull();
});
