import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import { pieceAt, writeAlong } from "./pieces";
import { Project } from "./project/api";
import { refs } from "./refs";
import { clip } from "./test-kit";
import { Tracks } from "./tracks/api";

interface Naming {
  one?: string;
  many?: string[];
}
const naming = (layer: Layer): Naming => layer.data as Naming;

beforeEach(() => {
  Project.newProject();
  refs.add({
    id: "naming",
    visit(layer, ref) {
      const data = naming(layer);
      if (data.one) data.one = ref("layer", data.one) ?? undefined;
      if (data.many) data.many = data.many.map((id) => ref("layer", id)).filter((id) => id !== null);
    },
    spread(layer, more) {
      const data = naming(layer);
      if (data.many) data.many = data.many.flatMap((id) => [id, more(id)]).filter((id) => id !== undefined);
    },
  });
});

const named = (fields: Partial<Layer> = {}) => clip({ start: 0, dur: 6, row: "R9", ...fields });

test("who names a clip means the piece on show after a cut, wherever it stands, and what is left once one is gone", () => {
  const first = named();
  const owner = clip({ dur: 6, data: { one: first.id, many: [first.id] } as never });
  const second = Project.split(first, 2, { newRow: true })!;
  const third = Project.split(second, 4)!;
  Tracks.moveToNewRow([third], null);
  expect(naming(owner)).toEqual({ one: first.id, many: [first.id, second.id, third.id] });
  const at = (t: number) => pieceAt(App.getLayer(naming(owner).one)!, t).id;
  expect([0, 1.9, 2, 3.9, 4, 99].map(at)).toEqual(
    [first, first, second, second, third, third].map(({ id }) => id),
  );
  Project.removeLayers([first.id]);
  expect([naming(owner).one, at(0), at(4.5)]).toEqual([second.id, second.id, third.id]);
});

test("a copy is a clip of its own; lists that name its source have it too, unless they were copied along", () => {
  const source = named();
  const owner = clip({ dur: 6, data: { many: [source.id] } as never });
  Project.split(source, 2);
  const [copy] = Project.duplicateAll([source]) as [Layer];
  expect([pieceAt(copy, 5), naming(owner).many]).toEqual([copy, expect.arrayContaining([copy.id])]);
  const [other, both] = Project.duplicateAll([source, owner]) as [Layer, Layer];
  expect(naming(owner).many).not.toContain(other.id);
  expect(naming(both).many).toContain(other.id);
});

test("after an edit, a layer names the piece that is on show when it begins; both can then be copied together", () => {
  const carrier = named();
  const links = () => ({ parent: carrier.id, matte: { src: carrier.id, mode: "alpha" } });
  const [early, late] = [clip({ start: 0, dur: 6, ...links() }), clip({ start: 4, dur: 2, ...links() })];
  const namedBy = ({ parent, matte }: Layer) => [parent, matte?.src];
  const second = App.edit("Cắt", () => Project.split(carrier, 3))!;
  expect(namedBy(early)).toEqual([carrier.id, carrier.id]);
  expect(namedBy(late)).toEqual([second.id, second.id]);
  const copies = App.edit("Nhân đôi", () => Project.duplicateAll([second, late]));
  expect(namedBy(copies[1]!)).toEqual([copies[0]!.id, copies[0]!.id]);
  App.edit("Dời", () => Object.assign(late, { start: 1 }));
  expect(namedBy(late)).toEqual([carrier.id, carrier.id]);
});

test("an animation is written to every piece that is on show during it, or else to the nearest one", () => {
  const first = named();
  const second = Project.split(first, 2)!;
  const third = Project.split(second, 4)!;
  const written = (from: number, to: number) => writeAlong(third, from, to, ({ id }) => id);
  expect(written(1, 3)).toEqual([first.id, second.id]);
  expect(written(2, 4)).toEqual([second.id]);
  expect(written(8, 9)).toEqual([third.id]);
});
