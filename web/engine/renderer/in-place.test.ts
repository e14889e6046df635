/*
 * Tests how points are converted between a composition that is edited in place and the one that
 * hosts it, across two nesting layers. `open` sets the project and the in-place state directly,
 * and the conversions then walk that chain.
 */
import { expect, test, vi } from "vitest";
import "../../core/util";
import "../../model";
import "../renderer";
import { App } from "../../core/app";
import { defaultComp } from "../../model/comp";
import { Inplace } from "../../model/inplace/api";
import { type Fields, layerOf } from "./test-kit";

const nest = (id: string, compId: string, fields: Fields = {}) =>
  layerOf("nest", id, { pos: [0, 0], dur: 10, data: { compId }, ...fields });

/** Opens three compositions of 40 × 20 pixels. C1 shows C2, which shows C3. C3 is edited in place. */
function open(outer: Fields, inner: Fields): void {
  // Both outer compositions have a layer `p`, at different positions, so looking up the parent in
  // the wrong one would change the result.
  const layers = [
    [nest("a", "C2", outer), layerOf("null", "p", { pos: [100, 0], anchor: [0, 0] })],
    [nest("b", "C3", inner), layerOf("null", "p", { pos: [0, 500] })],
    [],
  ];
  const comps = layers.map((list, i) => ({
    comp: { ...defaultComp(), id: `C${i + 1}`, width: 40, height: 20 },
    layers: list,
  }));
  App.project.replace(comps, "C3");
  Inplace.st = { hostId: "C1", chain: ["a", "b"], childId: "C3" };
}

App.registerLayerType({ id: "nest", hostsComp: true });

test("points of the edited composition land where its picture is drawn", () => {
  open({ rotation: 90, parent: "p" }, { scale: [200, 100], pos: [20, 10] });
  const { x, y } = Inplace.toHost(30, 10);
  // Relative to the centre, (30, 10) is (10, 0). Layer b makes it (40, 10), which is (20, 0) from
  // the centre of C2; a turns this to (0, 20), and its parent adds 100 to x.
  expect([x, y].map(Math.round)).toEqual([100, 20]);
  const back = Inplace.toChild(x, y);
  expect([back.x, back.y].map(Math.round)).toEqual([30, 10]);
  expect(App.project.evaluated).toBeNull();
});

test("each layer on the way counts at its own time, and is asked once for each change", () => {
  open({ start: 2 }, { start: 1, srcOffset: 0.5 });
  App.state.time = 3;
  const asked = vi.spyOn(App.Renderer, "worldMatrix");
  for (let i = 0; i < 5; i++) Inplace.toHost(i, i);
  // Going outwards from time 3, b gives 3 - 0.5 + 1 = 3.5, and a adds its start of 2. Five
  // conversions share these two calls.
  expect(asked.mock.calls.map(([layer, t]) => [layer.id, t])).toEqual([
    ["a", 5.5],
    ["b", 3.5],
  ]);
  App.emit("project:changed", {});
  Inplace.toHost(0, 0);
  expect(asked).toHaveBeenCalledTimes(4);
});
