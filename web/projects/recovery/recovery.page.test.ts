import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { leaveSteps } from "../../shell/leave";
import { addMedium, choose, clipFile, files, folder, fresh, onDisk, said } from "../file/test-kit";
import "../store";
import ".";
import { AutoSave } from "./api";

const { Project, ProjectFile } = App;
const press = (label: string) =>
  [...document.querySelectorAll<HTMLElement>(".dlg .btn")]
    .find((button) => button.textContent === label)!
    .click();

// The project library is off in automated browsers. Only the recovery copy protects the work.
beforeEach(async () => {
  await fresh();
  App.Projects.hideHome = vi.fn();
  await AutoSave.clear();
});

test("one write at a time, only of changes, and a lost medium costs nothing else", async () => {
  expect([await AutoSave.write(), await AutoSave.get()]).toEqual([false, null]);
  await addMedium(await onDisk("một.mp4", await clipFile()));
  await addMedium(new File([await clipFile()], "hai.mp4", { type: "video/mp4" }));
  for (const name of await files()) await folder.removeEntry(name);
  Project.addLayer("text");
  expect(await Promise.all([AutoSave.write(), AutoSave.write(true)])).toEqual([true, false]);
  const copy = (await AutoSave.get())!;
  expect(copy).toMatchObject({ name: "Bố cục 1", size: copy.blob.size, version: App.version });

  expect(await AutoSave.checkRecovery({ silent: true })).toMatchObject({ action: "has" });
  Project.newProject();
  const check = AutoSave.checkRecovery();
  await vi.waitFor(() => press("Khôi phục"));
  expect(await check).toEqual({ action: "restore", ok: true });
  expect(App.Media.list().map(({ name, missing }) => [name, Boolean(missing)])).toEqual([
    ["một.mp4", true],
    ["hai.mp4", false],
  ]);
  expect([App.project.layers.length, App.state.dirty]).toEqual([1, true]);
  // The restored project isn't stored anywhere else yet, so the recovery copy must stay.
  expect(await AutoSave.get()).not.toBe(null);
  App.emit("project:saved", { target: null, name: "", revision: App.state.revision });
  await vi.waitFor(async () => expect(await AutoSave.get()).toBe(null));
});

test("when the project file has gone, its media are copied from where they were before", async () => {
  choose("phim.kivrel");
  await addMedium(new File([await clipFile()], "một.mp4", { type: "video/mp4" }));
  expect(await ProjectFile.save()).toBe(true);
  await folder.removeEntry("phim.kivrel");
  App.markDirty();
  await AutoSave.write();
  const { blob } = (await AutoSave.get())!;
  expect((await App.Zip.read(blob)).has("media/m1.mp4")).toBe(true);
});

test("clips on show are not loaded anew for every copy because one lost its file for good", async () => {
  for (const name of ["một.mp4", "hai.mp4"]) {
    const { id } = await addMedium(await onDisk(name, await clipFile()));
    Project.addLayer("video", { mediaId: id });
  }
  await folder.removeEntry("một.mp4");
  Project.reinitAllMedia();
  await vi.waitFor(() => expect(App.project.layers.some(({ rt }) => rt.video?.error)).toBe(true));
  const reload = vi.spyOn(Project, "reinitAllMedia");
  await AutoSave.write(true);
  expect(reload).not.toHaveBeenCalled();
});

test("a copy that can't be opened stays; the user may throw it away", async () => {
  App.markDirty();
  await AutoSave.write();
  said();
  vi.spyOn(ProjectFile, "openFile").mockResolvedValueOnce(false);
  const failed = AutoSave.checkRecovery();
  await vi.waitFor(() => press("Khôi phục"));
  expect([await failed, (await AutoSave.get())?.name]).toEqual([
    { action: "restore", ok: false },
    "Bố cục 1",
  ]);
  const thrown = AutoSave.checkRecovery();
  await vi.waitFor(() => press("Bỏ qua"));
  expect([await thrown, await AutoSave.get()]).toEqual([{ action: "discard" }, null]);
  expect(await AutoSave.checkRecovery()).toEqual({ action: "none" });
});

test("the copy of another window stays when this one has stored its own work", async () => {
  const store = () => App.emit("project:saved", { target: null, name: "", revision: App.state.revision });
  App.markDirty();
  await AutoSave.write();
  const own = (await AutoSave.get())!;
  const get = vi.spyOn(AutoSave, "get").mockResolvedValueOnce({ ...own, at: own.at + 1 });
  const clear = vi.spyOn(AutoSave, "clear");
  store();
  await vi.waitFor(() => expect(get).toHaveBeenCalled());
  expect(clear).not.toHaveBeenCalled();
  store();
  await vi.waitFor(() => expect(clear).toHaveBeenCalled());
});

test("a new project is copied when the page closes, but not if it is empty", () => {
  const write = vi.spyOn(AutoSave, "write").mockResolvedValue(true);
  const close = () => leaveSteps.get("recovery")!.run(new Event("beforeunload") as BeforeUnloadEvent);
  Project.setComp({ width: 100 });
  App.markDirty();
  close();
  expect(write).not.toHaveBeenCalled();
  App.edit("Chữ", () => Project.addLayer("text"));
  close();
  expect(write).toHaveBeenCalledOnce();
  write.mockRestore();
});
