import { beforeEach, describe, expect, test } from "vitest";
import { App } from "../../../../core/app";
import { invMat, mulMat } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Skeleton } from "../../skeleton-api";
import { figure, groupWorld, jointAt, picture, round, shapes, turn, worldOf } from "../test-kit";

const { Project, Anim, Renderer, History } = App;
const ARM = ["upperArmL", "lowerArmL", "handL"];

beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
});

const pinsAt = (layer: Layer) =>
  layer.puppet!.pins.map((pin) => {
    const [x, y] = App.Puppet!.pinNow(layer, pin, App.state.time);
    const { x: cx, y: cy } = Renderer.toComp(layer, App.state.time, x, y);
    return round([cx, cy]);
  });

/** Returns the distance of each pin from its position at rest. */
const bentBy = (layer: Layer) =>
  Math.max(
    ...layer.puppet!.pins.map((pin) => {
      const [x, y] = App.Puppet!.pinNow(layer, pin, App.state.time);
      return Math.hypot(x - pin.rest[0], y - pin.rest[1]);
    }),
  );

describe("a layer on one bone", () => {
  test("stays where it is, keyed or mirrored, and then turns about the joint", () => {
    const s = figure({ view: "q34" });
    turn(s, "chest", 12);
    const parent = picture({ rotation: 15, pos: [900, 500] });
    const layer = picture({ pos: [1000, 480], scale: [-80, 120], rotation: 400, flipV: true });
    Project.setParent(layer, parent, false);
    for (const t of [0, 2]) {
      Anim.setKey(layer, "pos", t, [100 + 50 * t, 40]);
      Anim.setKey(layer, "anchor", t, [t * 5, 3]);
    }
    App.state.time = 1;
    App.state.autoKey = true;
    const before = worldOf(layer);
    expect(Skeleton.attachRigid(layer, s, "upperArmL")).toBe(true);
    expect([round(worldOf(layer)), layer.parent, App.state.autoKey]).toEqual([round(before), null, true]);
    App.state.autoKey = false;
    expect([layer.keys["pos"]!.length, layer.keys["rotation"]!.length]).toEqual([2, 0]);

    const joint = jointAt(s, "shoulderL");
    const anchor = Renderer.anchorWorld(layer, 1);
    expect(round([anchor.x, anchor.y])).toEqual(round(joint));
    turn(s, "upperArmL", 30);
    const moved = Renderer.anchorWorld(layer, 1);
    expect(round([moved.x, moved.y])).toEqual(round(joint));
    const turned = mulMat(worldOf(layer), invMat(before));
    expect(Math.atan2(turned[1], turned[0])).toBeCloseTo(Math.PI / 6, 6);

    const shown = worldOf(layer);
    Skeleton.detachLayer(layer);
    expect([round(worldOf(layer)), layer.bone]).toEqual([round(shown), undefined]);
  });

  test("keeps its place at the time at which it is shown, wherever the playhead is", () => {
    const s = figure();
    for (const t of [0, 5]) Anim.setKey(s, "pos", t, [500 + 100 * t, 400]);
    const layer = picture({ start: 5, dur: 2 });
    const before = round(worldOf(layer, 5));
    expect(Skeleton.attachRigid(layer, s, "upperArmL")).toBe(true);
    expect(round(worldOf(layer, 5))).toEqual(before);
    Skeleton.detachLayer(layer);
    expect([round(worldOf(layer, 5)), layer.bone]).toEqual([before, undefined]);
  });

  test("is refused when locked, a skeleton, or what carries the skeleton", () => {
    const s = figure();
    const carrier = picture();
    Project.setParent(s, carrier);
    const refused = [picture({ locked: true }), s, carrier].map((one) =>
      Skeleton.attachRigid(one, s, "head"),
    );
    expect([...refused, Skeleton.attachRigid(picture(), s, "tail")]).toEqual([false, false, false, false]);
  });

  test("follows its parent instead while it has one, and itself when the skeleton is gone", () => {
    const s = figure();
    const [layer, parent] = [picture({ pos: [900, 400] }), picture()];
    turn(s, "head", 20);
    Skeleton.attachRigid(layer, s, "head");
    const before = worldOf(layer);
    Project.setParent(layer, parent);
    turn(s, "head", 50);
    expect(round(worldOf(layer))).toEqual(round(before));
    Project.setParent(layer, null);
    expect(round(worldOf(layer))).toEqual(round(before));
    Project.removeLayers([s.id]);
    expect(round(worldOf(layer))).toEqual(round(before));
    expect(round(Renderer.localMatrix(layer, 0))).toEqual(round(before));
  });
});

describe("an animated figure", () => {
  const TIMES = [0, 0.3, 0.5, 0.9, 1, 1.4, 2, 3];
  const names = ["thân", "tay trái", "cẳng tay trái", "bàn tay trái"];
  const course = (layers: readonly Layer[]) => layers.map((layer) => TIMES.map((t) => worldOf(layer, t)));
  /**
   * Checks that the layers haven't moved. Positions may differ by 0.2 pixels, the rotation and scale of the matrix by
   * 0.002.
   */
  const expectStayed = (layers: readonly Layer[], before: ReturnType<typeof course>) => {
    const away = course(layers).flatMap((all, l) =>
      all.flatMap((matrix, i) =>
        matrix.map((value, k) => Math.abs(value - before[l]![i]![k]!) / (k < 4 ? 0.002 : 0.2)),
      ),
    );
    expect(Math.max(...away)).toBeLessThan(1);
  };

  /** Creates an animated chain of body parts. Their common parent is scaled and mirrored. */
  function walker(): Layer[] {
    const carrier = picture({ scale: [-70, 70], rotation: 10, pos: [960, 500] });
    let above = carrier;
    return names.map((name, i) => {
      const part = picture({ name, pos: i ? [10, 55] : [0, 0], anchor: [0, -50], parent: above.id });
      for (const [t, angle] of [
        [0, 0],
        [0.5, 30 + 20 * i],
        [1, -25],
        [2, 0],
      ] as const)
        if (i < 3) Anim.setKey(part, "rotation", t, angle);
      above = part;
      return part;
    });
  }

  test.each([0, 0.5, 3])("moves on as before when its parts go onto bones and off again at %s s", (time) => {
    const s = figure();
    const parts = walker();
    const before = course(parts);
    App.state.time = time;
    expect(Skeleton.autoAttachByName()).toBe(4);
    expect(parts.map(({ parent, bone }) => [parent, bone?.s])).toEqual(parts.map(() => [null, s.id]));
    expectStayed(parts, before);
    History.undo();
    History.redo();
    const found = parts.map(({ id }) => App.getLayer(id)!);
    expectStayed(found, before);

    const elbow = worldOf(found[2]!, 1);
    turn(App.getLayer(s.id)!, "lowerArmL", 30);
    expect(worldOf(found[2]!, 1)).not.toEqual(elbow);
    turn(App.getLayer(s.id)!, "lowerArmL", 0);
    App.state.time = 1.4;
    for (const layer of found) Skeleton.detachLayer(layer);
    expectStayed(found, before);
  });

  test("that was cut behind the playhead moves on as before", () => {
    figure();
    const parts = walker();
    const arm = parts[1]!;
    const later = Project.copyLayers([arm])[0]!;
    Object.assign(arm, { dur: 0.8 });
    Object.assign(later, { start: 0.8, dur: 9.2, row: arm.row });
    App.project.layers.splice(App.project.layers.indexOf(arm), 0, later);
    const seen = () =>
      [0.9, 1, 1.4, 2, 3].map((t) => worldOf(later, t).map((value) => Math.round(value * 5) / 5));
    const before = seen();
    App.state.time = 0.3;
    Skeleton.autoAttachByName();
    expect(seen()).toEqual(before);
  });

  test.each([
    [1, 3],
    [9, 7.5],
  ])("takes a clip at %s s that isn't shown then, and leaves it in place at %s s", (time, t) => {
    const skeleton = figure();
    for (const [at, angle] of [
      [0, 0],
      [10, 90],
    ] as const)
      Anim.setInterp(Anim.setKey(skeleton, "bone:upperArmL", at, angle), "linear");
    const arm = picture({ name: "tay trái", start: 3, dur: 4.5 + util.timeOfFrame(1) });
    const before = worldOf(arm, t);
    App.state.time = time;
    expect(Skeleton.autoAttachByName()).toBe(1);
    for (const [i, value] of worldOf(arm, t).entries()) expect(value).toBeCloseTo(before[i]!, 3);
  });

  test("keeps the movements of a limb that reached for a target", () => {
    figure();
    const [, arm, forearm, hand] = walker();
    for (const part of [arm, forearm]) part!.keys["rotation"] = [];
    forearm!.rotation = 20;
    const { target } = App.IK!.create({ layers: [hand!] })!;
    const [x, y] = target.pos as [number, number];
    for (const [t, by] of [
      [0, 0],
      [1, 60],
      [2, 0],
    ] as const)
      Anim.setKey(target, "pos", t, [x + by, y - by]);
    const parts = [arm!, forearm!, hand!];
    const before = course(parts);
    App.state.time = 0.5;
    Skeleton.autoAttachByName();
    expectStayed(parts, before);
  });

  test("on a moving skeleton takes over its movements, not those of the bones that it leaves", () => {
    const s = figure();
    const [head, hair] = [picture({ name: "đầu", pos: [950, 290] }), picture({ name: "tóc", pos: [0, -70] })];
    hair.parent = head.id;
    for (const [t, angle] of [
      [0, 0],
      [1, 40],
    ] as const)
      Anim.setKey(s, "bone:head", t, angle);
    Skeleton.autoAttachByName();
    const apart = () => round(mulMat(invMat(worldOf(head, 1)), worldOf(hair, 1)));
    expect(apart()).toEqual(round(mulMat(invMat(worldOf(head, 0)), worldOf(hair, 0))));
    expect(hair.keys["rotation"]).toEqual([]);
  });

  test("has groups of shapes that move on as well", () => {
    const s = figure();
    const { layer, arm } = shapes({ pos: [900, 400] });
    const group = App.Shape!.groupList(layer).find(({ id }) => id === arm)!;
    Anim.setKey(layer, group.prop("rot"), 0, 0);
    Anim.setKey(layer, group.prop("rot"), 1, 70);
    Anim.setKey(layer, group.prop("posX"), 0, 0);
    Anim.setKey(layer, group.prop("posX"), 2, 60);
    const places = () => TIMES.map((t) => round(groupWorld(layer, arm, t)));
    const before = places();
    Skeleton.attachGroup(layer, arm, s, "upperArmL");
    expect(places()).toEqual(before);
    turn(s, "upperArmL", 35);
    const turned = places();
    Skeleton.detachGroup(layer, arm);
    expect(places()).toEqual(turned);
  });
});

describe("a picture bent along bones", () => {
  test("gets a pin on each joint, and bends only when the bones turn", () => {
    const s = figure();
    const layer = picture({ type: "drawing", pos: [1000, 500], rotation: 10 });
    expect(Skeleton.attachPuppet(picture(), s, ARM)).toBe(false);
    expect(Skeleton.attachPuppet(layer, s, ARM)).toBe(true);
    const joints = ["shoulderL", "elbowL", "wristL", "handTipL"];
    expect(pinsAt(layer)).toEqual(joints.map((joint) => round(jointAt(s, joint))));
    expect(layer.puppet!.pins.map(({ n, joint }) => [n, joint])).toEqual([
      [1, undefined],
      [2, true],
      [3, true],
      [4, undefined],
    ]);
    const at = worldOf(layer);
    Object.assign(s, { pos: [s.pos[0] + 100, s.pos[1]], scale: [200, 200], rotation: 25 });
    expect(bentBy(layer)).toBeLessThan(1e-6);
    expect(worldOf(layer)[4]).not.toBeCloseTo(at[4], 0);
    turn(s, "lowerArmL", 40);
    expect(bentBy(layer)).toBeGreaterThan(10);
    expect(pinsAt(layer)).toEqual(joints.map((joint) => round(jointAt(s, joint))));
  });

  test("keeps its place and the user's pins when it is taken off", () => {
    const s = figure();
    const layer = picture({ type: "drawing", pos: [1000, 500] });
    Skeleton.attachPuppet(layer, s, ARM, { hard: true });
    expect([Skeleton.isHard(layer), layer.puppet!.hardZone]).toEqual([true, 0.15]);
    layer.puppet!.pins.push({ id: "own", n: 5, rest: [0, 0], pos: [0, 0] });
    Anim.setKey(layer, `pin:${layer.puppet!.pins[0]!.id}`, 0, [0, 0]);
    Object.assign(s, { pos: [700, 600], scale: [150, 150] });
    const shown = worldOf(layer);
    Skeleton.detachLayer(layer);
    expect(round(worldOf(layer))).toEqual(round(shown));
    expect([layer.puppet!.pins.map(({ id }) => id), "hardJoint" in layer.puppet!]).toEqual([["own"], false]);
    expect(Object.keys(layer.keys).filter((prop) => prop.startsWith("pin:"))).toEqual([]);
  });

  test("can be laid along the bones first, with its own length", () => {
    const s = figure();
    const layer = picture({ type: "drawing", pos: [300, 300] });
    Skeleton.attachPuppet(layer, s, ARM.slice(0, 2), { snap: true });
    const [first] = pinsAt(layer);
    expect([first, bentBy(layer) < 1e-6]).toEqual([round(jointAt(s, "shoulderL")), true]);
    turn(s, "upperArmL", 60);
    expect(pinsAt(layer)[0]).toEqual(first);
  });

  test.each([
    [
      ["lowerArmL", "upperArmL"],
      ["upperArmL", "lowerArmL"],
    ],
    [["upperArmL", "handL"], null],
    [["chest", "upperArmL", "upperArmR"], null],
    [["head", "head"], null],
  ])("%j is a chain of %j", (bones, chain) => {
    const s = figure();
    expect(Skeleton.chainOf(bones, s)).toEqual(chain);
    s.data["drawn"] = { upperArmL: 1, handL: 1 };
    expect(Skeleton.chainOf(["upperArmL", "handL"], s)).toEqual(["upperArmL", "handL"]);
  });
});

test("one group of a shape layer follows a bone and comes off where it is shown", () => {
  const s = figure();
  const { layer, arm } = shapes({ pos: [1000, 450], scale: [120, 120], rotation: 30 });
  const rest = groupWorld(layer, "root");
  const before = groupWorld(layer, arm);
  expect(Skeleton.attachGroup(layer, arm, s, "upperArmL")).toBe(true);
  expect(round(groupWorld(layer, arm))).toEqual(round(before));
  turn(s, "upperArmL", 45);
  const shown = groupWorld(layer, arm);
  expect([round(shown), round(groupWorld(layer, "root"))]).not.toEqual([round(before), round(rest)]);
  expect(round(groupWorld(layer, "root"))).toEqual(round(rest));
  Skeleton.detachGroup(layer, arm);
  expect(round(groupWorld(layer, arm))).toEqual(round(shown));
});

test("pictures stay where they are while a joint is edited, also on a scaled skeleton", () => {
  const s = figure();
  const rigid = picture({ pos: [1000, 700] });
  const bent = picture({ type: "drawing", pos: [1000, 500] });
  const { layer, arm } = shapes({ pos: [1000, 450] });
  Skeleton.attachRigid(rigid, s, "shinL");
  Skeleton.attachPuppet(bent, s, ["upperArmL", "lowerArmL"]);
  Skeleton.attachGroup(layer, arm, s, "lowerArmL");
  Object.assign(s, { scale: [140, 140], rotation: 10 });
  turn(s, "lowerArmL", 20);
  turn(s, "shinL", 15);
  const seen = () => [worldOf(rigid), worldOf(bent), groupWorld(layer, arm)].map(round);
  const [before, pins, sw0] = [seen(), pinsAt(bent), [...bent.bone!.sw0!]];
  const frozen = Skeleton.captureBindings(s);
  for (const [joint, place] of [
    ["kneeL", [60, 180]],
    ["elbowL", [120, -80]],
    ["shoulderL", [70, -170]],
  ] as const) {
    Skeleton.setJointRest(s, joint, [...place]);
    Skeleton.rebindAttached(s, frozen);
  }
  expect([seen(), pinsAt(bent), bent.bone!.sw0]).toEqual([before, pins, sw0]);
  const anchor = Renderer.anchorWorld(rigid, 0);
  expect(round([anchor.x, anchor.y])).toEqual(round(jointAt(s, "kneeL")));
});

test("another view takes the pictures along; turning the sides twice changes nothing", () => {
  const s = figure();
  const arm = picture({ pos: [1000, 450] });
  Skeleton.attachRigid(arm, s, "upperArmL");
  const front = worldOf(arm);
  Skeleton.setView(s, "q34");
  expect(round(worldOf(arm))).not.toEqual(round(front));
  Skeleton.setJointRest(s, "elbowL", [90, -100]);
  const joints = structuredClone(Skeleton.joints(s));
  Skeleton.flipSide(s);
  expect(Skeleton.joints(s)["elbowR"]).toEqual([90, -100]);
  Skeleton.flipSide(s);
  expect(Skeleton.joints(s)).toEqual(joints);
  Skeleton.setView(s, "front");
  expect(round(worldOf(arm))).toEqual(round(front));
  expect(History.undoStack.map(({ label }) => label)).toEqual([
    "Bộ xương: Góc 3/4",
    "Đảo bên bộ xương",
    "Đảo bên bộ xương",
    "Bộ xương: Chính diện",
  ]);
});

test("what hangs on the far side goes behind; rows without a bone keep their places", () => {
  const s = figure();
  const names = ["far", "free", "mid", "near"];
  for (const name of names) picture({ name, pos: [900, 500] });
  const named = (name: string) => App.project.layers.find((layer) => layer.name === name)!;
  Skeleton.attachRigid(named("far"), s, "handR");
  Skeleton.attachRigid(named("mid"), s, "chest");
  Skeleton.attachRigid(named("near"), s, "handL");
  Skeleton.setView(s, "q34");
  const order = () => App.project.layers.map(({ name }) => name).filter((name) => names.includes(name));
  expect(order()).toEqual(["near", "free", "mid", "far"]);
  Skeleton.flipSide(s);
  expect(order()).toEqual(["far", "free", "mid", "near"]);
});

test("what is drawn while a bone is chosen hangs on it, in the same undo step", () => {
  const s = figure();
  App.setTool("brush");
  Skeleton.setBones(s, ["lowerArmL"]);
  const layer = App.edit("Tạo lớp vẽ", () => Project.addLayer("drawing"));
  expect(layer.bone).toEqual({ s: s.id, b: "lowerArmL" });
  Skeleton.setBones(s, ["head"]);
  expect(App.state.selection).toEqual([]);
  Skeleton.setBones(s, ["lowerArmL"]);
  expect(App.state.selection).toEqual([layer.id]);
  App.edit("Khác", () => Project.addLayer("solid"));
  expect(App.project.layers[0]!.bone).toBeUndefined();
  History.undo();
  History.undo();
  expect(App.project.layers.map(({ type }) => type)).toEqual(["skeleton"]);
  App.setTool("select");
});

test("who goes on to a layer beside the figure draws there, not on the bone chosen before", () => {
  const s = figure();
  const [beside, held] = [picture({ type: "drawing" }), picture()];
  Skeleton.attachRigid(held, s, "head");
  App.setTool("select");
  Skeleton.setBones(s, ["lowerArmL"]);
  App.setSelection([held.id]);
  expect(Skeleton.sel.bones).toEqual(["lowerArmL"]);
  App.setSelection([beside.id]);
  App.setTool("brush");
  expect([Skeleton.sel.bones, App.state.selection]).toEqual([[], [beside.id]]);
  App.setTool("select");
});

test("a character that is cut can be posed anew after the cut, and its first part deleted", () => {
  const s = figure();
  const [whole, bent] = [picture({ pos: [900, 500] }), picture({ type: "drawing" })];
  Skeleton.attachRigid(whole, s, "head");
  Skeleton.attachPuppet(bent, s, ["upperArmL", "lowerArmL"]);
  turn(s, "upperArmL", 20);
  const first = [s, whole, bent];
  for (const layer of first) App.edit("Cắt", () => Project.split(layer, 2));
  const [later, head, arm] = first.map(
    ({ row }) => App.project.layers.find((one) => one.row === row && !first.includes(one))!,
  );
  const places = [worldOf(head!, 3), worldOf(arm!, 3)].map(round);
  expect([head!.bone!.s, arm!.bone!.s, whole.bone!.s]).toEqual([later!.id, later!.id, s.id]);
  expect(places).toEqual([worldOf(whole), worldOf(bent)].map(round));
  App.edit("Xóa", () => Project.removeLayers(first.map(({ id }) => id)));
  expect([worldOf(head!, 3), worldOf(arm!, 3)].map(round)).toEqual(places);
});

test("pre-composing one part takes the whole character along, and it still works there", () => {
  const s = figure();
  const [arm, child, matte, other] = [picture(), picture(), picture(), picture({ name: "nền" })];
  const { layer: drawn, arm: group } = shapes();
  Skeleton.attachRigid(arm, s, "handL");
  Skeleton.attachGroup(drawn, group, s, "head");
  Project.setParent(child, arm);
  child.matte = { src: matte.id, mode: "alpha" };
  const before = worldOf(arm);
  const host = Project.precompose([arm])!;
  expect(App.project.layers).toEqual([host, other]);
  Project.openComp(host.data.compId!);
  const inner = App.project.layers.find(({ id }) => id === arm.id)!;
  expect([App.project.layers.length, round(worldOf(inner))]).toEqual([5, round(before)]);
});

test("an arm that reaches for a target stays bent when its parts are hung on bones by their names", () => {
  figure();
  const names = ["bắp tay phải", "cẳng tay phải", "bàn tay phải"];
  const arm = names.map((name, i) => picture({ name, pos: [700 + 80 * i, 500], rotation: 5 * i }));
  Project.setParent(arm[2]!, arm[1]!);
  Project.setParent(arm[1]!, arm[0]!);
  App.IK!.create({ layers: [arm[2]!] })!.target.pos = [760, 440];
  const places = arm.map((layer) => round(worldOf(layer)));
  expect([Skeleton.autoAttachByName(), arm.map((layer) => round(worldOf(layer)))]).toEqual([4, places]);
});

test("a figure on bones is not cut at its composition's frame; a street with one in it is", () => {
  const isOpen = (layers: Layer[]) => {
    const host = App.edit("Gộp", () => Project.precompose(layers))!;
    const open = Renderer.isOpenFrame(Project.getCompData(host.data.compId)!);
    History.undo();
    return open;
  };
  const s = figure();
  const arm = picture();
  Skeleton.attachRigid(arm, s, "upperArmL");
  const hat = picture({ parent: arm.id });
  expect(isOpen([s, arm, hat])).toBe(true);
  const now = ({ id }: Layer) => App.getLayer(id)!;
  expect(isOpen([now(s), now(arm), now(hat), picture()])).toBe(false);
});
