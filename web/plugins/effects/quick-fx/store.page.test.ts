/*
 * Checks that packs survive a restart, replace or join each other by their content, and outlast a
 * database that refuses to write. `restart` loads the modules anew, so what a test sees afterwards
 * comes from storage and not from memory. The last test is about choosing the handler for an
 * imported file.
 */
import "../../../model";
import "../../../engine";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { UI } from "../../../ui/api";
import type { QuickFxApi } from "../quick-fx-api";

const toast = vi.fn();
Object.assign(UI, { toast });
/**
 * Empties the record, so each call returns the messages since the last one.
 */
const said = () => toast.mock.calls.splice(0).map(([text]) => text);
const pack = (packId: string, ...names: string[]) => ({
  format: "SVLEffectPack",
  packId,
  packName: packId,
  effects: names.map((name) => ({ name })),
});

/** Reloads the modules, as a restart does. Data that earlier runs have stored is kept. */
async function restart(): Promise<QuickFxApi> {
  vi.resetModules();
  const { exchanging } = await import("./exchange");
  const { QuickFx } = await import("../quick-fx-api");
  // New modules mean a new `QuickFx` and a new `UI`, so the methods and the toast are assigned
  // again. `paint` does nothing, as no section is built here.
  Object.assign(QuickFx, exchanging, { paint() {} });
  Object.assign((await import("../../../ui/api")).UI, { toast });
  await QuickFx.ready();
  return QuickFx;
}

const names = (fx: QuickFxApi) =>
  fx.currentPacks().map(({ packId, effects }) => `${packId}:${effects.length}`);

beforeEach(async () => {
  vi.restoreAllMocks();
  localStorage.clear();
  const fx = await restart();
  // Clearing `localStorage` leaves the database as it was, so packs from the previous test are
  // removed one by one.
  for (const { packId } of fx.currentPacks()) await fx.removePack(packId);
  said();
});

test("packs stay over a restart, one for each id, and go with their last effect", async () => {
  const fx = await restart();
  await fx.importPack(JSON.stringify(pack("b", "Một", "Hai")));
  await fx.importPack(new File([JSON.stringify(pack("a", "Ba"))], "a.kivfx"));
  // Shares "Hai" with the stored pack, so it replaces that one, drops "Một" and moves to the end.
  await fx.importPack(pack("b", "Hai"));
  expect(said()[2]).toBe('Đã nhập gói "b" (1 hiệu ứng)');
  expect(names(fx)).toEqual(["a:1", "b:1"]);
  const again = await restart();
  expect(names(again)).toEqual(["a:1", "b:1"]);
  await again.removeEffect("b:hai");
  expect(names(await restart())).toEqual(["a:1"]);
});

test("a pack with nothing in common with the stored one of the same id is stored beside it", async () => {
  const fx = await restart();
  // "Hai" has nothing in common with "Một", so it is stored under another id. The second "Hai"
  // must find that pack again rather than make a third.
  for (const name of ["Một", "Hai", "Hai"]) await fx.importPack(pack("b", name));
  await fx.importPacks([pack("b", "Ba")]);
  const all = fx.currentPacks().flatMap(({ effects }) => effects);
  expect(all.map(({ name, packName }) => [name, packName])).toEqual(
    ["Một", "Hai", "Ba"].map((name) => [name, "b"]),
  );
  for (const { packId } of fx.currentPacks()) await fx.removePack(packId);
});

test("what the database refuses comes back from the mirror; when nothing holds it, nobody says it was imported", async () => {
  const fx = await restart();
  await fx.importPack(pack("a", "Một"));
  vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("đầy", "QuotaExceededError");
  });
  await fx.importPack(pack("b", "Hai"));
  // The database refused this change too and still holds "a", so the next start has to prefer the
  // mirror.
  await fx.removePack("a");
  said();
  vi.restoreAllMocks();
  expect(names(await restart())).toEqual(["b:1"]);
  // The database now holds the effects as well, so clearing `localStorage` loses nothing.
  localStorage.clear();
  expect(names(await restart())).toEqual(["b:1"]);

  const full = await restart();
  vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("đầy", "QuotaExceededError");
  });
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("đầy", "QuotaExceededError");
  });
  await full.importPack(pack("c", "Ba"));
  // The single message is the failure; an added message of success would fail this comparison.
  expect(said()).toEqual([expect.stringContaining("Không lưu được gói hiệu ứng")]);
});

test("a pack saved as JSON is known by its content, whatever its name", async () => {
  const handle = vi.fn(async () => null);
  App.registerFileHandler({
    id: "first",
    // Matches the file below by its name, and its `handle` would throw. The second handler's
    // `test` refuses every name, so just the `format` in the content can lead to it.
    test: ({ name }) => name.includes("goi-"),
    handle: async () => {
      throw new Error("nhầm bộ đọc");
    },
  });
  App.registerFileHandler({ id: "second", format: "SVLEffectPack", test: () => false, handle });
  await App.Media._importOne(new File([JSON.stringify(pack("x", "Y"))], "goi-hieu-ung.json"));
  expect(handle).toHaveBeenCalledOnce();
});
