import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import "../../../model/test-kit";
import "../../../model/project/test-kit";
import "../../../engine/renderer";
import "../../../layers/null";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { choosing } from "../../rig/skeleton/figure/active";
import "../../rig/skeleton/figure/carry";
import { Skeleton } from "../../rig/skeleton-api";
import "../../sound/amplitude";
import { errorOf } from "./errors";
import { finalValue } from "./evaluate";
import "./refs";

App.Renderer = Renderer;
Anim.exprEval = finalValue;
Object.assign(Skeleton, choosing, { boneWorld: () => null });

beforeEach(() => Project.newProject());

const edit = <T>(work: () => T): T => App.edit("Sửa", work);
const add = (name: string, fields: Partial<Layer> = {}) =>
  edit(() => Object.assign(Project.addLayer("text", { index: 0, select: false }), { name, ...fields }));
const change = ({ id }: Layer, fields: Partial<Layer>) =>
  edit(() => Object.assign(App.getLayer(id)!, fields));
const remove = (...layers: Layer[]) => edit(() => Project.removeLayers(layers.map(({ id }) => id)));
const reopen = () => Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));

const following = (text: string) => ({ expr: { rotation: { on: true, text } } });
const HEAD = "thisComp.layer('Đầu').rotation";

/** A trunk with a head, and an eye that turns like the head. */
function figure(rotation: number) {
  const trunk = add("Thân");
  const head = add("Đầu", { parent: trunk.id, rotation });
  return { trunk, head, eye: add("Mắt", { parent: trunk.id, ...following(HEAD) }) };
}

const voice = (level: number) =>
  add("Giọng", {
    type: "amplitude",
    data: { fps: 1, values: btoa(String.fromCharCode(level)) } as unknown as Layer["data"],
  });

/** A mouth that moves with the loudness layer that was added last. */
const mouth = () => add("Hàm", following("amplitude() * 100"));

/** The rotations of the layers. "-" stands for one that follows a missing layer. */
const rotations = (...layers: Layer[]) =>
  layers
    .map(({ id }) => {
      const value = Anim.value(App.getLayer(id)!, "rotation", 0);
      return errorOf(id, "rotation") ? "-" : Math.round(Number(value));
    })
    .join(" ");

test.each<[string, () => Layer[], string]>([
  [
    "with hair on it",
    () => {
      const { head, eye } = figure(1);
      add("Tóc", { parent: add("Đầu", { rotation: 7 }).id });
      remove(head);
      return [eye];
    },
    "7",
  ],
  [
    "in the place of the old one, also for a speech balloon that isn't tied to the figure",
    () => {
      const [{ trunk, head }] = [figure(1), figure(2)];
      const balloon = add("Bóng", following("thisComp.layer(5).rotation"));
      expect(rotations(balloon)).toBe("1");
      add("Đầu", { rotation: 7, parent: trunk.id });
      remove(head);
      return [balloon];
    },
    "7",
  ],
  [
    "although the other arm of the figure has the same name",
    () => {
      const trunk = add("Thân");
      const arms = [1, 2].map((rotation) => add("Tay", { rotation, parent: trunk.id }));
      const glove = add("Găng", { parent: trunk.id, ...following("thisComp.layer('Tay').rotation") });
      const better = add("Tay", { rotation: 7 });
      remove(arms[1]!);
      change(better, { parent: trunk.id });
      return [glove];
    },
    "7",
  ],
  [
    "or with the older recording, if the newer one is deleted",
    () => {
      voice(51);
      const [newer, jaw] = [voice(255), mouth()];
      remove(newer);
      return [jaw];
    },
    "20",
  ],
  [
    "with a matte",
    () => {
      const { head, eye } = figure(1);
      add("Mặt nạ", { matte: { src: add("Đầu", { rotation: 7 }).id, mode: "alpha" } });
      remove(head);
      return [eye];
    },
    "7",
  ],
  [
    "on the trunk, instead of one on the neck",
    () => {
      const { trunk, head, eye } = figure(1);
      change(head, { parent: add("Cổ", { parent: trunk.id }).id });
      add("Đầu", { rotation: 7, parent: trunk.id });
      remove(head);
      return [eye];
    },
    "7",
  ],
  [
    "that another part of the figure follows already",
    () => {
      const [{ trunk, head }, old] = [figure(1), voice(255)];
      const jaw = add("Hàm", { parent: head.id, ...following("amplitude('Giọng') * 100") });
      voice(51);
      const belly = add("Bụng", { parent: trunk.id, ...following("amplitude('Giọng') * 10") });
      remove(old);
      return [jaw, belly];
    },
    "20 2",
  ],
  [
    "to which the head nods already, while the jaw hangs on it",
    () => {
      const old = voice(255);
      const head = add("Đầu");
      const jaw = add("Hàm", { parent: head.id, ...following("amplitude('Giọng') * 100") });
      voice(51);
      change(head, following("amplitude('Giọng') * 10"));
      remove(old);
      return [jaw, head];
    },
    "20 2",
  ],
  [
    "or with the older one, if the newer one is deleted",
    () => {
      const { trunk, head } = figure(1);
      const newer = add("Đầu", { parent: trunk.id, rotation: 7 });
      const eye = add("Mắt", { parent: trunk.id, ...following(HEAD) });
      remove(newer);
      expect(rotations(eye)).toBe("1");
      remove(head);
      return [eye];
    },
    "-",
  ],
  [
    "as soon as its neck is tied to the trunk",
    () => {
      const { trunk, head, eye } = figure(1);
      const neck = add("Cổ");
      add("Đầu", { rotation: 7, parent: neck.id });
      remove(head);
      expect(rotations(eye)).toBe("-");
      change(neck, { parent: trunk.id });
      return [eye];
    },
    "7",
  ],
  [
    "on a new trunk",
    () => {
      const { trunk, head, eye } = figure(1);
      const better = add("Thân");
      add("Đầu", { rotation: 7, parent: better.id });
      remove(head);
      remove(trunk);
      change(eye, { parent: better.id });
      return [eye];
    },
    "7",
  ],
  [
    "for each of two figures",
    () => {
      const [one, other] = [figure(1), figure(2)];
      remove(one.head);
      remove(other.head);
      change(add("Đầu", { rotation: 12 }), { parent: other.trunk.id });
      change(add("Đầu", { rotation: 11 }), { parent: one.trunk.id });
      return [one.eye, other.eye];
    },
    "11 12",
  ],
  [
    "that was tied to the figure before it got its name",
    () => {
      const [one, other] = [figure(1), figure(2)];
      remove(one.head);
      remove(other.head);
      change(add("Vẽ", { rotation: 11, parent: one.trunk.id }), { name: "Đầu" });
      return [one.eye, other.eye];
    },
    "11 -",
  ],
  [
    "also if the old one was deleted long ago, and another figure has one",
    () => {
      const [one, other] = [figure(1), figure(2)];
      remove(one.head);
      reopen();
      add("Đầu", { rotation: 7 });
      return [one.eye, other.eye];
    },
    "7 2",
  ],
  [
    "also if the old one was deleted long ago, and no other figure has one",
    () => {
      const { head, eye } = figure(1);
      remove(head);
      reopen();
      add("Đầu", { rotation: 7 });
      return [eye];
    },
    "7",
  ],
  [
    "but not that of another figure that is added",
    () => {
      const { head, eye } = figure(1);
      remove(head);
      edit(() => void figure(2));
      return [eye];
    },
    "-",
  ],
  [
    "but not that of a copied figure",
    () => {
      const [one, other] = [figure(1), figure(2)];
      remove(one.head);
      edit(() => Project.duplicateAll([other.trunk, other.head, other.eye]));
      return [one.eye, other.eye];
    },
    "- 2",
  ],
  [
    "but not a part of another figure's head that is cut",
    () => {
      const [one, other] = [figure(1), figure(2)];
      remove(one.head);
      edit(() => Project.split(App.getLayer(other.head.id)!, 1));
      return [one.eye, other.eye];
    },
    "- 2",
  ],
  [
    "but not one that follows the old one itself",
    () => {
      const photos = [add("Ảnh gốc", { rotation: 1 })];
      for (let i = 1; i < 4; i++) photos.push(add("Ảnh", following("thisComp.layer(2).rotation + 1")));
      remove(photos[1]!);
      edit(() => Project.duplicate(App.getLayer(photos[3]!.id)!));
      return photos.slice(2);
    },
    "- 1",
  ],
  [
    "but not with the head on another figure's trunk, even if the follower hangs on nothing",
    () => {
      const [{ head }] = [figure(1), figure(2)];
      const hat = add("Mũ", {
        expr: { rotation: { on: true, text: HEAD, layers: { 'layer("Đầu")': head.id } } },
      });
      remove(head);
      return [hat];
    },
    "-",
  ],
  [
    "that is the new recording of its voice, although another mouth speaks too",
    () => {
      const [lan, lansMouth] = [voice(255), mouth()];
      const [, minhsMouth] = [voice(128), mouth()];
      voice(51);
      remove(lan);
      return [lansMouth, minhsMouth];
    },
    "20 50",
  ],
  [
    "that is recorded after the old voice was deleted, but not with music that something else follows",
    () => {
      voice(128);
      mouth();
      const [lan, lansMouth] = [voice(255), mouth()];
      remove(lan);
      expect(rotations(lansMouth)).toBe("-");
      voice(51);
      return [lansMouth];
    },
    "20",
  ],
  [
    "for each deleted voice",
    () => {
      const [lan, lansMouth] = [voice(255), mouth()];
      const [minh, minhsMouth] = [voice(128), mouth()];
      remove(minh);
      remove(lan);
      voice(51);
      voice(102);
      return [lansMouth, minhsMouth];
    },
    "40 20",
  ],
])("an expression goes on with a new layer %s", (_, replace, expected) => {
  const layers = replace();
  expect(rotations(...layers)).toBe(expected);
  add("Khác");
  expect(rotations(...layers)).toBe(expected);
  History.undo();
  History.undo();
  History.redo();
  expect(rotations(...layers)).toBe(expected);
});

test.each([false, true])(
  "a new layer doesn't get the name of a deleted one that is followed (saved and opened between: %s)",
  (isReopened) => {
    const [, second] = [1, 2].map(() => edit(() => Project.addLayer("null")));
    const eye = add("Mắt", following("thisComp.layer('Null 2').rotation"));
    remove(second!);
    if (isReopened) reopen();
    const names = edit(() => [1, 2].map(() => Project.addLayer("null", { rotation: 40 }).name));
    expect(names).toEqual(["Null 3", "Null 4"]);
    expect(rotations(eye)).toBe("-");
    History.undo();
    History.undo();
    expect(rotations(eye)).toBe(isReopened ? "-" : "0");
  },
);

test.each<[string, (carrier: Layer) => Partial<Layer>]>([
  ["parents", ({ id }) => ({ parent: id })],
  ["skeletons", ({ id }) => ({ bone: { s: id, b: "head" } })],
])("of two figures with %s, each goes on with its own new head", (_, tiedTo) => {
  const carriers = [1, 2].map(() => add("Người", { type: "skeleton" }));
  const heads = carriers.map((carrier) => add("Đầu", tiedTo(carrier)));
  const eyes = carriers.map((carrier) => add("Mắt", tiedTo(carrier)));
  for (const [i, eye] of eyes.entries())
    change(eye, { expr: { rotation: { on: true, text: HEAD, layers: { 'layer("Đầu")': heads[i]!.id } } } });
  const seen = () => eyes.map(({ id }) => App.getLayer(id)!.expr!.rotation!.layers!['layer("Đầu")']);
  const old = heads.map(({ id }) => id);
  remove(heads[0]!);
  expect(seen()).toEqual(old);
  const better = add("Đầu");
  change(better, tiedTo(carriers[0]!));
  expect(seen()).toEqual([better.id, old[1]]);
  const last = add("Đầu");
  remove(heads[1]!);
  expect(seen()).toEqual([better.id, last.id]);
});

test("a layer that gets back its own head by undo loses the other one", () => {
  const { head, eye } = figure(1);
  remove(head);
  add("Đầu", { rotation: 7 });
  History.undo();
  expect(rotations(eye)).toBe("-");
  History.undo();
  expect(rotations(eye)).toBe("1");
});

test("two figures whose voices are recorded again keep their own ones", () => {
  const record = (name: string, level: number) => change(voice(level), { name });
  const lan = record("Lan", 51);
  const mouthOfLan = mouth();
  const minh = record("Minh", 102);
  const mouthOfMinh = mouth();
  record("Lan", 153);
  record("Minh", 204);
  remove(lan);
  remove(minh);
  expect(rotations(mouthOfLan, mouthOfMinh)).toBe("60 80");
});
