import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { clip } from "../../../model/test-kit";
import "../../../engine/renderer";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { compOf, dragEdges, nest } from "../../../model/project/test-kit";
import "../../sound/amplitude";
import "../../timeline/layer-clipboard";
import { change } from "./edits";
import { errorOf } from "./errors";
import { finalValue } from "./evaluate";
import { isClear } from "./meant";
import "./refs";

App.Renderer = Renderer;
Anim.exprEval = finalValue;

/** A layer whose rotation follows another one, and layers with rotations of their own. */
let [follower, one] = [] as unknown as [Layer, Layer];

beforeEach(() => {
  Project.newProject();
  [follower, one] = [clip({ name: "Theo" }), clip({ name: "A", rotation: 1 })];
  clip({ name: "B", rotation: 2 });
  App.Tracks.normalizeAll();
});

const enter = (text: string, layer = follower) => change(layer.id, "rotation", { text, on: true });
const rotationOf = ({ id }: Layer, t = 0) => {
  const layer = App.findLayer(id)!;
  const home = Project.getCompData(Project.compIdOf(id));
  const value = Renderer.within({ cur: home }, () => Anim.value(layer, "rotation", t));
  return errorOf(id, "rotation") ?? value;
};
const textOf = ({ id }: Layer) => App.findLayer(id)!.expr!.rotation!.text;
const edit = <T>(work: () => T): T => App.edit("Sửa", work);
const addOnTop = (fields: Partial<Layer>) =>
  edit(() => Object.assign(Project.addLayer("text", { index: 0 }), fields));

test.each([
  ["thisComp.layer(2).rotation * 10", "thisComp.layer(3).rotation * 10", 10],
  ["thisComp.layer('A').rotation * 10", "thisComp.layer('A').rotation * 10", 10],
  ["comp('Bố cục 1').layer(\"B\").rotation", "comp('Bố cục 1').layer(\"B\").rotation", 2],
])("%s means the same after a namesake was added on top, and after undo", (text, after, value) => {
  enter(text);
  addOnTop({ name: text.includes("B") ? "B" : "A", rotation: 7 });
  expect([rotationOf(follower), textOf(follower)]).toEqual([value, after]);
  History.undo();
  expect([rotationOf(follower), textOf(follower)]).toEqual([value, text]);
});

test("the text follows new names, unless two layers would then be called the same", () => {
  enter(`thisComp.layer("A").rotation + thisComp.layer('B').rotation * 10; // layer("A")`);
  edit(() => void (one.name = 'Chữ "to"'));
  expect([rotationOf(follower), textOf(follower)]).toEqual([
    21,
    `thisComp.layer("Chữ \\"to\\"").rotation + thisComp.layer('B').rotation * 10; // layer("A")`,
  ]);
  const before = textOf(follower);
  edit(() => void (one.name = "B"));
  expect([rotationOf(follower), textOf(follower)]).toEqual([21, before]);
  enter("comp('Bố cục 1').layer('Theo').index");
  edit(() => void (App.project.comp.name = "Cảnh"));
  expect([rotationOf(follower), textOf(follower)]).toEqual([1, "comp('Cảnh').layer('Theo').index"]);
});

test("a figure that was finished without its leader keeps still while the user works on something else", () => {
  const trunk = clip({ name: "Thân" });
  const old = clip({ name: "Đầu", rotation: 5, parent: trunk.id });
  follower.parent = trunk.id;
  enter("thisComp.layer('Đầu').rotation");
  const json = Project.toJSON();
  // Earlier versions of the program left expressions like this.
  for (const { expr } of json.layers!) if (expr) expr.rotation!.layers = { 'layer("Đầu")': "L999" };
  Project.loadJSON(json);
  const before = [rotationOf(follower), textOf(follower)];
  for (let i = 0; i < 3; i++) addOnTop({ name: `Khác ${i}` });
  expect([rotationOf(follower), textOf(follower)]).toEqual(before);
  expect(App.getLayer(old.id)!.rotation).toBe(5);
});

test("a text that another program would understand differently is known", () => {
  const isTextClear = () =>
    isClear(
      App.getLayer(follower.id)!.expr!.rotation!,
      App.project.comps.get(App.project.openId)!,
      App.getLayer(follower.id)!,
    );
  enter("thisComp.layer('A').rotation");
  expect(isTextClear()).toBe(true);
  addOnTop({ name: "A" });
  expect(isTextClear()).toBe(false);
});

test("texts that the user hasn't entered here get their meaning before the next edit", () => {
  follower.expr = { rotation: { on: true, text: "thisComp.layer(2).rotation" } };
  addOnTop({ rotation: 7 });
  expect(rotationOf(follower)).toBe(1);
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  addOnTop({ rotation: 8 });
  expect([rotationOf(follower), textOf(follower)]).toEqual([1, "thisComp.layer(4).rotation"]);
});

test("copies follow what was copied along, and else the same layer as before", () => {
  enter("thisComp.layer('A').rotation");
  const [alone] = edit(() => Project.duplicateAll([follower])) as [Layer];
  const [copy, target] = edit(() => Project.duplicateAll([follower, one])) as [Layer, Layer];
  edit(() => void (target.rotation = 5));
  expect([alone, copy, follower].map((layer) => rotationOf(layer))).toEqual([1, 5, 1]);
});

test("a layer keeps its meaning when one or both go into another composition", () => {
  const again = (...moved: Layer[]) => {
    const present = moved.map(({ id }) => App.getLayer(id)!);
    edit(() => Project.precompose(present, "Trong"));
    const value = rotationOf(follower);
    History.undo();
    return value;
  };
  enter("thisComp.layer(2).rotation");
  expect([again(follower, one), again(one), again(follower)]).toEqual([1, 1, 1]);
});

test.each([
  ["thisComp.layer('A').rotation", "thisComp.layer('A mới').rotation", "thisComp.layer('A').rotation"],
  ["thisComp.layer(2).rotation", "thisComp.layer(3).rotation", "thisComp.layer(1).rotation"],
])(
  "%s follows the copy that replaces a deleted layer, until this is pasted again",
  (text, renamed, pasted) => {
    enter(text);
    addOnTop({ name: "Khác", rotation: 8 });
    const copy = edit(() => Project.duplicate(App.getLayer(one.id)!));
    edit(() => void (App.getLayer(copy.id)!.rotation = 7));
    App.LayerClip.cut([App.getLayer(one.id)!]);
    expect(rotationOf(follower)).toBe(7);
    History.undo();
    expect(rotationOf(follower)).toBe(1);
    History.redo();
    edit(() => void (App.getLayer(copy.id)!.name = "A mới"));
    expect([rotationOf(follower), textOf(follower)]).toEqual([7, renamed]);
    App.setSelection([]);
    edit(() => App.LayerClip.paste());
    expect([rotationOf(follower), textOf(follower)]).toEqual([1, pasted]);
  },
);

const tie = (parent: Layer, ...layers: Layer[]) =>
  edit(() => {
    for (const { id } of layers) App.getLayer(id)!.parent = parent.id;
  });

test("a deleted layer isn't replaced by that of another character, but by a new one", () => {
  enter("thisComp.layer('A').rotation");
  const alike = edit(() => Project.duplicate(App.getLayer(follower.id)!));
  const [copy] = edit(() => Project.duplicateAll([follower, one].map(({ id }) => App.getLayer(id)!))) as [
    Layer,
    Layer,
  ];
  edit(() => Project.removeLayers([one.id]));
  expect([rotationOf(follower), rotationOf(copy)]).toEqual(['Error: Không tìm thấy lớp "A"', 1]);
  addOnTop({ name: "A", rotation: 7 });
  expect([follower, alike, copy].map((layer) => rotationOf(layer))).toEqual([7, 7, 1]);
});

test("a deleted layer isn't replaced by one that hangs on another figure", () => {
  enter("thisComp.layer('A').rotation");
  const [body, otherBody] = [addOnTop({ name: "Thân" }), addOnTop({ name: "Thân" })];
  edit(() => void (App.getLayer(follower.id)!.parent = body.id));
  addOnTop({ name: "A", rotation: 5, parent: otherBody.id });
  edit(() => Project.removeLayers([one.id]));
  expect(rotationOf(follower)).toBe('Error: Không tìm thấy lớp "A"');
  addOnTop({ name: "A", rotation: 7, parent: body.id });
  expect(rotationOf(follower)).toBe(7);
});

test("of two figures in one boat, each goes on with its own head", () => {
  const [boat, trunk] = [addOnTop({ name: "Thuyền" }), addOnTop({ name: "Thân" })];
  const head = addOnTop({ name: "Đầu", rotation: 5, parent: trunk.id });
  const eye = addOnTop({ name: "Mắt", parent: head.id });
  for (const part of [follower, eye]) enter("thisComp.layer('Đầu').rotation", part);
  edit(() => void (App.getLayer(trunk.id)!.parent = boat.id));
  edit(() => Project.duplicateAll([trunk, head, eye].map(({ id }) => App.getLayer(id)!)));
  addOnTop({ name: "Đầu", rotation: 7 });
  edit(() => Project.removeLayers([head.id]));
  expect(rotationOf(eye)).toBe(7);
});

test("photos with one name that follow each other don't follow the next one when the first is deleted", () => {
  const photos = [0, 1, 2, 3].map(() => addOnTop({ name: "Ảnh" }));
  for (const photo of photos.slice(1))
    enter(`thisComp.layer(${photos.length - photos.indexOf(photo) + 1}).rotation`, photo);
  edit(() => Project.removeLayers([photos[0]!.id]));
  expect(photos.slice(1).map((photo) => rotationOf(photo))).toEqual([
    expect.stringContaining("Không có lớp số"),
    0,
    0,
  ]);
});

test("a new layer also replaces a deleted one if another part of the same figure follows the new one already", () => {
  enter("thisComp.layer('A').rotation");
  const body = App.project.layers.find(({ name }) => name === "B")!;
  addOnTop({ name: "A", rotation: 7 });
  const eyes = addOnTop({ parent: body.id });
  enter("thisComp.layer('A').rotation", eyes);
  edit(() => void (App.getLayer(follower.id)!.parent = body.id));
  edit(() => Project.removeLayers([one.id]));
  expect([rotationOf(follower), rotationOf(eyes)]).toEqual([7, 7]);
});

test("a deleted layer isn't replaced by the one that gets its number, nor by those that followed it", () => {
  enter("thisComp.layer(2).rotation");
  edit(() => void (App.getLayer(follower.id)!.name = one.name));
  edit(() => Project.duplicate(App.getLayer(follower.id)!));
  edit(() => Project.removeLayers([one.id]));
  expect(rotationOf(follower)).toBe("Error: Không có lớp số 3");
  enter("thisComp.layer(3).rotation + 0");
  expect(rotationOf(follower)).toBe(2);
});

test("if nothing has replaced a deleted layer, only one that gets the name later does", () => {
  enter("thisComp.layer('A').rotation");
  edit(() => Project.removeLayers([one.id]));
  addOnTop({ rotation: 7 });
  expect(rotationOf(follower)).toBe('Error: Không tìm thấy lớp "A"');
  edit(() => void (App.project.layers.find(({ name }) => name === "B")!.name = "A"));
  expect(rotationOf(follower)).toBe(2);
});

test("the copy that has replaced a deleted layer is followed still when a further copy is pasted", () => {
  enter("thisComp.layer('A').rotation");
  App.LayerClip.copy([one]);
  const better = edit(() => App.LayerClip.paste())[0]!;
  edit(() => void (App.getLayer(better.id)!.rotation = 7));
  edit(() => Project.removeLayers([one.id]));
  edit(() => App.LayerClip.paste());
  expect(rotationOf(follower)).toBe(7);
});

test("a better copy also replaces the deleted one in a copy of the whole figure", () => {
  enter("thisComp.layer('A').rotation");
  const body = App.project.layers.find(({ name }) => name === "B")!;
  tie(body, follower, one);
  const better = edit(() => Project.duplicate(App.getLayer(one.id)!));
  edit(() => void (App.getLayer(better.id)!.rotation = 7));
  const [copy, , oldOne] = edit(() =>
    Project.duplicateAll([follower, better, one, body].map(({ id }) => App.getLayer(id)!)),
  );
  edit(() => Project.removeLayers([oldOne!.id]));
  expect(rotationOf(copy!)).toBe(7);
});

test("a layer that is cut out is followed into the composition where it is pasted", () => {
  enter("thisComp.layer('A').rotation");
  App.LayerClip.cut([one]);
  expect(rotationOf(follower)).toBe('Error: Không tìm thấy lớp "A"');
  const { openId } = App.project;
  Project.openComp(Project.createComp());
  edit(() => App.LayerClip.paste());
  expect(rotationOf(follower)).toBe(1);
  edit(() => Project.removeLayers(App.project.layers.map(({ id }) => id)));
  Project.openComp(openId);
  addOnTop({ name: "A", rotation: 7 });
  expect(rotationOf(follower)).toBe(7);
});

test.each(["'A'", "'A' + ''"])("a clip that was cut is followed from part to part: layer(%s)", (name) => {
  enter(`thisComp.layer(${name}).rotation`);
  const later = edit(() => Project.split(one, 2)!);
  edit(() => void (later.rotation = 6));
  expect([rotationOf(follower, 1), rotationOf(follower, 3)]).toEqual([1, 6]);
});

const NO_SOUND = "Error: Không có lớp biên độ trong bố cục";
const sound = (level: number, index = 0) =>
  edit(() => {
    const data = { fps: 1, values: btoa(String.fromCharCode(level)) };
    return Object.assign(Project.addLayer("text", { index }), { type: "amplitude", name: "Giọng", data });
  });

test("amplitude() goes on meaning the sound of its own character, also after this was recorded again", () => {
  const voice = sound(255);
  enter("amplitude() * 100");
  sound(0);
  expect(rotationOf(follower)).toBe(100);
  const [copy, copiedVoice] = edit(() => Project.duplicateAll([follower, voice])) as [Layer, Layer];
  sound(51, App.project.layers.length);
  edit(() => Project.removeLayers([copiedVoice.id]));
  expect([rotationOf(follower), rotationOf(copy)]).toEqual([100, 20]);
});

test("a deleted sound isn't replaced by that of another mouth, but by the next one", () => {
  const voice = sound(255);
  enter("amplitude() * 100");
  const mouth = addOnTop({ links: [{ prop: "scale", amp: sound(102).id, min: 100, max: 130, thr: 0 }] });
  edit(() => Project.precompose([mouth], "Cô ấy"));
  edit(() => Project.removeLayers([voice.id]));
  expect(rotationOf(follower)).toBe(NO_SOUND);
  sound(51);
  expect(rotationOf(follower)).toBe(20);
});

test("what comes back when a cut is moved follows the figure of its own part", () => {
  const scene = nest("Cảnh", () => {
    nest("Nam", () => clip({ name: "Đầu", dur: 10 }));
    enter("comp('Nam').layer('Đầu').rotation", clip({ name: "Bóng", start: 5, dur: 5 }));
  });
  edit(() => Project.split(scene, 4));
  dragEdges(scene, 0, 7);
  const named = (name: string) => compOf(scene).layers.find((layer) => layer.name === name)!;
  edit(() => void (compOf(named("Nam")).layers[0]!.rotation = 5));
  expect(rotationOf(named("Bóng"))).toBe(5);
});

test("the next recording replaces a sound in a cut scene, not what the cut has kept of the old one", () => {
  const text = "amplitude('Giọng') * 100";
  const scene = nest("Cảnh", () => {
    Object.assign(sound(255), { dur: 3 });
    enter(text, clip({ name: "Miệng", start: 5, dur: 5 }));
  });
  enter(text);
  edit(() => Project.split(scene, 4));
  const inside = (work: () => void) => edit(() => Project.withComp(scene.data.compId!, work));
  inside(() => Project.removeLayers(App.project.layers.map(({ id }) => id)));
  inside(() => void sound(51));
  dragEdges(scene, 0, 7);
  const mouth = compOf(scene).layers.find(({ name }) => name === "Miệng")!;
  expect([rotationOf(follower), rotationOf(mouth)]).toEqual([20, 20]);
});

const VOICE = "amplitude('Giọng') * 100";

/** Cuts a scene with a mouth behind the cut, and copies another mouth. Both follow the sound `voice`. */
function speaking() {
  const voice = sound(255);
  const scene = nest("Cảnh", () => enter(VOICE, clip({ name: "Miệng", start: 5, dur: 5 })));
  enter(VOICE);
  App.LayerClip.copy([App.getLayer(follower.id)!]);
  return { voice, scene, later: edit(() => Project.split(scene, 4))! };
}

const remove = (...layers: Layer[]) => edit(() => Project.removeLayers(layers.map(({ id }) => id)));
const reopen = () => Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));

test.each<[string, (made: ReturnType<typeof speaking>) => void, number | string]>([
  [
    "was recorded again and deleted",
    ({ voice }) => {
      sound(51);
      remove(voice);
    },
    20,
  ],
  [
    "was deleted and recorded again",
    ({ voice }) => {
      remove(voice);
      sound(51);
    },
    20,
  ],
  [
    "was recorded twice again",
    ({ voice }) => {
      remove(voice);
      const second = sound(102);
      remove(second);
      sound(51);
    },
    20,
  ],
  [
    "was recorded again before the project was opened anew",
    ({ voice }) => {
      remove(voice);
      sound(51);
      reopen();
    },
    20,
  ],
  [
    "was recorded again when nothing else followed it",
    ({ voice, later }) => {
      remove(later, follower);
      remove(voice);
      sound(51);
    },
    20,
  ],
  ["was deleted", ({ voice }) => remove(voice), NO_SOUND],
])(
  "what comes back when a cut is moved, or is pasted, follows the present voice if it %s",
  (_, replace, level) => {
    const made = speaking();
    replace(made);
    dragEdges(App.getLayer(made.scene.id)!, 0, 7);
    const mouth = () => compOf(App.getLayer(made.scene.id)!).layers.find(({ name }) => name === "Miệng")!;
    expect(rotationOf(mouth())).toBe(level);
    const [pasted] = edit(() => App.LayerClip.paste());
    expect(rotationOf(pasted!)).toBe(level);
    History.undo();
    History.undo();
    History.redo();
    expect(rotationOf(mouth())).toBe(level);
  },
);

test.each([false, true])(
  "what comes back when a cut is moved waits like the rest of its part for a new sound (recorded before: %s)",
  (isRecordedBefore) => {
    const scene = nest("Cảnh", () => {
      Object.assign(sound(255), { dur: 3 });
      enter(VOICE, clip({ name: "Hàm", dur: 10 }));
      enter(VOICE, clip({ name: "Miệng", start: 5, dur: 5 }));
    });
    edit(() => Project.split(scene, 4));
    Project.openComp(scene.data.compId!);
    remove(App.project.layers.find(({ name }) => name === "Giọng")!);
    if (isRecordedBefore) sound(51);
    Project.openComp(App.project.rootId);
    dragEdges(scene, 0, 7);
    const levels = () =>
      ["Hàm", "Miệng"].map((name) => rotationOf(compOf(scene).layers.find((one) => one.name === name)!));
    if (!isRecordedBefore) {
      expect(levels()).toEqual([NO_SOUND, NO_SOUND]);
      Project.openComp(scene.data.compId!);
      sound(51);
    }
    expect(levels()).toEqual([20, 20]);
  },
);
