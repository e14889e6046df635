import { expect, test } from "vitest";
import { App } from "../../core/app";
import { currentDestination } from "../../model/moment";
import { clip } from "../../model/test-kit";
import "./edit";
import { pickKeys } from "./targets";

test("layers duplicated together are selected together and follow each other, not the originals", () => {
  App.Project.newProject();
  const outside = clip({ name: "ngoài" });
  const parent = clip({ name: "mẹ", parent: outside.id });
  const child = clip({ name: "con", parent: parent.id, matte: { src: parent.id, mode: "alpha" } });
  App.setSelection([child.id, parent.id]);
  App.runCommand("edit.duplicate");
  const [childCopy, parentCopy] = App.getSelectedLayers();
  expect(App.state.selection).toHaveLength(2);
  expect(childCopy).toMatchObject({ parent: parentCopy!.id, matte: { src: parentCopy!.id } });
  expect(parentCopy!.parent).toBe(outside.id);
  expect(child.parent).toBe(parent.id);
});

test("keyframes stay selected while an import ends in another composition, but not when that is opened", () => {
  const { Anim, Project, state } = App;
  Project.newProject();
  const imported = currentDestination();
  Project.openComp(Project.createComp());
  const layer = clip();
  Anim.setKey(layer, "opacity", 0, 50);
  const ids = layer.keys.opacity!.map(({ id }) => id);
  pickKeys(ids);
  imported.edit("Thêm", () => Project.setComp({ width: 640 }));
  expect(state.selectedKeys).toEqual(ids);
  Project.openComp(imported.compId);
  expect(state.selectedKeys).toEqual([]);
});
