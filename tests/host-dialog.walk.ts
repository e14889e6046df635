/*
 * Operates the window's built-in file dialog with real key presses and compares the answers that
 * svlNative gives the page. One program on one virtual screen serves all tests, and the files
 * created at the start are what the dialog lists. Each question follows the same path: page code
 * opens the dialog and keeps its answer in a global, the test presses keys once the focus has
 * moved, then polls that global. For this to work, the focus must be on the body, or on a known
 * field, before a dialog opens.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { findPathDialogs } from "../main/window/dialogs";
import { HostDriver, startScreen, until } from "./host-driver";

// The window shows its own file dialog only on systems without a program for file dialogs.
describe.runIf(process.platform === "linux" && !findPathDialogs())(
  "the window's own file dialog, where the system has none",
  () => {
    let screen: Awaited<ReturnType<typeof startScreen>>;
    let app: HostDriver;

    beforeAll(async () => {
      screen = await startScreen();
      // Without zenity in the program's own bin folder, the host finds no dialog program there and
      // has to show its own.
      app = new HostDriver(screen.display, { zenity: false });
      mkdirSync(join(app.home, "Phim/Cảnh"), { recursive: true });
      // The file c.txt doesn't match the filter for kivrel files used below, so it must not get
      // between the two projects.
      for (const name of ["a.kivrel", "b.kivrel", "c.txt"]) writeFileSync(join(app.home, "Phim", name), name);
      app.start();
      await app.window("^Kivrel — Phim$");
      await app.run(`globalThis.keys = []; addEventListener("keydown", ({ key }) => keys.push(key))`);
    });

    afterAll(async () => {
      await app?.close();
      screen?.close();
    });

    const filters = [{ name: "Dự án", extensions: ["kivrel"] }];
    /** Opens a dialog, presses the keys and returns the dialog's answer. */
    async function ask(member: string, options: object, ...keys: string[]): Promise<unknown> {
      // The promise is neither awaited nor returned, so run comes back while the dialog is still
      // open. Waiting for it here would block the test before it could press a key.
      await app.run(
        `globalThis.answer = null; svlNative.${member}(${JSON.stringify(options)}).then((a) => { answer = a })`,
      );
      // An open dialog takes the focus from the body. Keys pressed before that moment would go to
      // the page.
      await until(() => app.run("return document.activeElement !== document.body"));
      for (const key of keys) await app.key(key);
      return until(() => app.run("return globalThis.answer"));
    }
    const saved = (name: string) => ({ canceled: false, filePath: join(app.home, "Phim", name) });

    it("saves under a new name, asks before a file is replaced, and takes Escape for a no", async () => {
      const defaultPath = join(app.home, "Phim/mới.kivrel");
      expect(await ask("saveDialog", { defaultPath, filters }, "Return")).toEqual(saved("mới.kivrel"));
      // Selects the first file in the dialog's list, which stands after a folder. The dialog asks for confirmation
      // before it replaces this file.
      const selectFirstFile = ["Down", "Down", "Return"];
      // Return doesn't confirm the replacement: with Return and Escape after the choice, the
      // answer is a cancelled dialog. The next call differs only in pressing Tab before Return,
      // and gets the path of a.kivrel.
      expect(
        await ask("saveDialog", { defaultPath, filters }, ...selectFirstFile, "Return", "Escape"),
      ).toEqual({
        canceled: true,
        filePath: null,
      });
      expect(await ask("saveDialog", { defaultPath, filters }, ...selectFirstFile, "Tab", "Return")).toEqual(
        saved("a.kivrel"),
      );
    });

    it("opens files, several at once, and goes into folders", async () => {
      const options = {
        defaultPath: join(app.home, "Phim"),
        filters,
        properties: ["openFile", "multiSelections"],
      };
      const files = ["a.kivrel", "b.kivrel"].map((name) => join(app.home, "Phim", name));
      // The letter leads to a.kivrel and shift+Down extends the choice to b.kivrel, so a single
      // Return answers with both paths.
      expect(await ask("openDialog", options, "a", "shift+Down", "Return")).toEqual({
        canceled: false,
        filePaths: files,
      });
      const folder = { defaultPath: join(app.home, "Phim"), properties: ["openDirectory"] };
      // In folder mode one step down reaches "Cảnh", and Return answers with that folder.
      expect(await ask("openDialog", folder, "Down", "Return")).toEqual({
        canceled: false,
        filePaths: [join(app.home, "Phim/Cảnh")],
      });
    });

    it("gives the field that was in use its letters back", async () => {
      await app.run(
        `globalThis.box = document.body.appendChild(document.createElement("input")); box.focus()`,
      );
      // Escape cancels the dialog and Return accepts it. The focus must come back to the field in
      // both cases.
      for (const key of ["Escape", "Return"]) {
        // The field is emptied in each round, because the check below compares its whole text.
        // Without this, the second round would end with "tutu".
        await app.run(
          `box.value = ""; answer = null; svlNative.saveDialog({ defaultPath: "${key}" }).then((a) => { answer = a })`,
        );
        await until(() => app.run("return document.activeElement !== box"));
        await app.key(key);
        await until(() => app.run("return answer"));
        app.xdotool("type", "tu");
        await until(() => app.run("return box.value === 'tu'"));
      }
      // The next test needs the focus back on the body and an empty list of keys, but the letters
      // typed into the field were recorded.
      await app.run("box.remove(); keys.length = 0");
    });

    it("lets no code of the page see or press anything", async () => {
      expect(await app.run("return [typeof kivrelFiles, keys]")).toEqual(["undefined", []]);
      await app.run(
        `globalThis.answer = null; svlNative.saveDialog({ defaultPath: "x" }).then((a) => { answer = a })`,
      );
      await until(() => app.run("return document.activeElement !== document.body"));
      // Enter events made by a script are sent to the dialog's host element, the window and the
      // document, and the element is clicked. The answer must still be null afterwards. The null
      // shadowRoot shows that page code can't reach the dialog's contents through its host
      // element.
      const tried = await app.run(`
      const host = document.activeElement;
      for (const target of [host, window, document]) for (const type of ["keydown", "keyup"])
        target.dispatchEvent(new KeyboardEvent(type, { key: "Enter", bubbles: true, composed: true }));
      host.click();
      return [host.shadowRoot, answer]`);
      expect(tried).toEqual([null, null]);
      // A real key still ends the dialog, so it was open and working while the script's events had
      // no effect.
      await app.key("Escape");
      await until(() => app.run("return answer?.canceled"));
    });
  },
);
