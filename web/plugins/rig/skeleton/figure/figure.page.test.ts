import { beforeEach, expect, test } from "vitest";
import { App } from "../../../../core/app";
import { Skeleton } from "../../skeleton-api";
import { figure, jointAt, picture, round, turn, worldOf } from "../test-kit";

const { Project, Renderer, Anim } = App;

beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
});

test("a new figure stands in the frame and is numbered; its size is that of its joints", () => {
  const s = Skeleton.create();
  expect([s.name, s.data.k, round(s.pos), s.anchor, s.data.far]).toEqual([
    "Bộ xương",
    1.03,
    [960, 573.48],
    [0, 0],
    "R",
  ]);
  s.data.k = 1;
  expect(Renderer.layerSize(s)).toEqual({ w: 236, h: 707, cx: 0, cy: -11.5 });
  expect([Skeleton.create().name, Skeleton.create("front", { custom: true }).name]).toEqual([
    "Bộ xương 2",
    "Bộ xương tự vẽ 3",
  ]);
});

test("tools work on the figure whose bones or pictures are selected, and on the clip that is shown", () => {
  const [first, second] = [figure(), figure()];
  const [arm, sleeve, free] = [picture(), picture(), picture()];
  Skeleton.attachRigid(arm, first, "upperArmL");
  Project.setParent(sleeve, arm);
  const active = (...ids: string[]) => {
    App.setSelection(ids);
    return Skeleton.activeSkel()?.id;
  };
  expect([active(sleeve.id), active(second.id), active(first.id)]).toEqual([first.id, second.id, first.id]);
  Skeleton.setBones(second, ["head"]);
  expect([Skeleton.activeSkel()?.id, active(arm.id)]).toEqual([second.id, first.id]);
  second.visible = false;
  expect([active(free.id), active()]).toEqual([first.id, first.id]);

  const later = App.edit("Cắt", () => Project.split(first, 4)!);
  Skeleton.setBones(first, ["head"]);
  App.state.time = 5;
  expect([Skeleton.activeSkel()?.id, Skeleton.keyBranch()]).toEqual([later.id, 1]);
  expect([Anim.hasKeys(first, "bone:head"), Anim.hasKeys(later, "bone:head")]).toEqual([false, true]);
  Skeleton.setBones(null, []);
  expect([active(first.id), active(arm.id), active()]).toEqual([later.id, later.id, later.id]);
});

test("a bone turns about its root and takes along what follows it", () => {
  const s = figure({ k: 1 }, true);
  turn(s, "upperArmL", 90);
  expect([round(jointAt(s, "shoulderL")), round(jointAt(s, "elbowL"))]).toEqual([
    [58, -188],
    [-35, -172],
  ]);
  const neck = jointAt(s, "neck");
  turn(s, "head", 40);
  expect(round(jointAt(s, "neck"))).toEqual(round(neck));
  expect(round(Skeleton.boneWorld(s, "handL"))).toEqual(round(Skeleton.solve(s).world["handL"]));
  expect(Anim.listProps(s).filter(({ prop }) => prop.startsWith("bone:"))).toEqual([
    { prop: "bone:head", label: "Xoay › Đầu" },
    { prop: "bone:upperArmL", label: "Xoay › Cánh tay trái" },
  ]);
});

test("with the left side turned away, the near joints are the right ones", () => {
  const s = figure({ k: 1, view: "q34", far: "L" });
  const { shoulderL, shoulderR, neck } = Skeleton.joints(s);
  expect([shoulderR, shoulderL, neck]).toEqual([
    [34, -186],
    [-50, -190],
    [-14, -205],
  ]);
});

test("of a drawn figure only the drawn bones count", () => {
  const s = Skeleton.create("front", { custom: true });
  expect([Skeleton.rigRoot(s), Renderer.layerSize(s)]).toEqual([null, { w: 100, h: 100 }]);
  s.data["drawn"] = { handL: 1 };
  s.data["rot"] = { lowerArmL: 50, handL: 20 };
  const at = jointAt(s, "wristL");
  turn(s, "handL", 70);
  expect([Skeleton.effParent(s, "handL"), Skeleton.rigRoot(s), round(jointAt(s, "wristL"))]).toEqual([
    null,
    "wristL",
    round(at),
  ]);
});

test("skeletons that come to carry each other do not run in circles", () => {
  const [a, b] = [figure(), figure()];
  const [onA, onB] = [picture({ name: "onA" }), picture({ name: "onB" })];
  Skeleton.attachRigid(onA, a, "handL");
  Skeleton.attachRigid(onB, b, "handL");
  Project.setParent(a, onB);
  const free = picture({ name: "free" });
  Skeleton.attachRigid(free, b, "head");
  const before = worldOf(free);
  // With this parent, both skeletons move each other. The editor prevents this, but files may contain it.
  b.parent = onA.id;
  expect(worldOf(a).every(Number.isFinite)).toBe(true);
  expect(Skeleton.attachRigid(onB, a, "head")).toBe(false);
  b.parent = null;
  expect(round(worldOf(free))).toEqual(round(before));
});

test("a damaged file still opens: what is missing of the figure is as it was at first", () => {
  const s = figure({ view: "q34" });
  const joints = Skeleton.joints(s);
  Object.assign(s.data, { k: "a", jv: { q34: { neck: [0, 0] }, side: 3 }, cj: {} });
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())), { quiet: true });
  const [loaded] = App.project.layers;
  expect([loaded!.data["jv"], loaded!.data["cj"], Object.keys(Skeleton.joints(loaded!))]).toEqual([
    {},
    undefined,
    Object.keys(joints),
  ]);
  expect(["__proto__", "constructor"].map((bone) => Skeleton.boneWorld(loaded!, bone))).toEqual([null, null]);
});

test("older files learn where the skeleton stood and get their anchor on the hip, once", () => {
  const s = figure();
  const bent = picture({ type: "drawing" });
  Skeleton.attachPuppet(bent, s, ["upperArmL", "lowerArmL"]);
  delete bent.bone!.sw0;
  Object.assign(s, { anchor: [30, 10], pos: [500, 400], scale: [150, 80], rotation: 20 });
  Anim.setKey(s, "pos", 0, [500, 400]);
  Anim.setKey(s, "pos", 2, [700, 400]);
  const before = worldOf(s);
  const load = () => {
    const json = Project.toJSON();
    delete json.savedAt;
    Project.loadJSON(JSON.parse(JSON.stringify(json)), { quiet: true });
    return JSON.stringify({ ...Project.toJSON(), savedAt: 0 });
  };
  const first = load();
  const [loaded] = App.project.layers.filter(({ type }) => type === "skeleton");
  expect(round(worldOf(loaded!))).toEqual(round(before));
  expect(round(loaded!.anchor)).toEqual([0, 0]);
  expect(App.project.layers.find(({ bone }) => bone)!.bone!.sw0).toBeDefined();
  expect(load()).toBe(first);
});
