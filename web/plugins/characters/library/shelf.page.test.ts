/*
 * Tests the library's storage under two difficult conditions: a database left by version 1, and a
 * browser that refuses IndexedDB.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../shell";
import { expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { CharLib } from "../library-api";
import { databaseAt } from "./shelf/database";

test("a library of the first version is complete after it was opened", async () => {
  // A random name ensures that the database is new, so that `onupgradeneeded` runs and fills it.
  const name = `cũ-${crypto.randomUUID()}`;
  const old = indexedDB.open(name, 1);
  old.onupgradeneeded = () => {
    const store = old.result.createObjectStore("items", { keyPath: "id" });
    store.put({ id: "a", category: "audio", payload: {} });
    store.put({ id: "b", category: "nguoi", fav: true, payload: {} });
  };
  await new Promise((resolve) => {
    old.onsuccess = resolve;
  });
  // An open connection of version 1 would block the upgrade to version 2.
  old.result.close();
  const shelf = databaseAt(name);
  expect(await shelf.ids()).toEqual(["a", "b"]);
  expect([await shelf.get("a"), await shelf.get("b")]).toMatchObject([
    { kind: "media", fav: false },
    { kind: "char", fav: true },
  ]);
});

test("where nothing can be stored, the user hears of it once", async () => {
  // Has to be replaced before the library first needs its storage, because that choice is made
  // once and then kept.
  vi.stubGlobal("indexedDB", {
    open() {
      throw new DOMException("Không được phép", "SecurityError");
    },
  });
  await import(".");
  const toast = vi.fn();
  Object.assign(App.UI, { toast, revealPanel() {} });
  for (const name of ["a.png", "b.png"]) await CharLib.saveMedia({ file: new File(["?"], name) });
  // The list has the newest item first, and both are there although nothing could be written to a
  // database.
  expect(CharLib.list().map(({ name }) => name)).toEqual(["b", "a"]);
  expect(toast.mock.calls.map(([text, kind]) => `${kind} ${text}`)).toEqual([
    expect.stringMatching(/^warn Trình duyệt này không cho lưu thư viện/),
    "ok Đã lưu “a”",
    "ok Đã lưu “b”",
  ]);
});
