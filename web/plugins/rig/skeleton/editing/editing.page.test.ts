import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { leaveEverything } from "../../../../shell/commands/targets";
import { Skeleton } from "../../skeleton-api";
import { figure, jointAt, picture, round, shapes, toast, turn, worldOf } from "../test-kit";

const { Project, History, Keyboard } = App;
const who = App.reg.presses.get("skeleton")!;

const event = ([x, y]: Pair, more: Partial<ToolEvent> = {}): ToolEvent =>
  ({
    x,
    y,
    sx: x,
    sy: y,
    button: 0,
    shift: false,
    ctrl: false,
    alt: false,
    viewer: App.Viewer,
    ...more,
  }) as never;

const press = (place: Pair, more?: Partial<ToolEvent>): PressOwner | null =>
  who.press(event(place, more)) ?? null;

/** Performs a whole drag. Returns whether the skeleton handled it. */
function drag(from: Pair, to: Pair, more?: Partial<ToolEvent>): boolean {
  const owner = press(from, more);
  owner?.move?.(event(to, more));
  owner?.up?.(event(to, more));
  return Boolean(owner);
}

const middle = (s: Layer, from: string, to: string): Pair => {
  const [[ax, ay], [bx, by]] = [jointAt(s, from), jointAt(s, to)];
  return [(ax + bx) / 2, (ay + by) / 2];
};
const moved = ([x, y]: Pair, dx: number, dy: number): Pair => [x + dx, y + dy];
const steps = () => History.undoStack.map(({ label }) => label);
const turns = (s: Layer) => s.data["rot"] as Record<string, number>;

let s: Layer;
beforeEach(() => {
  App.state.time = 0;
  Object.assign(Skeleton, { editJoints: false, drawMode: false, drawTarget: null });
  Project.newProject();
  App.setTool("select");
  s = figure();
  App.setSelection([]);
});

test("repeated clicks step through bones that lie over each other, and begin anew elsewhere", () => {
  Object.assign(s.data, { view: "side" });
  const spot = moved(middle(s, "kneeL", "ankleL"), -4, 0);
  const click = (place = spot) => {
    drag(place, place);
    return Skeleton.sel.bones[0];
  };
  expect([click(), click(), click()]).toEqual(["shinL", "shinR", "shinL"]);
  expect(click(moved(spot, 0, 40))).toBe("shinL");
  s.data["lockFar"] = true;
  expect([click(), click()]).toEqual(["shinL", "shinL"]);
  expect(steps()).toEqual([]);
});

test("a bone turns with the pointer after a small dead zone, by whole steps with Shift, also on a mirrored figure", () => {
  const arm = middle(s, "shoulderL", "elbowL");
  drag(arm, moved(arm, 2, 0));
  expect([turns(s), steps()]).toEqual([{}, []]);
  drag(arm, moved(arm, 70, 0), { shift: false });
  const free = turns(s)["upperArmL"]!;
  expect([free < -20, free % 15 !== 0, steps()]).toEqual([true, true, ["Xoay xương: Cánh tay trái"]]);
  const owner = press(middle(s, "shoulderL", "elbowL"));
  owner!.move!(event(moved(arm, 90, -40), { shift: true }));
  expect(Math.abs(turns(s)["upperArmL"]! % 15)).toBe(0);
  owner!.end!("cancel");
  s = App.project.layers[0]!;
  expect(turns(s)["upperArmL"]).toBe(free);

  s.flipH = true;
  const elbow = jointAt(s, "elbowL");
  const to = moved(elbow, -30, -60);
  drag(elbow.map((v, i) => (v + jointAt(s, "shoulderL")[i]!) / 2) as Pair, to);
  const [a, b] = [jointAt(s, "shoulderL"), jointAt(s, "elbowL")];
  const angle = (p: Pair) => Math.atan2(p[1] - a[1], p[0] - a[0]);
  expect(angle(b)).toBeCloseTo(angle(to), 3);
});

test("chosen bones turn together, each from its own angle; a click on one of them leaves it alone", () => {
  turn(s, "lowerArmL", 7);
  press(middle(s, "shoulderL", "elbowL"))?.up?.(event([0, 0]));
  press(middle(s, "elbowL", "wristL"), { ctrl: true });
  expect(Skeleton.sel.bones).toEqual(["upperArmL", "lowerArmL"]);
  const arm = middle(s, "shoulderL", "elbowL");
  drag(arm, moved(arm, 60, 10), { shift: false });
  const { upperArmL, lowerArmL } = turns(s) as Record<string, number>;
  expect([lowerArmL! - upperArmL!, steps()]).toEqual([expect.closeTo(7, 6), ["Xoay 2 xương"]]);
  const again = middle(s, "shoulderL", "elbowL");
  drag(again, again);
  expect([Skeleton.sel.bones, steps().length]).toEqual([["upperArmL"], 1]);
});

test("the handle at the hip moves everything; while joints are edited their dots come before it", () => {
  const hip = jointAt(s, "pelvis");
  const carried = picture({ pos: [900, 500] });
  Skeleton.attachRigid(carried, s, "head");
  const before = worldOf(carried);
  drag(hip, moved(hip, 30, 5));
  expect([Skeleton.sel.bones, round(worldOf(carried)).slice(4)]).toEqual([
    ["hips"],
    round([before[4] + 30, before[5] + 5]),
  ]);
  Skeleton.editJoints = true;
  const waist = jointAt(s, "waist");
  drag(moved(waist, 0, 2), moved(waist, 5, 4));
  drag(moved(jointAt(s, "waist"), 7, 0), moved(waist, 40, 0));
  expect(steps()).toEqual(["Dời bộ xương", "Chỉnh khớp bộ xương", "Dời bộ xương"]);
  s.locked = true;
  expect(Skeleton.moveHandle(s, App.Viewer)).toBeNull();
});

test("a joint stays under the pointer, also on a bone that is turned", () => {
  turn(s, "lowerArmL", 80);
  Skeleton.editJoints = true;
  const to = moved(jointAt(s, "elbowL"), 25, 30);
  drag(jointAt(s, "elbowL"), to);
  expect(round(jointAt(s, "elbowL"))).toEqual(round(to));
});

test("the box makes the figure larger about its hip, within limits", () => {
  Skeleton.editJoints = true;
  const hip = jointAt(s, "pelvis");
  const { x, y } = Skeleton.boxHandles(s, App.Viewer)!.h[4]!;
  const out: Pair = [hip[0] + 2 * (x - hip[0]), hip[1] + 2 * (y - hip[1])];
  drag([x, y], out);
  expect([round(s.scale), round(jointAt(s, "pelvis"))]).toEqual([[200, 200], round(hip)]);
  const again = Skeleton.boxHandles(s, App.Viewer)!.h[4]!;
  drag([again.x, again.y], hip);
  expect(round(s.scale)).toEqual([10, 10]);
});

test("bones are drawn one after another from joint to joint; short drags draw nothing", () => {
  s = Skeleton.create("front", { custom: true });
  expect([Skeleton.drawMode, Skeleton.drawTarget]).toEqual([true, "hips"]);
  drag([900, 500], [903, 503]);
  expect([Skeleton.onBones(s), Skeleton.drawTarget]).toEqual([[], "hips"]);
  drag([900, 500], [900, 560]);
  Skeleton.setDrawMode(true, "thighL");
  drag([908, 563], [910, 700]);
  expect([round(jointAt(s, "hipL")), round(jointAt(s, "kneeL"))]).toEqual([
    [900, 560],
    [910, 700],
  ]);
  Skeleton.setDrawMode(true, "footR");
  drag([700, 500], [700, 560]);
  expect([toast.mock.lastCall, Skeleton.drawTarget, Skeleton.drawMode]).toEqual([
    ["Đã vẽ Bàn chân phải — hết danh sách xương", "ok"],
    null,
    true,
  ]);
  expect(steps().slice(1)).toEqual(["Vẽ xương: Hông", "Vẽ xương: Đùi trái", "Vẽ xương: Bàn chân phải"]);
});

test("Ctrl+click hangs what lies under the pointer on the chosen bones, or says why not", () => {
  const far: Pair = [300, 300];
  const solid = picture({ name: "Ô", pos: far });
  const click = () => press(far, { ctrl: true });
  expect(click()).toBeNull();
  Skeleton.setBones(s, ["upperArmL", "handL"]);
  click();
  expect(toast.mock.lastCall![0]).toContain("LIỀN NHAU");
  Skeleton.setBones(s, ["upperArmL", "lowerArmL"]);
  click();
  expect(toast.mock.lastCall![0]).toContain("Hình vector: chọn 1 xương");
  Skeleton.setBones(s, ["handL"]);
  click();
  expect([solid.bone, toast.mock.lastCall]).toEqual([
    { s: s.id, b: "handL" },
    ['Đã gắn "Ô" vào Bàn tay trái', "ok"],
  ]);
  expect(press([100, 900], { ctrl: true })).not.toBeNull();
  const { layer, arm } = shapes({ pos: [300, 700] });
  press([320, 720], { ctrl: true });
  expect([layer.bone, App.Shape!.groupList(layer).find(({ id }) => id === arm)!.store.bone?.b]).toEqual([
    undefined,
    "handL",
  ]);
  expect([press([100, 900]), Skeleton.sel.bones]).toEqual([null, []]);
});

test("of drawings that fill the frame, Ctrl+click hangs the one that is painted there", () => {
  const [below] = ["dưới", "trên"].map((name) => picture({ type: "drawing", name }));
  below!.rt.canvas!.getContext("2d")!.fillRect(280, 280, 40, 40);
  App.project.layers.sort((one) => (one === below ? 1 : -1));
  Skeleton.setBones(s, ["handL"]);
  press([300, 300], { ctrl: true });
  expect(toast.mock.lastCall![0]).toBe('Đã gắn "dưới" vào Bàn tay trái');
});

test("moved together with its skeleton, a picture keeps up with the pointer and does not run ahead", () => {
  const [whole, bent] = [picture({ pos: [900, 500] }), picture({ type: "drawing", pos: [960, 540] })];
  Skeleton.attachRigid(whole, s, "handL");
  Skeleton.attachPuppet(bent, s, ["thighL", "shinL"]);
  const places = () => [s, whole, bent].map((layer) => round(worldOf(layer)).slice(4));
  const before = places();
  App.setSelection([whole.id, s.id, bent.id]);
  const tool = App.getTool()!;
  tool.onPointerDown!(event([300, 300]));
  tool.onPointerMove!(event([340, 290]));
  tool.onPointerUp!(event([340, 290]));
  expect(places()).toEqual(before.map(([x, y]) => round([x! + 40, y! - 10])));
});

test("a drag of a pin that a bone holds changes nothing that would show once the bone is gone", () => {
  const bent = picture({ type: "drawing", pos: [960, 540] });
  Skeleton.attachPuppet(bent, s, ["thighL", "shinL"]);
  App.setSelection([bent.id]);
  App.setTool("puppet");
  const pin = bent.puppet!.pins[1]!;
  const { x, y } = App.Renderer.toComp(bent, 0, ...App.Puppet!.pinNow(bent, pin, 0));
  const before = JSON.stringify([bent.puppet, bent.keys]);
  const place = Object.values(App.Viewer.compToScreen(x, y)) as Pair;
  const tool = App.getTool()!;
  tool.onPointerDown!(event([x, y], { sx: place[0], sy: place[1] }));
  expect(bent.rt.pinSel).toBe(pin.id);
  tool.onPointerMove!(event([x + 50, y + 20]));
  tool.onPointerUp!(event([x + 50, y + 20]));
  expect([JSON.stringify([bent.puppet, bent.keys]), steps()]).toEqual([before, []]);
});

test("Escape leaves one thing after another; what is gone or hidden can't be taken", () => {
  Skeleton.setBones(s, ["head"]);
  Skeleton.editJoints = true;
  const left = () => [
    Keyboard.runEscape(),
    Skeleton.drawMode,
    Skeleton.sel.bones.length,
    Skeleton.editJoints,
  ];
  expect([left(), left(), left()[0]]).toEqual([[true, false, 0, true], [true, false, 0, false], false]);
  Skeleton.setBones(s, ["head"]);
  leaveEverything();
  expect(Skeleton.sel).toEqual({ s: null, bones: [] });
  const spot = middle(s, "shoulderL", "elbowL");
  s.visible = false;
  expect(press(spot)).toBeNull();
  s.visible = true;
  press(spot)!.up!(event(spot));
  expect(Skeleton.sel.bones).toEqual(["upperArmL"]);
  App.edit("Xóa", () => Project.removeLayers([s.id]));
  expect([Skeleton.sel.bones, Skeleton.activeSkel()]).toEqual([[], null]);
});

test("the panel is not built anew during a drag", () => {
  const refresh = vi.spyOn(Skeleton, "refreshHud");
  const spot = middle(s, "shoulderL", "elbowL");
  const owner = press(spot)!;
  refresh.mockClear();
  for (let i = 0; i < 5; i++) owner.move!(event(moved(spot, 10 * i, 0)));
  expect(refresh).not.toHaveBeenCalled();
  owner.up!(event(spot));
  expect(refresh).toHaveBeenCalledTimes(1);
  refresh.mockRestore();
});
