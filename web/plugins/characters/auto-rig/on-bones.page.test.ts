import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../tools";
import "../../../panels/viewer";
import "../../../shell/keyboard";
import "../../shapes/masks";
import "../../shapes/shape-layer";
import "../../rig/ik";
import "../../rig/puppet";
import "../../rig/skeleton";
import "../motion-blocks";
import "../switch-layer";
import ".";
import { beforeEach, describe, expect, test } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { CharRig } from "../auto-rig-api";

const { Project, Renderer } = App;
const { Skeleton, MotionBlocks, Switch } = App as Required<typeof App>;

beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
});

type Place = [name: string, x: number, y: number, w: number, h: number];

const PARTS: Place[] = [
  ["Hông", 960, 640, 100, 60],
  ["Thân", 960, 530, 120, 200],
  ["Đầu", 960, 370, 100, 120],
  ["Tay trên trái", 1040, 500, 30, 110],
  ["Tay dưới trái", 1040, 600, 28, 100],
  ["Bàn tay trái", 1040, 665, 30, 30],
  ["Tay trên phải", 880, 500, 30, 110],
  ["Tay dưới phải", 880, 600, 28, 100],
  ["Đùi trái", 985, 730, 40, 130],
  ["Ống chân trái", 985, 860, 36, 130],
  ["Đùi phải", 935, 730, 40, 130],
];

type Painted = [name: string, x: number, y: number];
const HANDS: Painted[] = [
  ["Bàn tay trái", 1040, 665],
  ["Nắm tay", 1045, 668],
];
const MOUTHS: Painted[] = [
  ["Nghỉ", 960, 400],
  ["A", 962, 398],
];

/** Creates a drawing as large as the composition, with a small box around a point. */
function sheet([name, x, y]: Painted): Layer {
  const layer = Project.addLayer("drawing", { select: false, start: 0, dur: 10, name });
  penOf(layer.rt.canvas!).fillRect(x - 15, y - 15, 30, 30);
  return layer;
}

const CLOTHES: Place[] = [
  ["Áo", 960, 530, 130, 180],
  ["Quần", 960, 650, 110, 60],
  ["Tay áo trái", 1040, 500, 36, 90],
  ["Bao tay trái", 1040, 665, 34, 34],
  ["Giày phải", 935, 930, 50, 20],
  ["Khăn quàng cổ", 960, 440, 90, 30],
  ["Tóc", 960, 330, 110, 60],
  ["Mũ đội đầu", 960, 300, 110, 40],
];

const DRESSED: Place[] = [
  ["Đầu tóc", 1360, 370, 100, 120],
  ["Áo", 1360, 530, 130, 180],
  ["Quần", 1360, 650, 110, 60],
  ["Chân trái mang giày", 1390, 780, 50, 220],
  ["Chân phải mang giày", 1330, 780, 50, 220],
];

const LAN = PARTS.map(([name, ...place]): Place => [`${name === "Thân" ? "Áo" : name} Lan`, ...place]);

const solids = (places: readonly Place[]): Layer[] =>
  places.map(([name, x, y, w, h]) => {
    const layer = Project.addLayer("solid", { select: false, start: 0, dur: 10 });
    Object.assign(layer.data, { w, h });
    return Object.assign(layer, { name, pos: [x, y] });
  });

/** Creates a rigged character that walks for four seconds and waves from the second one on. */
function walker(more: readonly Painted[] = []): Layer[] {
  const parts = solids(PARTS.filter(([name]) => !more.some(([own]) => own === name)));
  parts.push(...more.map(sheet));
  CharRig.rig({ skeleton: "real" });
  App.setSelection([]);
  CharRig.applyMotion!(CharRig.findChar()!, { motion: "walk", t0: 0, duration: 4, arm: "L" });
  CharRig.applyMotion!(CharRig.findChar()!, { motion: "wave", t0: 1, duration: 2, arm: "L" });
  return parts;
}

const TIMES = Array.from({ length: 30 }, (_, i) => i / 5);
const seen = (parts: readonly Layer[]) =>
  parts.map(({ id }) => TIMES.map((t) => Renderer.corners(App.getLayer(id)!, t)));

/** Returns the largest distance between corresponding corners. */
const largestDistance = (one: ReturnType<typeof seen>, other: ReturnType<typeof seen>) =>
  Math.max(
    ...one.flatMap((times, i) =>
      times.flatMap((corners, k) =>
        corners.map(({ x, y }, c) => Math.hypot(x - other[i]![k]![c]!.x, y - other[i]![k]![c]!.y)),
      ),
    ),
  );

const block = (motion: string) =>
  MotionBlocks.all().find(({ blk }) => blk.name === CharRig.MOTIONS![motion]!.label)!.blk.id;

function onBones(): void {
  Skeleton.create();
  App.state.time = 1.3;
  Skeleton.autoAttachByName();
}

describe("two motions at a time", () => {
  test.each<[string, () => void]>([
    ["deleting the first", () => MotionBlocks.remove(block("walk"))],
    ["deleting the second", () => MotionBlocks.remove(block("wave"))],
    ["moving", () => MotionBlocks.shift(block("wave"), 1.5)],
    ["slowing down", () => MotionBlocks.setSpeed(block("walk"), 0.8)],
    ["weakening", () => MotionBlocks.setAmp(block("wave"), 40)],
  ])("look the same on bones after %s", (_, edit) => {
    const free = walker();
    const before = seen(free);
    App.edit("Sửa", edit);
    const wanted = seen(free);
    Project.newProject();
    const bound = walker();
    onBones();
    expect(largestDistance(seen(bound), before)).toBeLessThan(0.3);
    Project.loadJSON(Project.toJSON());
    App.edit("Sửa", edit);
    expect(largestDistance(seen(bound), wanted)).toBeLessThan(0.3);
    App.edit("Gỡ", () => {
      for (const layer of App.project.layers) Skeleton.detachLayer(layer);
    });
    expect(largestDistance(seen(bound), wanted)).toBeLessThan(0.3);
    expect(largestDistance(wanted, before)).toBeGreaterThan(5);
  });
});

describe("rigging a figure again leaves its picture and its motions", () => {
  test.each<[string, () => void]>([
    ["without bones", () => {}],
    [
      "on something that takes it across the stage",
      () => {
        const carrier = Project.addLayer("null", { start: 0, dur: 10, scale: [-80, 80] });
        Project.setParent(App.project.layers.find(({ name }) => name === "Hông")!, carrier);
        App.edit("Khóa", () => {
          for (const t of [0, 4]) App.Anim.setKey(carrier, "pos", t, [400 + 200 * t, 540]);
        });
      },
    ],
    ["on bones", onBones],
    [
      "on bones that move",
      () => {
        onBones();
        const s = App.project.layers.find(({ type }) => type === "skeleton")!;
        CharRig.applyMotion!(Skeleton.proxyChar(s), { motion: "walk", t0: 4.2, duration: 1.5 });
      },
    ],
    [
      "whose bones were deleted",
      () => {
        onBones();
        const s = App.project.layers.find(({ type }) => type === "skeleton")!;
        App.edit("Xóa", () => Project.removeLayers([s.id]));
      },
    ],
  ])("%s", (_, prepare) => {
    const parts = walker([["Mắt mở", 960, 360]]);
    prepare();
    const before = seen(parts);
    const without = () => {
      App.edit("Xóa", () => MotionBlocks.remove(block("walk")));
      const places = seen(parts);
      App.History.undo();
      return places;
    };
    const wanted = without();
    App.state.time = 0.7;
    App.setSelection([]);
    expect(CharRig.rig({ keepAnchors: true }).ok).toBe(true);
    expect(largestDistance(seen(parts), before)).toBeLessThan(0.3);
    expect(largestDistance(without(), wanted)).toBeLessThan(0.3);
    // Motions must be written to the bones that move the body parts. Written to these parts, they would pull the character
    // apart or move nothing.
    const s = App.project.layers.find(({ type }) => type === "skeleton");
    expect(CharRig.moverOf(CharRig.findChar()!).skel).toBe(s);
  });
});

describe("pictures of a moving figure that become one switched layer", () => {
  /**
   * Returns where the centre of a picture's painted area is seen at each time, also if a switch layer shows the
   * picture.
   */
  const placeOf = ([name, x, y]: Painted) => {
    const host = App.project.layers.find(({ type }) => type === "switch");
    const inner = host && Switch.inner(host)!;
    const centre = (layer: Layer, t: number) => Renderer.toComp(layer, t, x - 960, y - 540);
    return TIMES.map((t) => {
      if (!inner) return centre(App.project.layers.find((layer) => layer.name === name)!, t);
      const kid = inner.layers.find((layer) => layer.name === name)!;
      const at = Renderer.within({ cur: inner }, () => centre(kid, t));
      return Renderer.toComp(host, t, at.x - inner.comp.width / 2, at.y - inner.comp.height / 2);
    });
  };

  test.each([
    ["mouths", "without bones", MOUTHS],
    ["mouths", "on bones", MOUTHS],
    ["hands", "without bones", HANDS],
    ["hands", "on bones", HANDS],
  ])("%s %s go on moving as before, and nothing else does", async (_, bones, pictures) => {
    const parts = walker(pictures);
    const others = parts.filter(({ name }) => !pictures.some(([own]) => own === name));
    if (bones === "on bones") onBones();
    App.state.time = 2.2;
    const before = [...seen(others), ...pictures.map(placeOf).map((places) => places.map((one) => [one]))];
    App.setSelection(pictures.map(([name]) => App.project.layers.find((layer) => layer.name === name)!.id));
    const host = (await Switch.fromSelection())!;
    expect(Switch.kids(host).map(({ name }) => name)).toEqual(pictures.map(([name]) => name));
    const after = [...seen(others), ...pictures.map(placeOf).map((places) => places.map((one) => [one]))];
    expect(largestDistance(after, before)).toBeLessThan(0.3);
    App.setSelection([]);
    expect(CharRig.findChar()!.parts["ban_tay_L"]?.id).toBe(pictures === HANDS ? host.id : parts[5]!.id);
  });
});

describe("a motion that lasts longer than the pictures takes along all that was there with them", () => {
  /** Creates a character of pictures that last from 1 to 5 s, with eyes on its head and a hat that it wears for a moment. */
  function shortFigure(): Record<"eyes" | "head" | "hat", Layer> {
    const add = ([name, x, y, w, h]: Place) => {
      const layer = Project.addLayer("solid", { select: false, start: 0, name });
      Object.assign(layer.data, { w, h });
      return Object.assign(layer, { start: 1, dur: 4, pos: [x, y] });
    };
    const parts = PARTS.map(add);
    CharRig.rig({ skeleton: "real" });
    const [eyes, hat] = [add(["Mắt", 960, 350, 40, 10]), add(["Mũ", 960, 310, 90, 20])];
    hat.dur = 2;
    for (const layer of [eyes, hat]) Project.setParent(layer, parts[2]!);
    return { eyes, head: parts[2]!, hat };
  }
  const spans = (figure: ReturnType<typeof shortFigure>) =>
    Object.values(figure).map(({ id }) => {
      const { start, dur } = Project.allLayers().find((layer) => layer.id === id)!;
      return [start, start + dur];
    });
  const walk = () => CharRig.applyMotion!(CharRig.findChar()!, { motion: "walk", t0: 1, duration: 11 });
  const WANTED = [
    [1, 12],
    [1, 12],
    [1, 3],
  ];

  test("on a figure of body parts, also when the motion is slowed down", () => {
    const figure = shortFigure();
    walk();
    expect(spans(figure)).toEqual(WANTED);
    App.History.undo();
    CharRig.applyMotion!(CharRig.findChar()!, { motion: "walk", t0: 1, duration: 4 });
    MotionBlocks.setSpeed(block("walk"), 0.5);
    expect(spans(figure)).toEqual([
      [1, 9],
      [1, 9],
      [1, 3],
    ]);
  });

  test("on bones, whose clip is longer than the pictures", () => {
    const figure = shortFigure();
    onBones();
    App.state.time = 0;
    const [skeleton] = App.project.layers.filter(Skeleton.isSkeleton);
    CharRig.applyMotion!(Skeleton.proxyChar(skeleton!), { motion: "walk", t0: 1, duration: 11 });
    expect(spans(figure)).toEqual(WANTED);
  });

  test("edited in place: the clip that shows the figure lasts as long", () => {
    const figure = shortFigure();
    const host = Project.precompose(App.project.layers, "Bé")!;
    const { id } = host;
    App.Inplace.enter(App.project.openId, [id]);
    walk();
    // The composition begins with the figure, so its times are one second earlier.
    expect(spans(figure)).toEqual([
      [0, 12],
      [0, 12],
      [0, 2],
    ]);
    App.Inplace.exit();
    expect(Project.layerEnd(App.getLayer(id)!)).toBe(13);
  });
});

describe("a skeleton to which a character is attached that moved without one until now", () => {
  const boneCount = (parts: readonly Layer[]) => parts.filter(({ id }) => App.getLayer(id)!.bone).length;
  /** Duplicates the character, and hides the copies if `visible` is false. */
  const copyOf = (parts: readonly Layer[], visible = true) =>
    App.edit("Chép", () =>
      Project.duplicateAll(parts.map(({ id }) => App.getLayer(id)!)).map((copy) =>
        Object.assign(copy, { visible }),
      ),
    );
  const attachSome = (parts: readonly Layer[], skeleton: Layer) => {
    for (const [i, bone] of ["chest", "head", "upperArmL"].entries())
      Skeleton.attachRigid(parts[i + 1]!, skeleton, bone);
  };

  test.each<[string, (parts: readonly Layer[], skeleton: Layer) => readonly Layer[] | void]>([
    ["it is the only one", () => {}],
    ["three of its parts hang there already", attachSome],
    ["there are more pictures of its head and arms", () => void solids(PARTS.slice(2, 8))],
    ["it has got clothes", () => void solids(CLOTHES)],
    ["the other one is a hidden copy", (parts) => copyOf(parts, false)],
  ])("takes it if %s", (_, prepare) => {
    const parts = walker();
    const others = prepare(parts, Skeleton.create("front")) ?? [];
    App.setSelection([]);
    Skeleton.autoAttachByName();
    expect([boneCount(parts), boneCount(others)]).toEqual([PARTS.length, 0]);
  });

  test.each<[string, (parts: readonly Layer[]) => readonly Layer[], number]>([
    ["there is one that doesn't move yet", () => solids(PARTS), PARTS.length],
    ["there is one with a name, who is dressed", () => solids(LAN), LAN.length],
    ["there is one that consists of a head and clothes", () => solids(DRESSED), DRESSED.length],
    ["there is another one like it", copyOf, 0],
  ])("leaves it if %s, unless a part of it is selected", (_, prepare, taken) => {
    const parts = walker();
    const others = prepare(parts);
    Skeleton.create("front");
    Skeleton.autoAttachByName();
    expect([boneCount(parts), boneCount(others)]).toEqual([0, taken]);
    App.setSelection([parts[2]!.id]);
    Skeleton.autoAttachByName();
    expect(boneCount(parts)).toBe(PARTS.length);
  });
});
