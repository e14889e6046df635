/*
 * Checks which layer stores a motion after the clip that stored it is deleted, cut, pasted,
 * pointed at another composition or nested deeper. `beforeEach` leaves a waving character in its
 * own composition and one clip, `host`, that shows it and stores the motion. The helpers make
 * their changes as named edits, since motions are handed over when an edit is committed.
 * Assertions then look at the owner, the `waits` mark and the strength tracks.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { MotionBlocks, MotionStrength } from "../motion-blocks-api";
import "../auto-rig/refs";
import "../../timeline/layer-clipboard";
import { apply, figure } from "./test-kit";

let host: Layer;

/** Creates a waving character that one clip shows. */
beforeEach(() => {
  Project.newProject();
  const compId = Project.createComp({ name: "An", duration: 10 });
  const who = Project.withComp(compId, () => figure());
  host = clip({ type: "comp", name: "An", dur: 10, data: { compId } });
  App.Tracks.normalizeAll();
  // Passing `host` as `cl` makes the clip, not a layer inside the character's composition, the
  // first owner of the motion.
  apply({ ...who, cl: host }, { motion: "wave", t0: 1 });
});

const remove = (...layers: Layer[]) =>
  App.edit("Xóa", () => Project.removeLayers(layers.map(({ id }) => id)));
const twin = () => App.edit("Nhân đôi", () => Project.duplicate(host));
const cut = () => void App.LayerClip.cut([host]);
const paste = () => App.edit("Dán", () => App.LayerClip.paste()[0]!);
const elsewhere = () => Project.openComp(Project.createComp({ name: "Khác" }));
/**
 * The detour through a JSON string keeps only what a saved project can hold, so a mark such as
 * `waits` must survive in the records themselves.
 */
const load = () => Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
const show = (compId?: string) => App.edit("Thêm", () => Project.addLayer("comp", { compId }));

test("who moves beside its parts leaves its motions to the piece that is left of it, and then to the parts", () => {
  Project.newProject();
  const who = figure();
  App.Tracks.normalize();
  apply(who, { motion: "wave", t0: 1 });
  const [root] = who.layers;
  // No clip shows this character: its parts lie in the open composition, and the root layer stores
  // the motion. Splitting the root gives a second piece that can take over.
  const later = App.edit("Cắt", () => Project.split(root!, 5)!);
  const owners = () => MotionBlocks.all().map(({ owner, blk }) => [owner.id, blk.waits]);
  remove(root!);
  expect(owners()).toEqual([[later.id, undefined]]);
  // With both pieces gone, a remaining part takes the motion. `waits` stays undefined, because the
  // old owner lay in the same composition as the animated layers.
  remove(later);
  expect(owners()).toEqual([[expect.any(String), undefined]]);
  Project.precompose([...App.project.layers]);
  expect(owners()).toHaveLength(1);
});

test("it stays as strong as it was on a clip whose own motions are stronger", () => {
  const copy = twin();
  const { comp, layers } = Project.getCompData(host.data.compId)!;
  const [root, ...parts] = layers;
  const byName = Object.fromEntries([root!, ...parts].map((one) => [one.name, one]));
  apply(
    { compId: comp.id, cl: copy, root: root!, layers, parts: byName, skeleton: "real" },
    { motion: "nod", t0: 6 },
  );
  // The wave lifts the arm from 10 to 160. At 50 % it reaches 10 + 150 × 0.5 = 85, the value
  // expected below.
  App.edit("Nhẹ", () => MotionStrength.set(host, 50));
  const turned = () => Anim.valueRaw(App.findLayer(byName["tay_tren_R"]!.id)!, "rotation", 1.5);
  const before = turned();
  remove(host);
  // The copy is already at full strength, so setting it to 100 % must not bring the inherited wave
  // back to 160.
  App.edit("Như cũ", () => MotionStrength.set(copy, 100));
  expect([MotionBlocks.all().length, turned()]).toEqual([2, before]);
  expect(before).toBe(85);
});

// Each row changes who shows the character and returns the layer that should own the motion
// afterwards. The rows hold functions because `host` is only created shortly before each test.
test.each<[string, () => Layer]>([
  [
    "the copy whose original is deleted",
    () => {
      const copy = twin();
      remove(host);
      return copy;
    },
  ],
  [
    "what was cut out and pasted",
    () => {
      cut();
      return paste();
    },
  ],
  [
    "the first that was pasted, also into another composition",
    () => {
      cut();
      elsewhere();
      const first = paste();
      // The first pasted clip already owns the motion, so a second clip with the same character
      // must not take it away.
      paste();
      return first;
    },
  ],
  [
    "who is shown again long after the last clip went",
    () => {
      const { compId } = host.data;
      remove(host);
      load();
      return show(compId);
    },
  ],
  [
    "the other clip, when one shows something else now",
    () => {
      const copy = twin();
      App.edit("Thay", () => Object.assign(host.data, { compId: Project.createComp() }));
      return copy;
    },
  ],
  [
    "the clip that holds what moves",
    () => {
      Project.openComp(host.data.compId!);
      const arms = App.project.layers.filter(({ name }) => name.startsWith("tay"));
      App.edit("Gom", () => Project.precompose(arms));
      Project.openComp("C1");
      return App.getLayer(host.id)!;
    },
  ],
])("a motion belongs to %s, and goes as a whole", (_, change) => {
  // The motion and its track count are read before the change, because `host` may no longer store
  // them afterwards.
  const { blk } = MotionBlocks.all()[0]!;
  const tracks = host.mstr!.tr!.length;
  const owner = change();
  const owners = MotionBlocks.all().map((one) => [one.owner.id, one.blk.id, one.blk.waits]);
  expect(owners).toEqual([[owner.id, blk.id, undefined]]);
  expect(MotionBlocks.forRow(owner)).toHaveLength(1);
  expect(owner.mstr!.tr).toHaveLength(tracks);
  // Only the count is checked here: a row can consist of several edits, and undoing the last one
  // may leave the motion with yet another layer.
  History.undo();
  expect(MotionBlocks.all()).toHaveLength(1);
  History.redo();
  expect(MotionBlocks.all().map((one) => one.owner.id)).toEqual([owner.id]);
  App.edit("Dời", () => MotionBlocks.shift(blk.id, 1));
  // The wave began at 1 and is moved by 1, so its first keyframe must be at 2.
  expect(Math.min(...MotionBlocks.keysOf(blk.id).map(({ k }) => k.t))).toBe(2);
  App.edit("Xóa", () => MotionBlocks.remove(blk.id));
  expect(MotionBlocks.index()).toEqual({});
});
