/*
 * Tests file naming, the save dialog and backups through `PWA` and `handOver`, with the real
 * document and database code underneath. The tests share `App`, `Projects` and the backup store,
 * so the setup before each test resets the project, the backups and `App.Touch`. Replaced members
 * of `Projects`, `UI` and `navigator` aren't reset there.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { handOver } from "../../../core/deliveries";
import { fresh, said } from "../../../projects/file/test-kit";
import { Projects } from "../../../projects/store/api";
import { projectStorage } from "../../../projects/store/shelf";
import { UI } from "../../../ui/api";
import ".";
import { PWA } from "../offline-api";
import { BACKUPS, database } from "./store";

const { Project } = App;
// The project library can't store anything here, so changes stay unsaved.
Object.assign(Projects, { enabled: () => false, save: async () => false });
/**
 * The label must match the button's whole text. A missing button makes this throw, so a test can't
 * go on without its click.
 */
const press = (label: string) =>
  [...document.querySelectorAll<HTMLElement>(".dlg .btn")].find((one) => one.textContent === label)!.click();

beforeEach(async () => {
  // Leftover backups would count towards the limit of five and change the lists that are expected
  // below.
  await database.run(BACKUPS, "readwrite", (store) => store.clear());
  await fresh();
  App.Touch = undefined;
});

// "..." loses its leading dots and ends up empty although something was typed, so it becomes
// "tep". Blank input goes through `util.safeName` instead. The limit of 120 characters excludes
// the extension.
test.each([
  ["Phim", "Phim.mp4"],
  ["  a/b  ", "a_b.mp4"],
  ["...", "tep.mp4"],
  ["   ", "du-an.mp4"],
  ["x".repeat(200), `${"x".repeat(120)}.mp4`],
])("the typed name %j gives %s", (typed, name) => expect(PWA.fileName(typed, ".mp4")).toBe(name));

test("on tablets a file asks for its name; closing the dialog is no save, and after the share sheet it is still there", async () => {
  const file = new Blob(["x"]);
  App.Touch = { on: true } as never;
  const given = handOver(file, "Phim.1.kivrel");
  const input = document.querySelector<HTMLInputElement>(".dlg input")!;
  // Only the last extension is split off, so ".1" stays in the editable name.
  expect([input.value, input.nextSibling?.textContent]).toEqual(["Phim.1", ".kivrel"]);
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  expect(await given).toBeNull();

  // The first call fails with the error that browsers give when the user closes the share sheet;
  // the second succeeds.
  const share = vi
    .fn()
    .mockRejectedValueOnce(new DOMException("", "AbortError"))
    .mockResolvedValue(undefined);
  // This must precede `handOver`, because the dialog checks once, on opening, whether files can be
  // shared, and picks the button's label accordingly.
  Object.assign(navigator, { canShare: () => true, share });
  const shared = handOver(file, "Phim.kivrel");
  document.querySelector<HTMLInputElement>(".dlg input")!.value = "Mới";
  press("Lưu vào Tệp / Chia sẻ…");
  await vi.waitFor(() => expect(share).toHaveBeenCalledOnce());
  document.querySelector(".dlg-overlay")!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  // Lets the rejected share settle. Until then the dialog is busy and would ignore the second
  // press.
  await new Promise((next) => setTimeout(next));
  press("Lưu vào Tệp / Chia sẻ…");
  expect(await shared).toEqual({ via: "share", name: "Mới.kivrel" });
  expect(document.querySelector(".dlg")).toBeNull();
});

test("five backups stay; what was open is asked about before one takes its place, and success is told only when true", async () => {
  // Of the reasons 0 to 5, the oldest is dropped and the newest comes first.
  for (let i = 0; i < 6; i++) await PWA.backupAll(`lần ${i}`);
  const all = await PWA.listBackups();
  expect(all.map(({ reason, project }) => [reason, project])).toEqual(
    [5, 4, 3, 2, 1].map((n) => [`lần ${n}`, null]),
  );
  App.edit("Thêm", () => Project.addLayer("solid", { name: "Nền" }));
  const { id } = await PWA.backupAll();
  // This change is in no backup, and `Projects.save` returns false, so restoring has to ask first.
  App.edit("Đổi", () => void (App.project.layers[0]!.name = "Chưa lưu"));
  UI.confirm = vi.fn(async () => false);
  // Discards earlier messages, so that the empty list below concerns only the refused restore.
  said();
  expect([await PWA.restoreBackup(id!), App.project.layers[0]!.name, said()]).toEqual([
    false,
    "Chưa lưu",
    [],
  ]);
  UI.confirm = vi.fn(async () => true);
  expect([await PWA.restoreBackup(id!), App.project.layers[0]!.name, App.state.dirty]).toEqual([
    true,
    "Nền",
    true,
  ]);
  expect(said().at(-1)).toMatch(/^Đã khôi phục bản sao lưu lúc /);
  await expect(PWA.restoreBackup(999)).rejects.toThrow("Không thấy bản sao lưu");
});

test("an automatic backup leaves a long film to the library, and gets it back from there", async () => {
  const piece = new Blob([new Uint8Array(2 ** 20)]);
  // Repeats one piece of 1 MiB to get a film of 130 MiB.
  const file = new File(Array(130).fill(piece), "phim.wav", { type: "audio/wav" });
  const { size, type: mime } = file;
  App.Media.items.set("m1", { id: "m1", name: "phim.wav", kind: "audio", size, duration: 9, file } as never);
  App.edit("Thêm", () => Project.addLayer("text"));
  App.markDirty(false);
  const stored = { media: ["p1|m1"], msize: { "p1|m1": size } } as never;
  const storage = async () => ({ usage: 0, quota: 0, persisted: true });
  // The library is replaced only while the backup is made. Afterwards it is disabled again.
  const before = { ...Projects };
  Object.assign(Projects, { enabled: () => true, current: "p1", get: async () => stored, storage });
  const { id, project } = await PWA.backupAll("Thử", { withStoredFilms: false });
  Object.assign(Projects, before);
  expect(project!.size).toBeLessThan(2 ** 20);
  // The library keeps the film as long as the backup exists.
  expect(await projectStorage.held!(["p1|m1", "p1|m2", "p2|m1"])).toEqual(["p1|m1"]);

  // The film is no longer in memory, so the restore can only get it from `projectStorage.files`.
  await fresh();
  const library = new Map([["p1|m1", { blob: file, asset: "", mime, size }]]);
  vi.spyOn(projectStorage, "files").mockImplementation(
    async (_project, keys) => new Map([...library].filter(([key]) => keys.includes(key))),
  );
  const media = () => App.Media.list().map((item) => [item.missing, item.file?.size]);
  expect(await PWA.restoreBackup(id!, "project")).toBe(true);
  expect([media(), document.querySelector(".dlg")]).toEqual([[[false, size]], null]);

  // Without the film the project still opens, but its media item is marked as missing and the
  // dialog lists it.
  library.clear();
  await fresh();
  expect(await PWA.restoreBackup(id!, "project")).toBe(true);
  expect(media()).toEqual([[true, undefined]]);
  expect(document.querySelector(".dlg .relink-list")!.textContent).toBe("phim.wav");
  // With no backup left, nothing holds the film in the library.
  await database.run(BACKUPS, "readwrite", (store) => store.clear());
  expect(await projectStorage.held!(["p1|m1"])).toEqual([]);
});
