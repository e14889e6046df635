/*
 * Checks in a real project that CharRig turns loose, named layers into one jointed character
 * without moving anything on screen. The bare imports run first for their side effects, because
 * the tests use the parts of App directly. A typical test places layers, records their corners,
 * rigs, and compares the corners again, together with parents, anchors and rig marks. Later tests
 * go on to findChar, applyMotion and swapParts, which build on what rigging has left in the
 * layers. The tests share App's state, so the order of calls within a test matters: selection and
 * current time decide which character and which pieces are found.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../shapes/masks";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import type { Mask } from "../../shapes/masks-api";
import { CharRig, type SwapSource } from "../auto-rig-api";

const { Project, Renderer, Anim } = App;

const toast = vi.fn();
// The mock takes the place of the real toast so that a refused exchange can be checked by its
// message.
App.UI.toast = toast;

// Gives every test its own layers and compositions. The toast mock isn't reset, which is why its
// last call is read and not the number of calls.
beforeEach(() => Project.newProject());

type Place = [x: number, y: number, w: number, h: number];

/** Creates a body part whose picture is centred on a point. The part turns about the picture's centre. */
function part(name: string, [x, y, w, h]: Place, fields: Partial<Layer> = {}): Layer {
  // With `start` 0 and `dur` 10 the parts cover every time up to 3 at which places are compared,
  // and they leave room for the cuts at 5 seconds.
  const layer = Project.addLayer("solid", { select: false, start: 0, dur: 10, index: 0 });
  Object.assign(layer.data, { w, h });
  return Object.assign(layer, { name, pos: [x, y], ...fields });
}

/**
 * The boxes overlap like those of a standing figure: the head covers y 220 to 320, the torso 320
 * to 480 and the hips 470 to 530. The names mix Vietnamese, English and missing accents on
 * purpose, as all of them have to be recognized.
 */
const figure = () => ({
  hips: part("hips", [500, 500, 100, 60]),
  torso: part("Thân", [500, 400, 120, 160]),
  head: part("dau", [500, 270, 100, 100]),
  arm: part("Tay trên trái", [580, 380, 30, 100], { rotation: 20 }),
  hand: part("hand left", [600, 470, 30, 30]),
});

/**
 * Corners show position, size, rotation and mirroring at once. Rounding to hundredths hides the
 * floating-point noise that comes from converting a layer into its parent's coordinates.
 */
const placeOf = (layer: Layer, t = 0) =>
  Renderer.corners(layer, t).map(({ x, y }) => [Math.round(x * 100) / 100, Math.round(y * 100) / 100]);
/**
 * Looks the layers up by id, so the answer comes from the project as it is now and not from an
 * object that was held since before an undo. No parent counts as null, whether the field is null
 * or undefined.
 */
const parentsOf = (...layers: Layer[]) => layers.map(({ id }) => App.getLayer(id)!.parent ?? null);
const anchorOf = (layer: Layer) => {
  const { x, y } = Renderer.anchorWorld(layer, 0);
  return [Math.round(x), Math.round(y)];
};

test("nothing moves; parts hang on the nearest one above and turn where they join, or at their marks", () => {
  // A second layer with a head's name, far from the body and much smaller. Only one layer can be
  // the head, so this one must stay without a rig mark.
  const second = part("Head (2)", [900, 270, 10, 10]);
  const { hips, torso, head, arm, hand } = figure();
  // The centre of this mark, (570, 340), has to become the arm's joint in place of a guessed one.
  // Rigging then hides the mark and notes in `rig.guide` which part it belongs to.
  const mark = part("Nhóm/pivot:tay_tren_L", [570, 340, 8, 8]);
  const other = part("mũ", [500, 200, 20, 20], { parent: head.id });
  const all = [hips, torso, head, arm, hand, other, second];
  App.edit("Khóa", () => {
    Anim.setKey(arm, "pos", 0, [580, 380]);
    Anim.setKey(arm, "pos", 2, [600, 300]);
  });
  // Before rigging, the hand doesn't follow the animated arm. From now on it does, so only its current position is
  // compared.
  const still = all.filter((layer) => layer !== hand);
  const places = () => [placeOf(hand), ...[0, 1, 2].map((t) => still.map((layer) => placeOf(layer, t)))];
  const before = places();
  // Rigging changes anchors and positions, which must not be recorded as keys even while autoKey
  // is on. The empty list of anchor keys below shows that, and the switch itself must still be on
  // afterwards.
  App.state.autoKey = true;
  const report = CharRig.rig();
  expect(App.state.autoKey).toBe(true);
  App.state.autoKey = false;
  expect(places()).toEqual(before);
  expect([head, torso, arm, hand, hips].map(({ parent }) => parent ?? null)).toEqual([
    torso.id,
    hips.id,
    torso.id,
    arm.id,
    null,
  ]);
  // The arm turns at its mark. The torso has no mark, so its joint is guessed: (500, 472) is 8
  // pixels above its lower edge at 480, where it overlaps the hips.
  expect([anchorOf(arm), anchorOf(torso), head.keys["anchor"]]).toEqual([[570, 340], [500, 472], []]);
  expect([mark.visible, mark.rig, second.rig, other.rig]).toEqual([
    false,
    { guide: "tay_tren_L" },
    undefined,
    undefined,
  ]);
  // The height runs from the top of the head at 220 to the bottom of the hips at 530, which is
  // 310. The head is 100 high, and 100 / 310 gives 0.323.
  expect(hips.rig).toMatchObject({ root: true, part: "hong", height: 310, headRatio: 0.323, v: 1 });
  expect(hips.rig!.parts).toMatchObject({ dau: head.id, ban_tay_L: hand.id });
  expect(App.project.comp.rig).toBeUndefined();
  expect(report.ok && CharRig.reportText(report)).toMatch(
    /^Đã rig 5\/18 bộ phận \(Chibi\) • 1 điểm xoay từ lớp pivot • thiếu: toc_sau, toc_truoc, tay_duoi_L, tay_tren_R/,
  );
  // A single undo takes back the whole rig. The one parent that may remain is the head of `other`,
  // which was set before rigging.
  App.History.undo();
  expect(App.project.layers.every(({ rig, parent }) => !rig && (!parent || parent === head.id))).toBe(true);
});

// All frames are equally large here, so joints taken from frames would coincide. The torso is
// painted from y 400 to 600, and its joint at 590 follows from that paint.
test("parts drawn on sheets as large as the picture join where they are painted", () => {
  const sheet = (name: string, [x, y, w, h]: Place) => {
    const layer = Object.assign(Project.addLayer("drawing", { select: false }), { name });
    penOf(layer.rt.canvas!).fillRect(x - w / 2, y - h / 2, w, h);
    return layer;
  };
  const torso = sheet("than", [900, 500, 200, 200]);
  const arm = sheet("tay_tren_L", [1040, 500, 40, 200]);
  sheet("hong", [900, 620, 160, 50]);
  const shin = sheet("dui_L", [940, 700, 50, 100]);
  const mark = sheet("pivot:dui_L", [930, 660, 10, 10]);
  CharRig.rig();
  // The thigh turns at the centre of its mark, (930, 660). The mark's own anchor stays in the
  // middle of the sheet, at (960, 540).
  expect([torso, arm, shin, mark].map(anchorOf)).toEqual([
    [900, 590],
    [1040, 420],
    [930, 660],
    [960, 540],
  ]);
});

test("limbs that are held away from the body turn where they join it", () => {
  const limb = (name: string, from: [number, number], to: [number, number]) => {
    const layer = Object.assign(Project.addLayer("drawing", { select: false }), { name });
    const pen = penOf(layer.rt.canvas!);
    // With round ends, the middle of the limb's rounded tip is exactly the point where the line
    // starts, so the expected joint is known without measuring.
    Object.assign(pen, { lineWidth: 40, lineCap: "round" });
    pen.beginPath();
    pen.moveTo(...from);
    pen.lineTo(...to);
    pen.stroke();
    return layer;
  };
  limb("Thân", [900, 400], [900, 600]);
  // Each entry has the name, the point where the limb joins the body, and its far end. The right
  // forearm runs upwards from (700, 400) to (680, 260), so taking the upper end of a limb as its
  // joint would fail here.
  const joints: [string, [number, number], [number, number]][] = [
    ["Cánh tay trái", [960, 400], [1060, 500]],
    ["Cẳng tay trái", [1060, 500], [1000, 620]],
    ["Cánh tay phải", [840, 400], [700, 400]],
    ["Cẳng tay phải", [700, 400], [680, 260]],
    ["Đùi trái", [930, 620], [930, 760]],
  ];
  const limbs = joints.map(([name, from, to]) => ({ layer: limb(name, from, to), from }));
  CharRig.rig();
  const away = limbs.map(({ layer, from: [x, y] }) => {
    const joint = Renderer.anchorWorld(layer, 0);
    return Math.hypot(joint.x - x, joint.y - y);
  });
  // The largest distance counts, so a single misplaced joint fails the test. The limit of 1.5
  // pixels leaves room for measuring on a pixel grid.
  expect(Math.max(...away)).toBeLessThan(1.5);
});

test("eyes are no face, but go along with it; alone they stand for it", () => {
  figure();
  const eyes = part("Mắt", [500, 260, 60, 10]);
  CharRig.rig();
  expect(eyes.rig).toEqual({ part: "mat" });
  // The undo removes the rig mark from the eyes. The second run then has to decide afresh between
  // the eyes and the face that is added next.
  App.History.undo();
  const face = part("Mặt", [500, 270, 70, 70]);
  const { plan } = CharRig.rig();
  expect([plan.parts.mat!.layer.id, App.getLayer(eyes.id)!.parent]).toEqual([face.id, face.id]);
});

// Both layers of a pair can stand for the same part, and they have the same place and size. Only
// the name can therefore decide between them.
test.each([
  ["Tóc trước", "Tóc", "toc_truoc"],
  ["toc_truoc", "Tóc mái", "toc_truoc"],
  ["Cánh tay phải", "Bắp tay phải", "tay_tren_R"],
  ["ban_chan_trai", "giay_trai", "ban_chan_L"],
] as const)(
  "of two layers, the one with the more exact name is the part: %s, not %s",
  (exact, other, name) => {
    figure();
    for (const own of [other, exact]) part(own, [500, 250, 60, 10]);
    expect(CharRig.rig().plan.parts[name]?.layer.name).toBe(exact);
  },
);

test("a head that is called a face carries what lies on it as well", () => {
  Object.assign(figure().head, { name: "Mặt" });
  const mouth = part("Miệng", [500, 300, 30, 10]);
  const { plan } = CharRig.rig();
  expect(parentsOf(mouth)).toEqual([plan.parts.mat!.layer.id]);
});

test("what lies on a turned, mirrored and hidden head goes along with it; what stays behind is named", () => {
  const back = part("Nền", [500, 500, 1000, 1000]);
  const { torso, head } = figure();
  // The hidden head still has to carry the mouth, and both the turn and the mirroring have to be
  // undone when the mouth's position is converted, or the mouth would jump.
  Object.assign(head, { rotation: 45, flipH: true, visible: false });
  const mouth = part("Miệng/A", [500, 300, 30, 10]);
  const hidden = part("Miệng/O", [500, 300, 20, 20], { visible: false });
  // The moon lies inside the bounding box of the rotated head, but not on the head itself.
  const moon = part("Trăng", [445, 215, 20, 20]);
  // The turned head reaches up to about y 199, and the hat spans 185 to 215. They barely touch, so
  // the hat doesn't lie on the head and is reported as left behind.
  const hat = part("Mũ", [500, 200, 120, 30]);
  const holder = part("Cờ", [900, 300, 10, 90]);
  // The flag lies on the head but already has a parent. Links that were made by hand take
  // precedence, so it stays with its holder.
  const flag = part("Lá cờ", [500, 290, 10, 10], { parent: holder.id });
  const helper = Project.addLayer("null", { pos: [500, 270] });
  const all = [back, mouth, hidden, moon, hat, holder, flag];
  const before = all.map((layer) => placeOf(layer));
  const report = CharRig.rig();
  expect(all.map((layer) => placeOf(layer))).toEqual(before);
  expect(parentsOf(head, mouth, hidden, flag)).toEqual([torso.id, head.id, head.id, holder.id]);
  expect(parentsOf(back, moon, hat, holder, helper)).toEqual(Array(5).fill(null));
  // Four painted layers are left: three are named and the fourth is only counted. The flag isn't
  // among them because it has a parent, nor is the null layer.
  expect(report.ok && CharRig.reportText(report)).toMatch(
    /chưa gắn vào nhân vật: "Cờ", "Mũ", "Trăng" và 1 lớp khác$/,
  );
});

// The head spans x 300 to 700 and y 100 to 500, so it covers the button, the mouth and the ring.
// The button at (500, 440) also lies on the torso and the ring on the hand, and these go before
// the head. Only the mouth lies on the head alone.
test("what lies on a hand or on the body belongs there, also before a head as large as the body", () => {
  const head = part("Đầu", [500, 300, 400, 400]);
  part("Hông", [500, 520, 80, 40]);
  const torso = part("Thân", [500, 440, 100, 110]);
  const button = part("Cúc áo", [500, 440, 10, 10]);
  const mouth = part("Miệng", [500, 340, 60, 20]);
  const hand = part("Bàn tay trái", [600, 200, 60, 60]);
  const ring = part("Nhẫn", [600, 200, 10, 10]);
  CharRig.rig();
  expect(parentsOf(button, mouth, ring)).toEqual([torso.id, head.id, hand.id]);
});

test("on sheets as large as the picture the paint tells what lies on the head; an unpainted head carries nothing", () => {
  // Here `place` gives the upper left corner and the size, not the centre. Without it the sheet
  // stays empty.
  const sheet = (name: string, place?: Place) => {
    const layer = Object.assign(Project.addLayer("drawing", { select: false }), { name });
    if (place) penOf(layer.rt.canvas!).fillRect(...place);
    return layer;
  };
  sheet("than", [800, 400, 200, 200]);
  sheet("hong", [800, 600, 200, 50]);
  const head = sheet("dau", [850, 300, 100, 100]);
  // The head is painted from (850, 300) to (950, 400). The brows lie fully on it and the ear by a
  // third of its width, 10 of 30 pixels, which is enough.
  const [brows, ear] = [sheet("Lông mày", [870, 320, 60, 5]), sheet("Tai", [940, 340, 30, 20])];
  // Of the scarf's 60 rows, 20 lie on the head and 40 on the torso, so the torso gets it. The
  // cloud shares only a corner of 5 by 10 pixels with the head and stays free.
  const [scarf, cloud] = [sheet("Khăn", [850, 380, 100, 60]), sheet("Mây", [945, 280, 60, 30])];
  CharRig.rig();
  expect(parentsOf(brows, ear, cloud)).toEqual([head.id, head.id, null]);
  expect(App.getLayer(scarf.parent)!.name).toBe("than");
  App.History.undo();
  // The painted head gives up its name to an empty sheet. That sheet becomes the head, but nothing
  // can lie on it, so brows and ear stay without a parent.
  App.getLayer(head.id)!.name = "Khác";
  sheet("dau");
  CharRig.rig();
  expect(parentsOf(brows, ear)).toEqual([null, null]);
});

test("what moves already goes on as it did: with a still head, and beside one that it was made to follow by hand", () => {
  const { head } = figure();
  const brows = part("Lông mày", [500, 250, 60, 5]);
  const glasses = part("Kính", [500, 260, 60, 10]);
  Anim.setKey(brows, "pos", 0, [500, 250]);
  Anim.setKey(brows, "pos", 1, [500, 240]);
  const places = (layer: Layer) => [0, 0.5, 1].map((t) => placeOf(layer, t));
  const before = places(brows);
  CharRig.rig();
  // As long as the head stands still, the brows can hang on it and keep their own keys without any
  // change to their movement.
  expect([brows.parent, places(brows)]).toEqual([head.id, before]);
  for (const layer of [brows, glasses]) Project.setParent(layer, null);
  // Now the head turns as well. Hanging the animated brows on it would add the head's turn to
  // their own movement, so they must stay free. The glasses have no keys and are attached.
  Anim.setKey(head, "rotation", 0, 0);
  Anim.setKey(head, "rotation", 1, 20);
  const moving = places(brows);
  CharRig.rig({ keepAnchors: true });
  expect([...parentsOf(brows, glasses), places(brows)]).toEqual([null, head.id, moving]);
});

test("a figure is not cut at the frame of its composition; a street with one in it is", () => {
  const isOpen = (id: string) => Renderer.isOpenFrame(Project.getCompData(id)!);
  const compId = Project.createComp({ width: 600, height: 500 });
  const { head } = Project.withComp(compId, figure);
  const host = Project.addLayer("comp", { compId });
  // Reads the alpha of one pixel 300 above the centre of the composition's layer. The composition
  // is 500 high, so its frame ends 250 above the centre and the pixel lies 50 outside, at y -50
  // inside the composition, where the head is moved to.
  const above = () => {
    const ctx = new OffscreenCanvas(1, 1).getContext("2d") as unknown as CanvasRenderingContext2D;
    ctx.translate(-host.pos[0], 300 - host.pos[1]);
    Renderer.drawLayer(ctx, host, 0);
    return ctx.getImageData(0, 0, 1, 1).data[3];
  };
  head.pos = [300, -50];
  expect([isOpen(compId), above()]).toEqual([false, 0]);
  App.setSelection([host.id]);
  CharRig.rig();
  expect([isOpen(compId), above()]).toEqual([true, 255]);
  // A part that sticks out of the frame must also be clickable there, not just visible.
  expect(Renderer.hitTest(host.pos[0], host.pos[1] - 300, 0)).toBe(host);

  figure();
  App.setSelection([]);
  // The host is left out of the target, so this run rigs only the figure in the main composition,
  // without a composition layer around it.
  CharRig.rig({
    target: { ...CharRig.rigTarget(), layers: App.project.layers.filter((one) => one !== host) },
  });
  const together = App.project.layers.filter((one) => one !== host);
  expect(isOpen(Project.precompose(together)!.data.compId!)).toBe(true);
  // One layer that belongs to no figure is enough for the new composition to be treated as a
  // picture, which is cut at its frame.
  expect(isOpen(Project.precompose([...App.project.layers, part("Tường", [0, 0, 9, 9])])!.data.compId!)).toBe(
    false,
  );
});

test("a character inside a composition is rigged through its layer, and found from there", () => {
  const compId = Project.createComp({ name: "Bé", width: 1000, height: 1000 });
  const { torso, arm } = Project.withComp(compId, figure);
  const host = Project.addLayer("comp", { compId, start: 2 });
  App.state.time = 3;
  App.setSelection([host.id]);
  expect(CharRig.rigTarget()).toMatchObject({ compId, cl: host, name: "Bé" });
  expect(CharRig.rig({ skeleton: "real" }).ok).toBe(true);
  const { rig } = Project.getCompData(compId)!.comp;
  // A composition of its own stores the skeleton and the root in its record. The root is the hips,
  // reached here as the torso's parent.
  expect(rig).toEqual({ skeleton: "real", rootId: torso.parent });
  const found = CharRig.findChar()!;
  expect([found.compId, found.cl?.id, found.skeleton, found.parts["tay_tren_L"]]).toEqual([
    compId,
    host.id,
    "real",
    arm,
  ]);
  // Rigging works inside the other composition but has to leave the open composition and the time
  // as they were. The layer starts at 2, so time 3 is 1 inside it.
  expect([App.state.time, App.project.openId, CharRig.localTime(found.cl)]).toEqual([3, "C1", 1]);
  App.state.time = 99;
  // Time 99 is past the layer's end, so the result stops at 8 seconds less one frame of 1/30
  // second. Without a layer the time is passed through unchanged.
  expect([CharRig.localTime(host), CharRig.localTime(null)]).toEqual([8 - 1 / 30, 99]);
});

test("rigging again keeps the joints that were moved by hand, when asked to", () => {
  const { hips, head } = figure();
  CharRig.rig();
  // Moving the head's anchor by hand stands for a corrected joint. A repeated run keeps it with
  // `keepAnchors`, while a plain run computes the joint anew.
  App.edit("Neo", () => {
    head.anchor = [0, 0];
    head.pos = [0, 0];
  });
  const moved = anchorOf(head);
  CharRig.rig({ keepAnchors: true });
  expect(anchorOf(head)).toEqual(moved);
  CharRig.rig();
  expect(anchorOf(head)).not.toEqual(moved);
  // Selecting any part is enough to find the character: the search arrives at the hips, from which
  // the head hangs by way of the torso.
  App.setSelection([head.id]);
  expect(CharRig.findChar()!.root).toBe(hips);
});

test("too few parts are no character, and a composition is not rigged unasked with only three", () => {
  part("head", [0, 0, 10, 10]);
  part("arm_upper_l", [0, 0, 10, 10]);
  const steps = App.History.undoStack.length;
  // Three parts are the minimum, so two give a plan that isn't usable. The refusal must not leave
  // an undo step behind that does nothing.
  expect(CharRig.rig()).toMatchObject({ ok: false, plan: { count: 2, usable: false } });
  expect([App.History.undoStack.length, CharRig.findChar()]).toEqual([steps, null]);
  part("torso", [0, 0, 10, 10]);
  const compId = Project.createComp();
  Project.withComp(compId, () => {
    for (const name of ["head", "torso", "hips"]) part(name, [0, 0, 10, 10]);
  });
  // Rigging that nobody asked for needs stronger evidence: head, torso and hips would do for
  // `rig()`, but here a fourth part, the hair, has to be added first.
  expect(CharRig.autoRigComp(compId)).toBe(null);
  Project.withComp(compId, () => part("hair", [0, 0, 10, 10]));
  expect(CharRig.autoRigComp(compId)).toMatchObject({ ok: true });
  expect(Project.getCompData(compId)!.comp.rig!.skeleton).toBe("chibi");
});

// Many of these words are also names of body parts; "Chân trái" can be the left leg of a table. In
// the last list only the accents differ: "Giấy" is paper, "giày" a shoe. Each list has more than
// three names, so the number of matches alone can't decide.
test.each([
  ["table", ["Mặt", "Thân", "Chân trái", "Chân phải", "Lọ hoa"]],
  ["chair", ["Lưng", "Thân", "Tay trái", "Tay phải", "Chân trái", "Chân phải"]],
  ["room", ["Than", "Hồng", "Giấy trái", "Giấy phải", "Chăn trái", "Chăn phải", "Cửa"]],
])("a picture of a %s is no character", (_, names) => {
  const compId = Project.createComp();
  Project.withComp(compId, () => {
    for (const name of names) part(name, [0, 0, 10, 10]);
  });
  expect(CharRig.autoRigComp(compId)).toBe(null);
});

test("another character's parts come at the right size, and what is kept stays on its joints", () => {
  const { hips, torso, head, arm, hand } = figure();
  const hat = part("Tóc trước", [500, 215, 80, 30]);
  CharRig.rig({ skeleton: "real" });
  App.edit("Khóa", () => Anim.setKey(head, "rotation", 1, 30));
  const mouth = part("Miệng", [500, 290, 30, 10]);
  Project.setParent(mouth, head);
  const mouthBefore = placeOf(mouth);
  const character = CharRig.findChar()!;
  // Measures the upper and the left edge between corners, so the result is the size on screen
  // including all parents' scales, whatever the rotation.
  const sizeOf = (layer: Layer) => {
    const [a, b, , d] = placeOf(layer) as [number, number][];
    const length = ([x, y]: [number, number], [u, v]: [number, number]) =>
      Math.round(Math.hypot(x - u, y - v));
    return [length(a!, b!), length(a!, d!)];
  };
  const before = [torso, arm, hand, hat].map(sizeOf);
  const joint = anchorOf(head);
  // This character is half as tall. Its head is drawn at half the size, and its hair lies 40 pixels above the neck.
  const source = {
    layers: [
      { id: "L1", parent: null, pos: [0, 0], anchor: [0, 0], scale: [100, 100], rig: { part: "than" } },
      { id: "L2", parent: "L1", pos: [0, -9], anchor: [3, 4], scale: [50, 50], rig: { part: "dau" } },
      {
        id: "L3",
        parent: "L2",
        pos: [7, -40],
        anchor: [0, 0],
        scale: [100, 100],
        rig: { part: "toc_truoc" },
      },
    ] as SwapSource["layers"],
    root: { rig: { height: hips.rig!.height! / 2 } },
    // Only the head has a picture to offer. The hair of the source is known by its position alone
    // and therefore ends up in `skipped`.
    image: (name: string) => (name === "dau" ? { mediaId: "m9" } : null),
  };
  const chibi = { ...source, skeleton: "chibi" as const };
  expect([CharRig.swapParts(character, chibi, ["dau"]), toast.mock.lastCall![0]]).toEqual([
    null,
    "Chỉ đổi được giữa nhân vật CÙNG kiểu khung xương (Người thật)",
  ]);
  // The request "toc" is reported as `toc_truoc`, the hair that this character has. Neither side
  // has "mat", so it appears in neither list.
  expect(CharRig.swapParts(character, source, ["dau", "toc", "mat"])).toEqual({
    swapped: ["dau"],
    skipped: ["toc_truoc"],
  });
  // The source is half as tall, so its head scale of 50 is doubled to 100. The anchor [3, 4]
  // belongs to the new picture and is taken over as it is.
  expect(head).toMatchObject({ type: "image", data: { mediaId: "m9" }, anchor: [3, 4], scale: [100, 100] });
  // The joint stays in place and the rotation key survives, so existing movement goes on with the
  // new head. The hair keeps its own picture but takes its position from the source.
  expect([anchorOf(head), head.keys["rotation"]!.length, hat.pos]).toEqual([joint, 1, [7, -40]]);
  expect([torso, arm, hand, hat].map(sizeOf)).toEqual(before);
  expect(placeOf(mouth)).toEqual(mouthBefore);
  App.History.undo();
  expect(App.getLayer(head.id)).toMatchObject({ type: "solid", name: "dau" });
});

test("a new head has the size and the side of a character that was scaled and mirrored, and an outline of its own", () => {
  const { hips, head } = figure();
  head.masks = [{ id: "mk1", name: "Cũ", path: [] } as unknown as Mask];
  // These keys animate the path of the old mask. They have to go together with the mask, as the
  // new outline has another id.
  head.keys["mask:mk1:path"] = [{ id: "k1", t: 0, v: [] }];
  CharRig.rig({ skeleton: "real" });
  Object.assign(hips, { scale: [50, 50], flipH: true });
  const height = hips.rig!.height!;
  const root = { id: "L1", parent: null, pos: [0, 0], anchor: [0, 0], scale: [-100, 100] };
  const mask = { id: "mk9", name: "Mới", path: [] };
  const source = {
    layers: [
      { ...root, rig: { part: "hong", root: true, height, scale: [1, 1] } },
      { ...root, id: "L2", parent: "L1", scale: [80, 80], masks: [mask], rig: { part: "dau" } },
    ] as unknown as SwapSource["layers"],
    root: { rig: { height, scale: [1, 1] as [number, number] } },
    image: () => ({ mediaId: "m9" }),
  };
  // Both characters have the same height, so the source head's 80 % comes through unchanged. The
  // 50 % and the mirroring of the hips reach the head through its parents and must not enter its
  // own scale a second time.
  CharRig.swapParts(CharRig.findChar()!, source, ["dau"]);
  // The source's hips are mirrored and scaled to 50 %, so the head itself isn't.
  expect([head.scale, head.masks, head.keys["mask:mk1:path"]]).toEqual([[80, 80], [mask], undefined]);
});

test("a character that was cut is one character: rigged, moved and exchanged in all its pieces", () => {
  const { hips, head, torso, arm } = figure();
  // The head is cut before rigging and the other parts after it, so both orders are covered. The
  // later piece must get the same parent, part and joint as the first.
  const late = Project.split(head, 5)!;
  CharRig.rig({ skeleton: "real" });
  expect([late.parent, late.rig, placeOf(late)]).toEqual([torso.id, { part: "dau" }, placeOf(head)]);
  for (const layer of [hips, torso, arm]) Project.split(layer, 5);
  App.setSelection([]);
  App.state.time = 4;
  const character = CharRig.findChar()!;
  expect([character.root, character.parts["dau"]]).toEqual([hips, head]);
  const clips = () => App.project.layers.map(({ id, start, dur }) => [id, start, dur]);
  const before = clips();
  // The nod must put the same keys on both pieces of the head, or the movement would break off at
  // the cut. The pieces themselves keep their start and length.
  CharRig.applyMotion!(character, { motion: "nod", duration: 2 });
  const turns = (layer: Layer) => layer.keys["rotation"]!.map(({ t, v }) => [t, v]);
  expect([clips(), turns(late)]).toEqual([before, turns(head)]);
  expect(turns(head).length).toBeGreaterThan(2);
  App.state.time = 6;
  // At time 6 the first piece has ended, so the later one now stands for the head. An exchange
  // still has to reach both pieces, as the two `mediaId` values show.
  expect(CharRig.findChar()!.parts["dau"]).toBe(late);
  const source = {
    layers: [
      { id: "L1", parent: null, pos: [0, 0], anchor: [0, 0], scale: [100, 100], rig: { part: "dau" } },
    ],
    root: {},
    image: () => ({ mediaId: "m9" }),
  } as unknown as SwapSource;
  expect(CharRig.swapParts(CharRig.findChar()!, source, ["dau"])!.swapped).toEqual(["dau"]);
  expect([head.data.mediaId, late.data.mediaId]).toEqual(["m9", "m9"]);
});

test("a figure whose parts were moved side by side stays one", () => {
  const parts = Object.values(figure());
  App.edit("Khóa", () => {
    for (const layer of parts) {
      const [x, y] = layer.pos as [number, number];
      Anim.setKey(layer, "pos", 0, [x, y]);
      Anim.setKey(layer, "pos", 2, [x + 300, y + 40]);
    }
  });
  const places = () => [0, 0.5, 1, 2, 3].map((t) => parts.map((layer) => placeOf(layer, t)));
  const before = places();
  // The time lies between two keys, so rigging has to cope with parts that are in motion at that
  // moment and not just with positions stored in keys.
  App.state.time = 0.5;
  expect(CharRig.rig().ok).toBe(true);
  expect(places()).toEqual(before);
  App.state.time = 0;
});

test("a figure that was put together and animated by hand goes on moving as before", () => {
  const { hips, torso, head, arm, hand } = figure();
  const links = [
    [torso, hips],
    [head, torso],
    [arm, torso],
    [hand, arm],
  ] as const;
  for (const [layer, parent] of links) Project.setParent(layer, parent);
  App.edit("Khóa", () => {
    for (const [i, layer] of [torso, head, arm].entries()) {
      const [x, y] = layer.pos as [number, number];
      // At 1 second the torso is 40 pixels to the right, the head 60 and the arm 80, and all are
      // back at 2. The positions are read after linking, so the keys are in the parents'
      // coordinates.
      for (const t of [0, 1, 2]) Anim.setKey(layer, "pos", t, [x + (t % 2) * 20 * (i + 2), y]);
    }
  });
  const places = () => [0, 0.5, 1, 2].map((t) => [torso, head, arm, hand].map((layer) => placeOf(layer, t)));
  const before = places();
  expect(CharRig.rig().ok).toBe(true);
  expect(places()).toEqual(before);
});

test("turned, mirrored and animated parts under a carrier stay where they are as well", () => {
  const carrier = part("khung", [300, 200, 50, 50], { rotation: 35, scale: [60, 60], flipH: true });
  const { hips, torso, head, arm, hand } = figure();
  // A negative scale, a mirrored parent and angles beyond a full turn each break a different
  // shortcut in converting between coordinates. The places are recorded only after all of this is
  // set.
  Object.assign(hips, { scale: [-80, 80], rotation: 200 });
  Object.assign(torso, { parent: carrier.id, flipV: true, scale: [130, 130] });
  Object.assign(head, { parent: torso.id, rotation: -400, flipH: true });
  Object.assign(arm, { parent: carrier.id, pos: [40, 50] });
  App.edit("Khóa", () => {
    Anim.setKey(arm, "rotation", 0, 10);
    Anim.setKey(arm, "rotation", 2, 80);
    Anim.setKey(arm, "scale", 1, [70, 70]);
  });
  App.state.time = 1;
  // With a new pivot, the animated arm would move differently before and after the current time.
  const places = () => [hips, torso, head, arm, hand, carrier].map((layer) => placeOf(layer, 1));
  const before = places();
  expect(CharRig.rig().ok).toBe(true);
  expect(places()).toEqual(before);
  // The arm's own keys must survive in full, and keeping it in place at the current time must not
  // add position keys.
  expect([arm.keys["rotation"]!.length, arm.keys["scale"]!.length, arm.keys["pos"]]).toEqual([2, 1, []]);
});
