import { expect, test } from "vitest";
import { App } from "../../core/app";
import { clip } from "../../model/test-kit";
import "./edit";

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
