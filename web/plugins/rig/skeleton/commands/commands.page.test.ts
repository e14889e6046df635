import { beforeEach, expect, test } from "vitest";
import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Skeleton } from "../../skeleton-api";
import { figure, picture, round, shapes, toast, turn, worldOf } from "../test-kit";

const { Project, Anim, History } = App;
const said = () => toast.mock.lastCall?.[0];
const steps = () => History.undoStack.map(({ label }) => label);

let s: Layer;
beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
  s = figure();
});

test.each([
  ["Tay trái", "upperArmL"],
  ["Cẳng chân trái", "shinL"],
  ["đùi phải", "thighR"],
  ["Nhân vật/Bàn tay phải (2)", "handR"],
  ["Áo", "chest"],
  ["Quần", "hips"],
  ["arm_L", "upperArmL"],
  ["tay_tren_L", "upperArmL"],
  ["tay trái phải", "upperArmL"],
  ["TÓC", "head"],
  ["Đầu.png", "head"],
  ["hand_L (2).webp", "handL"],
  ["đầu gối phải", "shinR"],
  ["cổ chân trái", "footL"],
  ["tay", null],
  ["tayl trái", null],
  ["pivot:ban_tay_L", null],
  ["Pivot - than", null],
  ["lá cờ", null],
  ["la co", "head"],
  ["Hồng", null],
  ["mặt trời", null],
  ["Mat trang 2", null],
  ["mặt", "head"],
  ["tờ giấy trái", null],
])("«%s» names the bone %s", (name, bone) => {
  expect(Skeleton.nameToBone(name)).toBe(bone);
});

test("layers and groups find their bones by name, once; the rest is left alone", () => {
  const { layer, arm } = shapes({ name: "hình" });
  for (const name of ["đầu", "thân", "đùi trái", "đùi phải", "nền"]) picture({ name });
  picture({ name: "tay phải", locked: true });
  expect(Skeleton.autoAttachByName()).toBe(5);
  expect(said()).toMatch(/^Đã gắn 5 mục theo tên: hình › tay trái → Cánh tay trái, .*…$/);
  expect(App.Shape!.groupList(layer).find(({ id }) => id === arm)!.store.bone?.b).toBe("upperArmL");
  expect([Skeleton.autoAttachByName(), steps()]).toEqual([0, ["Gắn theo tên lớp vào bộ xương"]]);
  expect(said()).toMatch(/^Không gắn thêm lớp nào: .*"thân" và 2 lớp khác đã gắn.*; "tay phải" đang khóa\.$/);
  Project.newProject();
  figure();
  picture({ name: "nền" });
  Skeleton.autoAttachByName();
  expect(said()).toContain("Không có lớp / hình nào có tên bộ phận");
});

test("a second figure leaves the first one its parts, unless they are selected", () => {
  const [arm, hand] = [picture({ name: "tay trái" }), picture({ name: "bàn tay trái" })];
  Skeleton.attachRigid(arm, s, "upperArmL");
  Project.setParent(hand, arm);
  const own = picture({ name: "đầu" });
  const second = figure();
  expect([Skeleton.autoAttachByName(), own.bone?.s, arm.bone?.s, hand.parent]).toEqual([
    1,
    second.id,
    s.id,
    arm.id,
  ]);
  Skeleton.autoAttachByName();
  expect(said()).toMatch(/"tay trái", "bàn tay trái" thuộc bộ xương khác .*; "đầu" đã gắn/);
  App.setSelection([arm.id, second.id]);
  expect([Skeleton.autoAttachByName(), arm.bone?.s]).toEqual([1, second.id]);
});

test("left and right are the figure's own; one press changes them and moves nothing", () => {
  const arm = picture({ name: "tay trái", pos: [300, 400] });
  const head = picture({ name: "đầu" });
  Skeleton.autoAttachByName();
  const before = round(worldOf(arm));
  const offer = toast.mock.calls.find(([, , action]) => action)!;
  expect(offer[0]).toContain("Trái / phải là của nhân vật");
  offer[2].run();
  expect([arm.bone!.b, head.bone!.b, round(worldOf(arm))]).toEqual(["upperArmR", "head", before]);
  expect(steps()).toEqual(["Gắn theo tên lớp vào bộ xương", "Đổi trái ↔ phải"]);
});

test("a branch is keyed with all below it and nothing else", () => {
  expect(Skeleton.keyBranch()).toBe(0);
  expect(Skeleton.branchOf(s, ["chest"])).toHaveLength(8);
  turn(s, "lowerArmL", 20);
  Skeleton.setBones(s, ["upperArmL"]);
  App.runCommand("skel.keyBranch");
  const keyed = Object.keys(s.keys).filter((prop) => prop.startsWith("bone:"));
  expect([keyed, Anim.value(s, "bone:lowerArmL", 3)]).toEqual([
    ["bone:upperArmL", "bone:lowerArmL", "bone:handL"],
    20,
  ]);
  s.data["drawn"] = { hips: 1, handL: 1 };
  expect(Skeleton.branchOf(s, ["hips"])).toEqual(["hips", "handL"]);
});

test("a binding changes between whole, bent and hard, and keeps its pins where only the joints change", () => {
  const layer = picture({ type: "drawing", pos: [1000, 500] });
  App.setSelection([layer.id]);
  Skeleton.toggleMode();
  expect(said()).toBe("Chọn một lớp đã gắn vào xương");
  Skeleton.attachRigid(layer, s, "handL");
  const before = worldOf(layer);
  Skeleton.toggleMode();
  expect([layer.bone!.chain, round(worldOf(layer))]).toEqual([["lowerArmL", "handL"], round(before)]);
  const pins = layer.puppet!.pins;
  Anim.setKey(layer, `pin:${pins[0]!.id}`, 0, [1, 2]);
  expect([Skeleton.hardMode(), Skeleton.isHard(layer), layer.puppet!.hardZone]).toEqual([true, true, 0.15]);
  expect([Skeleton.hardMode(false), Skeleton.isHard(layer), layer.puppet!.pins]).toEqual([true, false, pins]);
  expect(Anim.hasKeys(layer, `pin:${pins[0]!.id}`)).toBe(true);
  Skeleton.toggleMode();
  expect([layer.bone, layer.puppet!.pins]).toEqual([{ s: s.id, b: "lowerArmL" }, []]);
  App.runCommand("skel.detach");
  expect([layer.bone, round(worldOf(layer)), steps().at(-1)]).toEqual([
    undefined,
    round(before),
    "Gỡ khỏi xương",
  ]);

  const solid = picture();
  App.setSelection([solid.id]);
  const [menu] = Skeleton.menuItems();
  const items = menu!.submenu as { label: string; run(): void }[];
  items.find(({ label }) => label === "Đầu")!.run();
  expect([solid.bone?.b, said()]).toEqual(["head", "Đã gắn vào Đầu"]);
  Skeleton.toggleMode();
  expect(said()).toBe("Gắn uốn chỉ dùng cho ảnh / lớp vẽ / video");
});

test("for motions a skeleton is a character whose parts write on its bones", () => {
  s.data["drawn"] = { hips: 1, upperArmL: 1 };
  const { parts, root } = Skeleton.proxyChar(s);
  expect([Object.keys(parts), round([root.rig!.height!])]).toEqual([["hong", "tay_tren_L"], [669.5]]);
  const [hip, arm] = [parts["hong"] as unknown as Layer, parts["tay_tren_L"] as unknown as Layer];
  Anim.setKey(arm, "rotation", 1, 30);
  Anim.setKey(arm, "pos", 1, [5, 5]);
  Anim.setKey(hip, "pos", 1, [7, 7]);
  Object.assign(arm, { start: 0, dur: 42 });
  expect([Anim.value(s, "bone:upperArmL", 2), Anim.value(s, "pos", 2), s.dur]).toEqual([30, [7, 7], 42]);
  Anim.setStatic(arm, "rotation", 12);
  expect([s.data["rot"], Anim.value(arm, "scale", 1)]).toEqual([{ upperArmL: 12 }, [100, 100]]);
});
