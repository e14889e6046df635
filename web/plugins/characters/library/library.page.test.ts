/*
 * Exercises the library through the assembled program: projects are built with real layers and
 * media, saved as items, then inserted, swapped, exported or imported again. The plain imports
 * load the layer types and plugins that these steps need. All tests share one `App`, one stored
 * library and one list of messages, which are emptied before each test. Most tests build layers,
 * store them with `saveSelected`, open a new project and look inside the inserted copy with
 * `insideOf`. A test that replaces a shared function has to restore it, or later tests would run
 * with the replacement.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../shell";
import "../../../layers";
import "../../../tools";
import "../../../panels/viewer";
import "../../animation/expressions/refs";
import "../../animation/motion-path/refs";
import "../../rig/ik";
import "../../shapes/masks";
import "../../rig/skeleton";
import "../motion-blocks";
import "../../effects/whiteboard/refs";
import "../auto-rig";
import "../switch-layer";
import "../../../projects/file";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import pictureUrl from "../../../../tests/media/picture.png?url";
import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { CharLib, type CharPayload } from "../library-api";
import { databaseStorage } from "./shelf/database";

const { Project, Media, UI, Anim } = App;

const toast = vi.fn();
// The library calls `UI.toast` as a method of this shared object, so replacing the method here
// catches its messages.
UI.toast = toast;
UI.revealPanel = () => {};
/**
 * Returns the messages since the last call and forgets them, because `splice(0)` empties the
 * mock's record. A bare call therefore discards what the preparation has said.
 */
const said = () => toast.mock.calls.splice(0).map(([text]) => text as string);

const picture = await (await fetch(pictureUrl)).blob();
/**
 * Text in `more` is appended after the picture's bytes. The file still shows the same picture but
 * has different content, so it counts as another medium. Files with equal extra text are equal
 * whatever their names are.
 */
const file = (name: string, ...more: string[]) => new File([picture, ...more], name, { type: "image/png" });

// Items outlive a project, so a new project alone wouldn't give a test an empty library. The
// messages are dropped last, since the steps before may cause some.
beforeEach(async () => {
  for (const { id } of await CharLib.refresh()) await CharLib.remove(id);
  Project.newProject();
  said();
});

const addPicture = async (name: string, ...more: string[]) =>
  (await Media.importFiles([file(name, ...more)]))[0] as MediaItem;

/**
 * Creates a layer from 0 to 10 seconds and then overwrites its fields directly. The assignment is
 * shallow: a given `data` replaces the whole object that the layer type has created.
 */
function layer(type: string, fields: Partial<Layer> = {}): Layer {
  const made = Project.addLayer(type, { select: false, start: 0, dur: 10, mediaId: fields.data?.mediaId });
  return Object.assign(made, fields);
}

/**
 * Saves through the selection, as a user would. Automatic rigging is off unless a test asks for
 * it, so that the saved layers keep the form the test gave them.
 */
const saveSelected = async (layers: Layer[], options = {}) => {
  App.setSelection(layers.map(({ id }) => id));
  return (await CharLib.save({ autoRig: false, ...options }))!;
};

const insideOf = (host: Layer | null) => Project.getCompData(host!.data.compId)!.layers;

interface Inserted {
  id: string;
  name: string;
  mblk: { id: string }[];
}

// Ids are placed in many fields, and each has to be translated on insertion: parent, media, motion
// blocks, keyframes and the layer references of `mstr`.
test("a saved group comes back in any project under ids of its own, with its files and nothing that is a stranger's", async () => {
  const [face, hand] = [await addPicture("a.png"), await addPicture("b.png", "?")];
  const shown = layer("image", { name: "Mặt", data: { mediaId: face!.id } });
  const parent = layer("null", { name: "Neo" });
  const key = { id: "k1", t: 3, v: 50, mb: "b1", md: 0 };
  // The picture lasts from 3 to 7 and its parent from 2 to 7. "L99" belongs to no layer of this
  // project, so the copies must come without `ik`.
  Object.assign(shown, {
    parent: parent.id,
    start: 3,
    dur: 4,
    wb: { ch: { media: hand!.id } },
    ik: { on: true, upper: "L99", end: null, target: null, tip: null, flip: false },
    keys: { ...shown.keys, opacity: [key] },
    mblk: [{ id: "b1" }],
    mstr: { tr: [{ c: "C1", l: shown.id, blk: "b1", p: "opacity" }] },
  });
  parent.start = 2;
  parent.dur = 5;
  const item = await saveSelected([shown], { name: "Mặt cười" });
  expect(item).toMatchObject({ kind: "char", category: "dovat", name: "Mặt cười", rigged: false });
  const { comps, media, single } = item.payload as CharPayload;
  // The parent was not selected but is saved as well, so the item isn't a single layer. Its
  // composition lasts 7 − 2 = 5 seconds.
  expect([single, comps["MAIN"]!.comp.duration, Object.keys(media)]).toEqual([
    false,
    5,
    [face!.id, hand!.id],
  ]);
  // The earliest start, 2, becomes 0. The picture therefore starts at 1, and its keyframe moves
  // from 3 to 1.
  expect(comps["MAIN"]!.layers.map(({ start }) => start)).toEqual([0, 1]);

  Project.newProject();
  await addPicture("khác.png", "khác");
  // Has the same content as the saved "b.png". The insertion must reuse this medium, "m2", while
  // "a.png" is new and becomes "m3".
  await addPicture("c.png", "?");
  for (let i = 0; i < 5; i++) layer("null");
  // Covers both forms of the argument: the item itself and its id, which `insert` looks up in the
  // library.
  const [first, second] = [await CharLib.insert(item), await CharLib.insert(item.id)];
  expect(Media.list().map(({ name }) => name)).toEqual(["khác.png", "c.png", "a.png"]);
  expect(App.History.undoStack.map(({ label }) => label)).toEqual(
    Array(2).fill("Chèn “Mặt cười” từ thư viện"),
  );
  const copies = [first, second].map((host) => insideOf(host) as unknown as Inserted[]);
  for (const [neo, mat] of copies.map((all) =>
    ["Neo", "Mặt"].map((name) => all.find((one) => one.name === name)!),
  )) {
    expect(mat).toMatchObject({
      parent: neo!.id,
      data: { mediaId: "m3" },
      wb: { ch: { media: "m2" } },
      mstr: { tr: [{ l: mat!.id, blk: mat!.mblk[0]!.id }] },
      keys: { opacity: [{ t: 1, mb: mat!.mblk[0]!.id }] },
    });
    expect(mat).not.toHaveProperty("ik");
  }
  const blocks = copies.map((all) => all.find((one) => one.name === "Mặt")!.mblk[0]!.id);
  // Three different ids mean that the two copies share no motion block with each other or with the
  // saved item.
  expect([new Set([...blocks, "b1"]).size, first!.libId]).toEqual([3, item.id]);
  App.History.undo();
  App.History.undo();
  // Each insertion is one undo step that also takes back its composition. What remains is the main
  // composition with the five layers added before.
  expect([Project.allComps().length, App.project.layers.length]).toEqual([1, 5]);
});

test("what moves a layer is saved with it; what lies elsewhere is named", async () => {
  // `withComp` creates this layer inside another composition, where saving the hand can't collect
  // it.
  const voice = Project.withComp(Project.createComp(), () => layer("null", { name: "Giọng" }));
  const [path, target, hand] = ["Đường", "Đích", "Tay"].map((name) => layer("null", { name })) as [
    Layer,
    Layer,
    Layer,
  ];
  // The hand refers to the path by its motion, to the target by `ik` and to the voice by an
  // expression. The first two lie in the same composition and are saved along.
  Object.assign(hand, {
    motion: { on: true, src: { kind: "shape", layerId: path.id } },
    ik: { on: true, upper: hand.id, end: null, target: target.id, tip: null, flip: false },
    expr: { rotation: { on: true, text: "value", layers: { 'layer("Giọng")': voice.id } } },
  });
  const item = await saveSelected([hand]);
  const { layers } = (item.payload as CharPayload).comps["MAIN"]!;
  expect(layers.map(({ name }) => name).sort()).toEqual(["Tay", "Đích", "Đường"]);
  expect(said()[0]).toBe("“Tay” sẽ không còn theo “Giọng”, vì lớp này không được lưu cùng");
});

test("a single layer goes right into the composition; a lost file leaves its place", async () => {
  const lost = await addPicture("mất.png");
  // 31/30 seconds are 31 frames at 30 frames per second, but 24.8 frames at 24. After the
  // insertion below, the layer must last 25 whole frames, 25/24 seconds.
  const shown = layer("image", { name: "Hình", start: 1, dur: 31 / 30, data: { mediaId: lost!.id } });
  App.edit("Khóa", () => Anim.setKey(shown, "pos", 2, [10, 10]));
  const item = await saveSelected([shown]);
  // Simulates a lost file. The medium's description is still in the payload, so the project can
  // list it as missing.
  item.blobs = {};
  Project.newProject();
  Project.setComp({ fps: 24 });
  Object.assign(App.state, { time: 4 });
  const copy = await CharLib.insert(item, { x: 100, y: 60 });
  expect(App.project.layers).toEqual([copy]);
  // The keyframe was at 2, one second after the layer's start. The copy starts at the playhead, 4,
  // so the keyframe must be at 5.
  expect([copy!.start, copy!.pos, copy!.keys["pos"]![0]]).toMatchObject([4, [100, 60], { t: 5 }]);
  expect(copy!.dur).toBe(25 / 24);
  expect(Media.get(copy!.data.mediaId)).toMatchObject({ name: "mất.png", kind: "image", missing: true });
});

test("a still character fills the rest of the film, at a size that fits", async () => {
  // Twice as wide and high as the open composition, so the inserted layer must be scaled to 50
  // percent.
  const inner = Project.createComp({ name: "Bé", width: 3840, height: 2160, duration: 4 });
  Project.withComp(inner, () => {
    layer("solid", { name: "hong", dur: 4 });
    layer("solid", { name: "than", dur: 4 });
    layer("solid", { name: "dau", dur: 4 });
    layer("solid", { name: "handl", dur: 2 });
  });
  const host = layer("comp", { name: "Bé" });
  host.data.compId = inner;
  const item = await saveSelected([host], { autoRig: true, skeleton: "chibi" });
  expect(item).toMatchObject({ category: "nguoi", rigged: true, skeleton: "chibi" });
  // The rig recognizes parts by layer names: "handl" becomes `ban_tay_L`, the others already have
  // the names of parts.
  expect(item.parts.sort()).toEqual(["ban_tay_L", "dau", "hong", "than"]);
  expect(Project.getCompData(inner)!.comp.rig).toMatchObject({ skeleton: "chibi" });
  App.state.time = 2;
  const copy = await CharLib.insert(item);
  const { comp, layers } = Project.getCompData(copy!.data.compId)!;
  // From the playhead at 2, the film has 8 seconds left, more than the saved 4, so the layer and
  // its composition both last 8.
  expect([copy!.start, copy!.dur, copy!.scale, comp.duration]).toEqual([2, 8, [50, 50], 8]);
  // The three layers that lasted as long as the saved composition are extended. The hand ended at
  // 2, before the others, and keeps its length.
  expect(layers.map(({ dur }) => dur)).toEqual([2, 8, 8, 8]);
  const root = layers.find(({ rig }) => rig?.root)!;
  // `rootId` must name the root layer of the copy, since the ids of the saved layers aren't valid
  // in the project.
  expect([comp.libId, comp.rig]).toEqual([item.id, { skeleton: "chibi", rootId: root.id }]);
  expect(Object.values(root.rig!.parts!).sort()).toEqual(layers.map(({ id }) => id).sort());
});

test("a character whose pictures ended long before its composition is there for the whole film as well", async () => {
  Project.setComp({ duration: 60 });
  const [body, arm, wink] = ["hong", "tay", "nháy mắt"].map((name) => layer("solid", { name, dur: 5 }));
  wink!.dur = 1;
  const eyes = Project.precompose([layer("solid", { name: "mắt", dur: 5 })], "Mắt")!;
  const tear = Project.createComp({ name: "Nước mắt", duration: 5, autoFit: false });
  Project.withComp(tear, () => layer("solid", { name: "giọt", dur: 1 }));
  const crying = layer("comp", { name: "Khóc", dur: 5, data: { compId: tear } });
  // The bones make the saved composition 60 seconds long although its pictures end at 5. Extending
  // only what reaches the composition's end would leave the character invisible after that.
  const bones = layer("skeleton", { dur: 60 });
  // Leaves two pieces of the arm, 0 to 3 and 3 to 5. Only the second may grow, otherwise both
  // would be visible at once.
  App.edit("Cắt", () => Project.split(arm!, 3));
  const cut = App.project.layers.filter(({ name }) => name === "tay");
  const copy = await CharLib.insert(await saveSelected([body!, ...cut, wink!, eyes, crying, bones]));
  const ends = (layers: Layer[]) => layers.map((one) => [one.name, Project.layerEnd(one)]);
  const { layers } = Project.getCompData(copy!.data.compId)!;
  expect(Object.fromEntries(ends(layers.filter(({ start }) => start === 0)))).toMatchObject({
    hong: 60,
    tay: 3,
    "nháy mắt": 1,
    Mắt: 60,
  });
  expect(ends(layers.filter(({ start }) => start === 3))).toEqual([["tay", 60]]);
  const inside = (host: string) => ends(insideOf(layers.find(({ name }) => name === host)!));
  // The extension also reaches into nested compositions: the eyes inside last 60 seconds. The tear
  // had ended at 1, before its composition did, and stays short.
  expect([inside("Mắt"), inside("Khóc")]).toEqual([[["mắt", 60]], [["giọt", 1]]]);
});

test("each part of a cut character whose head changes its picture is there for the whole film", async () => {
  const head = Project.createComp({ name: "Đầu", duration: 10, autoFit: false });
  Project.withComp(head, () => {
    // The head shows three pictures in turn: 0 to 2, 2 to 6 and 6 to 10. The cut at 4 falls into
    // the second.
    for (const [start, dur] of [
      [0, 2],
      [2, 4],
      [6, 4],
    ])
      layer("solid", { start, dur });
  });
  const host = Project.precompose([layer("comp", { name: "Đầu", data: { compId: head } })])!;
  const later = App.edit("Cắt", () => Project.split(host, 4)!);
  const items = [await saveSelected([host]), await saveSelected([later])];
  Project.setComp({ duration: 30 });
  App.state.time = 0;
  for (const [i, item] of items.entries()) {
    const [shown] = insideOf(await CharLib.insert(item));
    const ends = insideOf(shown!).map(Project.layerEnd);
    // The second piece starts 4 seconds into the head's composition. To fill 30 seconds, the last
    // picture inside has to reach 34, whereas 30 is enough for the first piece.
    expect([Project.layerEnd(shown!), Math.max(...ends)]).toEqual([30, 30 + 4 * i]);
  }
});

test("a character on bones keeps the pose that is seen, and all that hangs on it", async () => {
  const s = App.Skeleton!.create();
  const arm = layer("solid", { name: "Tay" });
  App.edit("Gắn", () => App.Skeleton!.attachRigid(arm, s, "upperArmL"));
  // Nothing connects this background to the arm or the bones, so it must be absent from the item.
  layer("solid", { name: "Nền" });
  App.edit("Khóa", () => {
    Anim.setKey(s, "bone:upperArmL", 0, 0);
    Anim.setKey(s, "bone:upperArmL", 2, 40);
  });
  // Halfway between the keyframes 0 and 40, the arm stands at 20. The item must keep this value
  // without keyframes, because it is saved without animation.
  App.state.time = 1;
  const item = await saveSelected([arm]);
  expect(item).toMatchObject({ name: "Tay", category: "nguoi", skel: true, rigged: false });
  const { comps, anim } = item.payload as CharPayload;
  const saved = comps["MAIN"]!.layers;
  expect([anim, saved.map(({ name }) => name).sort()]).toEqual([false, ["Bộ xương", "Tay"].sort()]);
  const bones = saved.find(({ type }) => type === "skeleton")!;
  expect([(bones.data["rot"] as Record<string, number>)["upperArmL"], bones.keys["bone:upperArmL"]]).toEqual([
    20,
    [],
  ]);
  // Freezing the pose affects the saved copy; the skeleton in the project keeps both of its
  // keyframes.
  expect(s.keys["bone:upperArmL"]!.length).toBe(2);
});

test("a piece of a cut character begins at once, also where its parts play faster, backwards or inside of others", async () => {
  const inner = Project.createComp({ name: "Túi", duration: 10, autoFit: false });
  Project.withComp(inner, () => layer("solid", { name: "Thư" }));
  const body = Project.createComp({ name: "Bé", duration: 10, autoFit: false });
  Project.withComp(body, () => {
    // Ends at 3, before the cut at 4, so the second piece shows only the other four layers.
    const carrier = layer("null", { name: "Neo", dur: 3 });
    layer("solid", { name: "Nhanh", parent: carrier.id, speed: 2, srcOffset: 1 });
    layer("solid", { name: "Ngược", reverse: true, srcOffset: 2 });
    layer("comp", { name: "Túi", data: { compId: inner } });
    const hand = layer("solid", { name: "Tay" });
    Anim.setKey(hand, "rotation", 5, 40);
    // The keyframes belong to two motions. The first motion ends before the cut.
    for (const [t, mb] of [1, 2, 6].map((t) => [t, t < 3 ? "b1" : "b2"] as const)) {
      Object.assign(Anim.setKey(hand, "opacity", t, 10 * t), { mb, mo: 0 });
    }
  });
  const host = layer("comp", { name: "Bé", data: { compId: body }, mblk: [{ id: "b1" }, { id: "b2" }] });
  const later = App.edit("Cắt", () => Project.split(host, 4)!);
  /** Returns the source time that each visible layer shows at a time of the composition. */
  const shown = (layers: readonly Layer[], t: number) =>
    layers.flatMap((one) => {
      // The source time is the offset plus the elapsed time multiplied by the speed. "Nhanh" shows
      // 1 + 5 × 2 = 11 at time 5.
      const { name, start, dur, srcOffset } = one;
      return t >= start && t < start + dur ? [[name, srcOffset + (t - start) * App.clipSpeed(one)]] : [];
    });
  const [before, after] = [await saveSelected([host]), await saveSelected([later])];
  App.state.time = 0;
  const [first, second] = [insideOf(await CharLib.insert(before)), insideOf(await CharLib.insert(after))];
  // The second piece begins at 4, so its time 1 must look like time 5 of the uncut character.
  expect(shown(second, 1)).toEqual(shown(insideOf(later), 5));
  expect(shown(second, 0)).toHaveLength(4);
  const { keys } = second.find(({ name }) => name === "Tay")!;
  // Keyframes move back by 4: 5 becomes 1 and 6 becomes 2. Of those before the cut, the last one
  // stays at −2, because it determines the opacity at the start of the piece. The one at 1 is
  // gone.
  expect([keys["rotation"]![0]!.t, ...keys["opacity"]!.map(({ t, v }) => [t, v])]).toEqual([
    1,
    [-2, 20],
    [2, 60],
  ]);
  // The first motion ended before the cut, so only the second one belongs to this piece.
  expect(App.MotionBlocks!.all().filter(({ owner }) => second.includes(owner))).toHaveLength(1);
  expect(shown(insideOf(second.find(({ name }) => name === "Túi")!), 5)).toEqual([["Thư", 5]]);
  // A character without animation lasts until the end of the composition, also if only one piece of a cut clip was
  // saved.
  expect([first, second].map((layers) => shown(layers, 9).length)).toEqual([4, 4]);
});

test("switched pictures stay hidden in the copy, and rows go on cutting each other out", async () => {
  // Despite its name, the variable contains the ids of the layers.
  const names = ["A", "B"].map((name) => layer("drawing", { name }).id);
  App.setSelection(names);
  const mouth = (await App.Switch!.fromSelection())!;
  const [cut, window] = [layer("solid", { name: "Hình" }), layer("solid", { name: "Khuôn" })];
  App.edit("Khuôn", () => App.Tracks.setRowMatte(cut.row!, window));
  App.edit("Cắt", () => Project.split(window, 5));
  const twin = App.edit("Nhân đôi", () => Project.duplicate(mouth));
  // The filter picks both pieces of the split window, which share one row. The switch is saved as
  // a duplicate, so its composition differs from the first one.
  const item = await saveSelected([twin, cut, ...App.project.layers.filter(({ name }) => name === "Khuôn")]);
  const host = await CharLib.insert(item);
  const inside = insideOf(host);
  const copy = inside.find(({ type }) => type === "switch")!;
  // The composition of a switch refers back to its layer. The reference must follow the copy's new
  // id.
  expect(Project.getCompData(copy.data.compId)!.comp.swOf).toBe(copy.id);
  const { rows } = Project.getCompData(host!.data.compId)!.comp;
  const matte = inside.find(({ name }) => name === "Khuôn")!;
  // The matte is stored by row, so it has to name the row that the window got in the copy.
  expect(rows![inside.find(({ name }) => name === "Hình")!.row!]!.matte!.row).toBe(matte.row);
});

test("a quick hand renames and stars at once, while others add to the item", async () => {
  const { id } = (await CharLib.saveMedia({ file: file("a.png") }))!;
  const more = () => CharLib._change(id, ({ name }) => ({ name: `${name}!` }));
  // The changes start without waiting for each other and must still apply in order: "Mây", "Mây!",
  // the star, "Mây!!". The empty name at the end changes nothing.
  await Promise.all([CharLib.rename(id, "Mây"), more(), CharLib.setFav(id), more(), CharLib.rename(id, "")]);
  expect(CharLib.get(id)).toMatchObject({ name: "Mây!!", fav: true });
});

test("favourites come first, then the newest; names are found without their accents", async () => {
  // Gives the first item a very early time. Without this, both could be saved within one
  // millisecond and their order would be open.
  vi.spyOn(Date, "now").mockReturnValueOnce(1);
  const [a, b] = [
    await CharLib.saveMedia({ file: file("Đầu tròn.png") }),
    await CharLib.saveMedia({ file: file("b.png") }),
  ];
  const names = () => CharLib.list().map(({ name }) => name);
  expect(names()).toEqual(["b", "Đầu tròn"]);
  await CharLib.setFav(a!.id);
  expect(names()).toEqual(["Đầu tròn", "b"]);
  await CharLib.rename(b!.id, "");
  await CharLib.rename(b!.id, "Sông");
  await CharLib.setFav(a!.id, false);
  // Taking the star away counts as a change too, so this item is now the newest and comes before
  // "Sông".
  expect(names()).toEqual(["Đầu tròn", "Sông"]);
  expect([
    CharLib.nameMatch("Đầu tròn", "dau"),
    CharLib.nameMatch("đường", "DUONG"),
    CharLib.nameMatch("a", "b"),
  ]).toEqual([true, true, false]);
});

test("the same picture is one medium of the project, whatever it is called", async () => {
  const item = (await CharLib.saveMedia({ file: file("cover.final.png") }))!;
  expect(item).toMatchObject({
    name: "cover.final",
    category: "image",
    thumb: expect.stringMatching(/^data:image\/png/),
  });
  // Both insertions run at the same time, so neither can rely on the other having added the medium
  // already. They must still end up with the same one, "m1".
  const both = await Promise.all([CharLib.insert(item), CharLib.insert(item)]);
  expect(Media.list().map(({ name }) => name)).toEqual(["cover.final.png"]);
  expect(both.map((one) => one?.data.mediaId)).toEqual(["m1", "m1"]);
  expect(await CharLib.saveMedia({ file: new File(["?"], "ghi chú.txt") })).toBeNull();
  expect(said().at(-1)).toBe("Chỉ lưu ảnh, âm thanh hoặc video vào thư viện");
});

test("one item that can't be read hides no other, and new ones are stored", async () => {
  const [first, second] = [
    await CharLib.saveMedia({ file: file("a.png") }),
    await CharLib.saveMedia({ file: file("b.png") }),
  ];
  // Kept from before the replacement, so that the mock can still read the other items.
  const { get } = databaseStorage;
  const read = vi.spyOn(databaseStorage, "get").mockImplementation((id) => {
    if (id === first!.id) return Promise.reject(new SyntaxError("Unexpected end of JSON input"));
    return get(id);
  });
  // Storing the item empties its cache, like a change in another window.
  await CharLib._put(first!);
  said();
  expect((await CharLib.refresh()).map(({ id }) => id)).toEqual([second!.id]);
  expect(said()).toEqual([expect.stringMatching(/^1 mục của thư viện bị hỏng/)]);
  expect(await CharLib.saveMedia({ file: file("c.png") })).toMatchObject({ name: "c" });
  // The damage was reported once, by the refresh above. Saving another item doesn't repeat the
  // message.
  expect(said()).toEqual(["Đã lưu “c”"]);
  read.mockRestore();
  // As soon as reading works again, the third item is back. It had been left out of the list, not
  // deleted.
  expect((await CharLib.refresh()).length).toBe(3);
});

test("a library file brings everything back, and a damaged one takes nothing away", async () => {
  const drawing = layer("drawing", { name: "Vẽ" });
  const [song] = [(await CharLib.saveMedia({ file: file("a.png"), fav: true }))!];
  const drawn = await saveSelected([drawing], { category: "khac" });
  let handed: Blob | null = null;
  const download = vi.spyOn(App.util, "download").mockImplementation(async (blob, name) => {
    handed = blob;
    // `exportLib` treats an empty result as a cancelled download and would return null.
    return { via: "download", name };
  });
  expect(await CharLib.exportLib()).toBe(handed);
  expect(download.mock.calls[0]![1]).toMatch(/^thu-vien-\d{4}-\d\d-\d\d\.kivlib$/);
  const zip = await App.Zip.read(handed!);
  const document = JSON.parse(await zip.text("vqlib.json"));
  // The drawing has no file of its own: its content is in the JSON document. The picture is a
  // separate entry, named after the item's id and the key of the file.
  expect(zip.names).toEqual(["vqlib.json", `assets/${song.id}/media`]);
  expect(document).toMatchObject({ format: "VQLib", version: 3, app: App.version });
  for (const { id } of CharLib.list()) await CharLib.remove(id);
  said();
  expect(await CharLib.importFile(new File([handed!], "a.kivlib"))).toBe(2);
  expect(said()).toEqual(["Đã nhập 2 mục vào thư viện"]);
  expect(CharLib.list().map(({ id, fav }) => [id, fav])).toEqual([
    [song.id, true],
    [drawn.id, false],
  ]);
  expect(await CharLib.get(song.id)!.blobs["media"]!.text()).toBe(await picture.text());

  const bytes = new Uint8Array(await handed!.arrayBuffer());
  // In this encoding one byte is one character, so the index in the text is also the position in
  // the file. Adding 8, the length of the search text, leads to the first letter of a name.
  const inDocument = new TextDecoder("latin1").decode(bytes).indexOf('"name":"') + 8;
  const inPicture = zip.entries.get(`assets/${song.id}/media`)!.offset + 60;
  // If the document is damaged, no item in it can be relied on and the library keeps both of its
  // own. A damaged picture affects just its item, and the drawing is imported.
  for (const [at, kept] of [
    [inDocument, 2],
    [inPicture, 1],
  ] as const) {
    const changed = bytes.slice();
    // Changes one bit in a fresh copy. The document can still be parsed, so only the integrity
    // check notices the damage.
    changed[at]! ^= 1;
    expect(await CharLib.importFile(new File([changed], "b.kivlib"))).toBe(2 - kept);
    expect(said()[1]).toBe(`${kept} mục trong tệp "b.kivlib" bị hỏng nên thư viện giữ bản đang có.`);
    expect(await CharLib.get(song.id)!.blobs["media"]!.text()).toBe(await picture.text());
  }

  // With the item gone from the library, there is nothing better to keep, so the damaged one is
  // imported with a warning.
  await CharLib.remove(song.id);
  // Ends the file shortly after the start of the picture's entry. The directory of a zip file is
  // at its end, so it is lost too.
  const cut = bytes.slice(0, zip.entries.get(`assets/${song.id}/media`)!.offset + 60);
  expect(await CharLib.importFile(new File([cut], "c.kivlib"))).toBe(2);
  expect(said().at(-1)).toMatch(/^1 mục trong tệp "c.kivlib" bị hỏng một phần/);
  // Restores the complete picture, which the next step needs as its fallback.
  expect(await CharLib.importFile(new File([bytes], "a.kivlib"))).toBe(2);
  said();

  // `JSON.stringify` leaves out undefined fields, so these items look as if they were written
  // without `kind` and `fav`.
  const foreign = { thumb: "https://example.invalid/a.png", kind: undefined, fav: undefined };
  const items = document.items.map((item: object) => ({ ...item, ...foreign }));
  const png = "https://example.invalid/b.png";
  items[1].payload.comps.MAIN.layers[0].data.png = png;
  // Without a list of assets, `unpack` takes the files of the stored item, so the picture must
  // survive.
  items[0].assets = null;
  // Adds an item without a payload and an empty entry between the two good ones. Both are counted
  // as unusable, and the import goes on to the drawing.
  items.splice(1, 0, { ...items[1], id: "hỏng", payload: null }, null);
  const text = JSON.stringify({ ...document, version: 1, items });
  const damaged = await App.Zip.build([{ name: "vqlib.json", text }]);
  expect(await CharLib.importFile(new File([damaged.blob], "cũ.vqlib"))).toBe(2);
  expect(said()).toEqual([
    "Đã nhập 2 mục vào thư viện",
    '2 mục trong tệp "cũ.vqlib" bị hỏng nên không nhập được.',
  ]);
  const [one, other] = [CharLib.get(song.id)!, CharLib.get(drawn.id)!];
  expect([one.thumb, one.kind, one.fav, one.blobs["media"]!.size]).toEqual([
    "",
    "media",
    false,
    picture.size,
  ]);
  expect(JSON.stringify(other.payload)).not.toContain(png);
  expect(await CharLib.importFile(new File(["?".repeat(30)], "x.kivlib"))).toBe(0);
  expect(said().at(-1)).toMatch(/^Không nhập được thư viện: /);
  download.mockRestore();
});

test("a part comes from a character with its masks, without what a damaged file holds among them", async () => {
  const figure = async () => {
    const { id } = (await addPicture("a.png"))!;
    const parts = ["hong", "than", "dau"].map((name, i) =>
      layer("image", { name, pos: [100, 100 - i * 50], data: { mediaId: id } }),
    );
    App.CharRig!.rig();
    return parts;
  };
  const { id } = await saveSelected(await figure());
  const mask = { id: "mk1", path: [0, 0, 0, 0, 0, 0] };
  const { comps } = CharLib.get(id)!.payload as CharPayload;
  // Changes the stored payload in place, so `swapFrom` meets it under the same id. Only the first
  // mask is valid: the second is null and the third has no path.
  comps["MAIN"]!.layers.find(({ name }) => name === "dau")!.masks = [mask, null, { id: "mk2" }] as never;
  Project.newProject();
  const [, , head] = await figure();
  expect(await CharLib.swapFrom(id, ["dau"])).toEqual({ swapped: ["dau"], skipped: [] });
  // The valid mask also gets the fields it lacked, `mode` and `opacity`.
  expect(head!.masks).toEqual([expect.objectContaining({ ...mask, mode: "add", opacity: 100 })]);
});

test("figures on bones neither get parts of others nor give theirs away", async () => {
  const figure = async (bones: boolean) => {
    Project.newProject();
    const { id } = (await addPicture("a.png"))!;
    const parts = ["hong", "than", "dau"].map((name) => layer("image", { name, data: { mediaId: id } }));
    App.CharRig!.rig();
    if (bones) {
      const s = App.Skeleton!.create();
      App.edit("Gắn", () => App.Skeleton!.attachRigid(parts[2]!, s, "head"));
    }
    App.setSelection([parts[1]!.id]);
    return parts;
  };
  // The second call of `figure` opens a new project, so the first character must be saved before
  // it runs.
  const [plain, boned] = [await saveSelected(await figure(false)), await saveSelected(await figure(true))];
  const own = expect.stringContaining('Nhân vật dùng Bộ xương chưa hỗ trợ "Đổi bộ phận"');
  const theirs = expect.stringMatching(/ trong Thư viện (đều )?dùng Bộ xương/);
  for (const [bones, from, refusal] of [
    [true, plain, own],
    [false, boned, theirs],
  ] as const) {
    await figure(bones);
    said();
    const steps = App.History.undoStack.length;
    expect([await CharLib.swapFrom(from.id, ["dau"]), said()]).toEqual([null, [refusal]]);
    // Leaves only the character on bones in the library, so the dialog has no usable source and
    // must refuse as well.
    if (!bones) await CharLib.remove(plain.id);
    CharLib.swapDialog();
    // The number of undo steps is unchanged, so a refusal leaves no trace in the history.
    expect([said().at(-1), App.History.undoStack.length]).toEqual([refusal, steps]);
  }
});

test("a project file becomes one character; the open project stays as it was", async () => {
  const drawing = layer("drawing", { name: "dau" });
  const stroke = App.Draw.begin(drawing);
  // Fills a square from 0 to 9, so that the pixel at 5, 5 shows later whether the ink has
  // survived.
  stroke.ctx.fillRect(0, 0, 9, 9);
  App.Draw.end(stroke, "Nét");
  for (const name of ["than", "hong"]) layer("solid", { name });
  const item = await addPicture("a.png");
  layer("image", { name: "mũ", data: { mediaId: item!.id } });
  App.CharRig!.rig();
  const { blob } = await App.ProjectFile.buildPackage();
  const plain = JSON.stringify(Project.toJSON());
  Project.newProject();
  said();
  const made = await CharLib.importSvl(new File([blob], "Nhân vật A.kivrel"));
  expect(said()).toEqual(["Đã nhập “Nhân vật A” từ tệp dự án"]);
  expect(made).toMatchObject({
    name: "Nhân vật A",
    rigged: true,
    category: "nguoi",
    parts: ["hong", "than", "dau"],
  });
  const host = await CharLib.insert(made!);
  const copy = insideOf(host);
  const root = copy.find(({ rig }) => rig?.root)!;
  expect(Project.getCompData(host!.data.compId)!.comp.rig).toEqual({ skeleton: "real", rootId: root.id });
  expect([copy.length, Media.list().length, App.project.layers.length]).toEqual([4, 1, 1]);
  // Waits for pending work on the project's files before the pixels of the copied drawing are
  // read.
  await App.ProjectFile.settled();
  const pen = copy.find(({ type }) => type === "drawing")!.rt.canvas!.getContext("2d")!;
  expect(pen.getImageData(5, 5, 1, 1).data[3]).toBe(255);
  // A plain project text contains no media files, so the item is complete except for its `blobs`.
  expect(await CharLib.importSvl(new File([plain], "b.svl"))).toMatchObject({
    name: "b",
    rigged: true,
    blobs: {},
  });
  expect(await CharLib.importSvl(new File(['{"format":"Khác"}'], "c.svl"))).toBeNull();
  expect(said().at(-1)).toBe(
    "Không nhập được tệp .svl vào thư viện: Tệp không phải dự án Kivrel (.kivrel / .svl)",
  );
});

test("files dropped together go to who reads them, and a medium is what is left", async () => {
  const order: string[] = [];
  const kind = {
    id: "t",
    test: ({ name }: File) => /motion/.test(name),
    take: async () => order.push("động tác"),
  };
  const remove = CharLib.fileKinds.add(kind);
  const spies = (["importFile", "importSvl", "saveFiles"] as const).map((name) =>
    vi.spyOn(CharLib, name).mockImplementation((async () => order.push(name)) as never),
  );
  const names = ["a.png", "walk-motion.json", "b.svl", "c.vqlib", "d.png"];
  // Empty files are enough, because the names alone decide here who gets which file.
  await CharLib.importLibFiles(names.map((name) => new File([], name)));
  // The order follows the readers, not the dropped files. The two pictures, first and last in the
  // list, go together into a single call of `saveFiles`.
  expect(order).toEqual(["importFile", "importSvl", "động tác", "saveFiles"]);
  for (const spy of spies) spy.mockRestore();
  remove();
});
