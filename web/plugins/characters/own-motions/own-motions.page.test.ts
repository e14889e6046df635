/*
 * Tests the motions through App.CharLib, as the library panel would call them, on real layers,
 * keyframes and undo steps. The imports without names matter for their effects: the plugin adds
 * its functions only to a CharLib that already exists, so the library is imported before it. Most
 * tests pose a skeleton with posed, put a single pretend item into the library with shelve, apply
 * a motion at the playhead and read the keyframes back with shown. Toasts are recorded instead of
 * displayed.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../library";
import "../motion-blocks";
import "../../rig/skeleton";
import "../auto-rig";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import type { LibraryItem } from "../library-api";
import type { CustomMotion } from "../own-motions-api";

const library = App.CharLib!;
const toast = vi.fn();
UI.toast = toast;
UI.revealPanel = () => {};
/**
 * Returns the messages since the last call. The splice empties the recorded calls, so a later
 * check doesn't see earlier messages again.
 */
const said = () => toast.mock.calls.splice(0).map(([text]) => text as string);

/** Separate storage for this file, because other tests change the browser's storage at the same time. */
beforeEach(() => {
  // Takes back the spies of the previous test, above all those that shelve puts on the library.
  // Otherwise a later test would still get that test's item.
  vi.restoreAllMocks();
  const kept = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  });
  Project.newProject();
  // Discards messages from the setup, so that a test sees only its own.
  said();
});

/** Creates a skeleton with selected keyframes at 2, 2.5 and 3 s. */
function posed() {
  // Three tracks with three keyframes each give nine. From the first to the last, the position
  // moves 100 to the right, the head turns by 20 and the scale doubles from 50 to 100. The
  // expected numbers in the tests below follow from these.
  const s = Project.addLayer("skeleton", { start: 0, dur: 10 });
  App.edit("Dáng", () => {
    for (const [i, t] of [2, 2.5, 3].entries()) {
      Anim.setKey(s, "pos", t, [100 + 50 * i, 200]);
      Anim.setKey(s, "bone:head", t, 10 * i);
      Anim.setKey(s, "scale", t, [50 + 25 * i, 50 + 25 * i]);
    }
  });
  pickKeys(Object.values(s.keys).flatMap((keys) => keys.map(({ id }) => id)));
  App.setSelection([s.id]);
  return s;
}

/**
 * Looks the layer up by its id on each call, so the result shows the current state of the project.
 * It finds layers of the open composition; the test with a nested skeleton uses findLayer instead.
 */
const shown = (id: string, prop: string) => Anim.sorted(App.getLayer(id)!, prop).map(({ t, v }) => [t, v]);

/** Replaces the library by one with a single item. */
function shelve(item: Partial<LibraryItem>): void {
  // The item lives in this variable only. The replaced _change ignores the id and merges the new
  // fields, and get returns null for any other id, as if that item had been deleted.
  let kept = item as LibraryItem;
  vi.spyOn(library, "_change").mockImplementation(async (_, fields) => (kept = { ...kept, ...fields(kept) }));
  vi.spyOn(library, "get").mockImplementation((id) => (id === kept.id ? kept : null));
}

test("selected keyframes become a motion of the character, which fits wherever it stands", async () => {
  const s = posed();
  const payload = { v: 1, kind: "layers", main: "m", comps: {}, media: {} };
  shelve({ id: "hinh", name: "Bé", category: "nguoi", skel: true, payload, blobs: {} } as object);
  const motion = (await library.saveMotion!({ libId: "hinh", name: "Chạy" }))!;
  // The keyframes at 2 to 3 s become a motion of 1 s that begins at 0, with positions counted from
  // the first one: 150 - 100 = 50. Saving also links the skeleton to the item.
  expect([motion.dur, motion.keys, motion.tracks["pos"], s.libId]).toEqual([
    1,
    9,
    [
      { t: 0, v: [0, 0], smooth: true },
      { t: 0.5, v: [50, 0], smooth: true },
      { t: 1, v: [100, 0], smooth: true },
    ],
    "hinh",
  ]);
  expect(motion.thumb).toMatch(/^data:image\/png/);
  // Moves the figure and changes its size without keyframes, so that the results below can only
  // come from the new base values and the saved differences.
  App.edit("Trống", () => {
    s.keys = {};
    Object.assign(s, { pos: [400, 300], scale: [80, 80] });
  });
  App.state.time = 1;
  const steps = History.undoStack.length;
  await library.useMotion!("hinh", motion.id, { loops: 2, speed: 2 });
  // At double speed a repetition takes 0.5 s, so two of them fill 1 to 2 s. The end of the first
  // and the beginning of the second share the keyframe at 1.5 s, which gives five instead of six.
  // Times are rounded to whole frames at 30 per second: 1.25 s becomes 38/30 s.
  expect(shown(s.id, "pos").map(([t]) => t)).toEqual(
    [1, 1.25, 1.5, 1.75, 2].map((t) => Math.round(t * 30) / 30),
  );
  // The end is the base plus the saved difference, 400 + 100 = 500.
  expect(shown(s.id, "pos").at(-1)![1]).toEqual([500, 300]);
  // Scales are multiplied: 80 * (100 / 50) = 160.
  expect(shown(s.id, "scale").at(-1)![1]).toEqual([160, 160]);
  // Keyframes, links and the block together must be a single undo step.
  expect([History.undoStack.length - steps, App.MotionBlocks!.all()[0]!.blk.name]).toEqual([1, "Chạy"]);
  await library.removeMotion!("hinh", motion.id);
  expect(library.get("hinh")!.motions).toEqual([]);
});

test("a saved motion moves the selected figure that the user has drawn, also after its item was deleted", async () => {
  const compId = Project.createComp({ name: "Bé", duration: 10 });
  const s = Project.withComp(compId, posed);
  const host = Project.addLayer("comp", { compId, start: 0 });
  // No item has this id, because the shelved library knows only "hinh". The figure therefore
  // starts with a link to an item that is gone.
  s.libId = "xoa";
  shelve({ id: "hinh", name: "Bé" });
  const motion = (await library.saveMotion!({ libId: "hinh", skel: s }))!;
  // The spy still calls the real function. It only proves that the figure was found and no second
  // one was added.
  const insert = vi.spyOn(library, "insert");
  App.setSelection([host.id]);
  App.state.time = 5;
  await library.useMotion!("hinh", motion.id);
  expect(insert).not.toHaveBeenCalled();
  // The skeleton is inside a composition that isn't open, so it is searched for in the whole
  // project. The motion of 1 s begins at 5 s and ends at 6 s, and the figure is now linked to the
  // item that owns the motion.
  const moved = App.findLayer(s.id)!;
  expect([moved.libId, Anim.sorted(moved, "bone:head").at(-1)!.t]).toEqual(["hinh", 6]);
});

test("behind a cut a figure on bones goes on, with a motion of its own and a ready-made one", async () => {
  const compId = Project.createComp({ name: "Bé", duration: 10 });
  Project.withComp(compId, () => Project.addLayer("skeleton", { start: 0, dur: 10 }));
  const host = Project.addLayer("comp", { compId, start: 0 });
  host.libId = "hinh";
  // The cut at 4 s lies inside both motions that are applied below, at 3 to 5 s and at 3.5 to 5.5
  // s.
  const later = App.edit("Cắt", () => Project.split(host, 4)!);
  const tracks = {
    "bone:head": [
      { t: 0, v: 10 },
      { t: 2, v: 50 },
    ],
  };
  shelve({ id: "hinh", motions: [{ id: "m", name: "Cúi", dur: 2, tracks }] } as object);
  // Reads a bone's angle from the composition that the clip shows, which may differ between the
  // two clips after the cut. The time is that of the composition. Rounding hides small errors of
  // the interpolation.
  const bent = (clip: typeof host, bone: string, t: number) => {
    const [s] = Project.getCompData(App.getLayer(clip.id)!.data.compId)!.layers;
    return Math.round(Number(Anim.valueRaw(s!, `bone:${bone}`, t)));
  };
  App.setSelection([host.id]);
  App.state.time = 3;
  await library.useMotion!("hinh", "m");
  // Bone angles are absolute. One second after the start, the head is halfway between 10 and 50,
  // at 30, and both clips must agree at the cut. The second clip then goes on to 50.
  expect([bent(host, "head", 4), bent(later, "head", 4), bent(later, "head", 5)]).toEqual([30, 30, 50]);
  App.state.time = 3.5;
  library.applyBuiltinMotion!("wave", { duration: 2 });
  // Both arms are read because the test doesn't fix which one waves.
  const arms = (clip: typeof host, t: number) =>
    ["upperArmL", "upperArmR"].map((bone) => bent(clip, bone, t));
  expect(arms(host, 4)).toEqual(arms(later, 4));
  // Equal angles at the cut could also mean that no arm moves. A raised arm later in the second
  // clip rules that out.
  expect(Math.max(...arms(later, 4.5).map(Math.abs))).toBeGreaterThan(90);
  expect([host.dur, App.MotionBlocks!.all().length]).toEqual([4, 4]);
});

test("of a damaged motion only what fits the skeleton is written", async () => {
  const s = posed();
  const pos = shown(s.id, "pos");
  // Each track is wrong in its own way: the position is a number instead of a pair, a skeleton
  // isn't given opacity keyframes, and the second head keyframe has no value. The duration is
  // missing as well.
  const tracks = {
    pos: [{ t: 0, v: 5 }],
    opacity: [{ t: 0, v: 1 }],
    "bone:head": [{ t: 0, v: 7 }, { t: 0.1 }],
  };
  const result = library.applyMotionTo!(s, { tracks } as never, 5, { loops: 2 });
  // Only the first head keyframe is usable, and two loops count it twice. The other tracks add
  // nothing to skipped, which is for missing bones.
  expect([result, shown(s.id, "pos"), s.keys["opacity"]]).toEqual([{ keys: 2, skipped: [] }, pos, []]);
  expect(shown(s.id, "bone:head").at(-1)).toEqual([5, 7]);
});

test("what a figure does becomes a template; a full store says so and keeps the old list", () => {
  posed();
  const saved = library.saveCustomMotion!({ name: "Lắc" }) as CustomMotion;
  // A template doesn't store the shift in pixels: 50 and 100 pixels become about 0.075 and 0.15.
  // Each track is a list of target, kind and keyframes, so index 2 holds the times and values.
  expect([saved.dur, saved.tracks.find(([, kind]) => kind === "posX")?.[2]]).toEqual([
    1,
    [
      [0, 0],
      [0.5, expect.closeTo(0.075, 2)],
      [1, expect.closeTo(0.15, 2)],
    ],
  ]);
  said();
  // Browsers throw this exception when the storage has no room left.
  const full = vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new DOMException("đầy", "QuotaExceededError");
  });
  expect(library.saveCustomMotion!({ name: "Nữa" })).toBeNull();
  expect(said()).toEqual([expect.stringContaining("Không lưu được động tác")]);
  full.mockRestore();
  // The failed attempt must not have changed the stored list.
  expect(library.loadCustomMotions!().map(({ name }) => name)).toEqual(["Lắc"]);
});

test("a motion taken from a chibi figure comes back as it was, and as often as asked", () => {
  // The names and heights let the rig recognize the hip, body, head and left upper arm. A length
  // of 20 s leaves room for three repetitions from 5 s on.
  for (const [name, y] of [
    ["Hông", 600],
    ["Thân", 500],
    ["Đầu", 380],
    ["Tay trên trái", 480],
  ] as const)
    Object.assign(Project.addLayer("solid", { name, start: 0, select: false }), { dur: 20, pos: [960, y] });
  App.CharRig!.rig({ skeleton: "chibi" });
  const { parts } = App.CharRig!.findChar()!;
  const arm = App.getLayer(parts["tay_tren_L"]!.id)!;
  // The rest pose is read after rigging and before the keyframes are set, because all expected
  // values are differences from it.
  const [base, [x, y]] = [arm.rotation, arm.pos as [number, number]];
  App.edit("Dáng", () => {
    for (const [t, up] of [
      [0, 0],
      [0.5, 1],
      [1, 0],
    ] as const) {
      Anim.setKey(arm, "rotation", t, base + 100 * up);
      Anim.setKey(arm, "pos", t, [x, y - 40 * up]);
    }
  });
  const { id } = library.saveCustomMotion!({ name: "Giơ" }) as CustomMotion;
  library.applyCustomMotion!(id, { t0: 5, loops: 3, arm: "auto" });
  // Keeps the values near the top of the movement. The time limit leaves out the recorded
  // keyframes at 0 to 1 s, and the minimum leaves out the rest pose between repetitions.
  const peaks = (prop: string, at: (v: unknown) => number, least: number) =>
    shown(arm.id, prop)
      .filter(([t, v]) => (t as number) > 4.9 && at(v) > least)
      .map(([, v]) => Math.round(at(v)));
  expect(peaks("rotation", (v) => Number(v) - base, 50)).toEqual([100, 100, 100]);
  expect(peaks("pos", (v) => y - (v as number[])[1]!, 20)).toEqual([40, 40, 40]);
});

test("a pack replaces its earlier self; a foreign file is refused", async () => {
  // The first motion has a foreign id prefix, period instead of dur, and an arm that isn't fixed
  // to a side. The other two have no id, and their names lead to the same one.
  const motions = [
    { id: "other:wave", name: "Vẫy", period: 0.8, tracks: [["nearArm", "outHold", 90]] },
    { name: "Gật!" },
    { name: "gật" },
  ];
  const pack = { format: "SVLMotionPack", packId: "chao", packName: "Chào", motions };
  await library.importMotionPack!(pack);
  // The second import gives the same pack as text. There must still be three motions, not six.
  await library.importMotionPack!(JSON.stringify(pack));
  // The prefix of the id becomes that of the pack. The track for nearArm is enough to make the
  // motion parametric. Its third element is a number, not a list of keyframes, so n is 0.
  expect(library.loadCustomMotions!()).toMatchObject([
    { id: "chao:wave", dur: 0.8, style: "parametric", armAware: true, closed: true, n: 0 },
    { id: "chao:gat", name: "Gật!", style: "custom", closed: false, packName: "Chào" },
    { id: "chao:gat-2", name: "gật" },
  ]);
  said();
  expect(await library.importMotionPack!({ format: "khác" })).toBeNull();
  expect(said()[0]).toContain("Không phải tệp gói động tác");
  const again = library.parseMotionPack!(library.buildMotionPack!({ packName: "Mới" }));
  // Exporting under a new name changes only the prefix, and "gat-2" stays different from "gat".
  expect(again.motions.map(({ id }) => id)).toEqual(["moi:wave", "moi:gat", "moi:gat-2"]);
  await library.removeMotionPack!("chao");
  expect(library.loadCustomMotions!()).toEqual([]);
});

test("another pack with the same id doesn't replace the first one, also from a library file", async () => {
  // Without a packId, the id is derived from the name, so all packs made here ask for the same
  // one.
  const pack = (...names: string[]) => ({
    format: "SVLMotionPack",
    packName: "Gói động tác của tôi",
    motions: names.map((name) => ({ name, tracks: [] })),
  });
  const names = () => library.loadCustomMotions!().map(({ name }) => name);
  await library.importMotionPack!(pack("Vẫy", "Gật"));
  const second = await library.importMotionPack!(pack("Nhảy", "Lăn"));
  // The packs have no motion in common, so the second gets an id of its own instead of replacing
  // the first.
  expect(names()).toEqual(["Vẫy", "Gật", "Nhảy", "Lăn"]);
  await library.importMotionPack!(pack("Nhảy"));
  // "Nhảy" belongs to the second pack, so that one is replaced and loses "Lăn". The first stays
  // untouched.
  expect(names()).toEqual(["Vẫy", "Gật", "Nhảy"]);
  const section = library.fileSections.sorted().find(({ id }) => id === "customMotions")!;
  // Gives the second pack's motions the id of the first pack, as a library file from elsewhere
  // might contain them.
  const saved = second!.motions.map((motion) => ({ ...motion, packId: "goi-dong-tac-cua-toi" }));
  await section.load(saved, false);
  expect(names()).toEqual(["Vẫy", "Gật", "Nhảy", "Lăn"]);
});

test("a character from an older library file keeps the motions that were saved since", async () => {
  const motion = (id: string, name: string) => ({
    id,
    name,
    dur: 1,
    tracks: {},
    keys: 0,
    created: 0,
    thumb: "",
  });
  const s = posed();
  const { id } = (await library.save({ autoRig: false, src: library.source() }))!;
  const write = (...motions: ReturnType<typeof motion>[]) => library._change(id, () => ({ motions }));
  await write(motion("mo1", "Đi"), motion("mo2", "Chạy"));
  // Keeps the export from starting a real download. The file's content is the return value of
  // exportLib.
  const download = vi.spyOn(App.util, "download").mockResolvedValue({ via: "download", name: "" });
  const file = new File([(await library.exportLib())!], "a.kivlib");
  download.mockRestore();
  await write(motion("mo2", "Chạy nhanh"), motion("mo3", "Nhảy"));
  expect(await library.importFile(file)).toBe(1);
  // The file has the old "Chạy" for mo2, and it wins over "Chạy nhanh". Only mo3, which the file
  // lacks, is kept from the library.
  expect(library.get(id)!.motions!.map(({ name }) => name)).toEqual(["Đi", "Chạy", "Nhảy"]);
  // The item was saved in the real library, not with shelve, so the test has to remove it itself.
  await library.remove(id);
  Project.removeLayers([s.id]);
});

test("a motion goes on over a cut of the skeleton, whichever part is selected, and moves no clip", async () => {
  const s = posed();
  shelve({ id: "hinh", name: "Bé", category: "nguoi", skel: true } as object);
  const motion = (await library.saveMotion!({ libId: "hinh", name: "Chạy" }))!;
  // Must happen before the cut. Otherwise both parts would carry the posed keyframes, and the
  // lists of times below would contain them.
  App.edit("Trống", () => {
    s.keys = {};
  });
  const later = App.edit("Cắt", () => Project.split(s, 5)!);
  const headTimes = () => [s.id, later.id].map((id) => shown(id, "bone:head").map(([t]) => t));
  App.setSelection([s.id]);
  App.state.time = 4.5;
  await library.useMotion!("hinh", motion.id);
  // The motion lasts from 4.5 to 5.5 s, across the cut at 5 s. Both parts need all its keyframes
  // to show the same pose there.
  expect(headTimes()).toEqual([
    [4.5, 5, 5.5],
    [4.5, 5, 5.5],
  ]);
  App.state.time = 7;
  await library.useMotion!("hinh", motion.id);
  // The first part is still selected but ends at 5 s, so a motion from 7 s on is written to the
  // second part only.
  expect(headTimes()).toEqual([
    [4.5, 5, 5.5],
    [4.5, 5, 5.5, 7, 7.5, 8],
  ]);
  // Now the other way round: the later part is selected, but the playhead is in the earlier one.
  App.setSelection([later.id]);
  App.state.time = 3;
  library.applyBuiltinMotion!("wave", { duration: 4 });
  const arms = ["bone:upperArmL", "bone:upperArmR"];
  const armTimes = [s.id, later.id].map((id) => arms.flatMap((arm) => shown(id, arm).map(([t]) => t)));
  // Without this check, two empty lists would also count as equal.
  expect(armTimes[0]!.length).toBeGreaterThan(3);
  expect(armTimes[0]).toEqual(armTimes[1]);
  expect(App.project.layers.map(({ start, dur }) => [start, dur])).toEqual([
    [0, 5],
    [5, 5],
  ]);
});
