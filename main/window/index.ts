/*
 * Brings up a browser next to a server for the editor's files, and returns the functions that
 * drive both. `startDesktop` listens first, then has a browser chosen and hands its pipe and
 * session to `openWindow`. The functions returned there share `editor` and `handlers`, which stay
 * undefined until `open` is called, so `open` must come before `openScreen` and `openSmall`. The
 * browser is stopped when its first window is gone, and the server is closed when the browser has
 * ended.
 */
import type { Desktop, HostWindow, PageHandlers } from "./api";
import { chooseBrowser, type Started } from "./choose";
import { findPathDialogs, type PathDialogs, TITLES } from "./dialogs";
import type { OwnDialog } from "./files/ask";
import type { PageConfig } from "./page/config";
import type { Pipe } from "./pipe";
import { Placement } from "./placement";
import { EditorServer } from "./server";
import { openLink } from "./system";
import { BrowserWindow } from "./window";
import { Windows } from "./windows";

/**
 * Tells whether the browser has a command for opening its developer tools; older browsers don't. The call names a
 * window that doesn't exist, so browsers with the command complain about the window instead.
 */
async function hasDevtools(pipe: Pipe): Promise<boolean> {
  const reason = await pipe.send("Target.openDevTools", { targetId: "none" }).then(
    () => "",
    (error: Error) => error.message,
  );
  // Only this one complaint counts as a missing command. Success gives an empty reason and
  // therefore true, and so does an error with any other text.
  return !reason.includes("wasn't found");
}

async function about(pipe: Pipe): Promise<{ engine: string; gpu: Record<string, string> }> {
  const { product } = await pipe.send<{ product: string }>("Browser.getVersion");
  const info = await pipe.send<{ gpu: { featureStatus?: Record<string, string> } }>("SystemInfo.getInfo");
  return { engine: product, gpu: info.gpu.featureStatus ?? {} };
}

/**
 * Returns the functions for choosing files. They show the system's dialogs, or the host's own dialog in the page if
 * the system's dialogs can't be started.
 */
function choosers(): Pick<Desktop, "chooseSavePath" | "chooseFolder" | "chooseFiles"> {
  // Shared by the three functions below: once a system dialog has failed in one of them, the other
  // two go straight to the host's own dialog as well.
  let system = findPathDialogs();
  const ask = async <T>(
    asking: HostWindow,
    start: (dialogs: PathDialogs, window: BrowserWindow) => Promise<T>,
    own: (dialog: OwnDialog) => Promise<T>,
  ): Promise<T> => {
    const window = asking as BrowserWindow;
    if (!system) return own(window.files);
    try {
      // Without `await`, a rejection would bypass the `catch` block, and the host's own dialog
      // would not take over.
      return await start(system, window);
    } catch (error) {
      console.warn((error as Error).message);
      system = undefined;
      return own(window.files);
    }
  };
  // For dialogs with a single result: an empty list becomes null.
  const first = async (paths: Promise<string[]>) => (await paths)[0] ?? null;
  return {
    chooseSavePath: (asking, choice) =>
      ask(
        asking,
        (dialogs, window) =>
          window.systemDialog.show(TITLES.save, (ended) => dialogs.save({ ...choice, ended })),
        (own) => first(own.ask("save", choice)),
      ),
    chooseFolder: (asking, choice) =>
      ask(
        asking,
        (dialogs, window) =>
          window.systemDialog.show(TITLES.folder, (ended) => dialogs.folder({ ...choice, ended })),
        (own) => first(own.ask("folder", choice)),
      ),
    // `open` can be missing from the system's dialogs. The browser window then chooses the files
    // itself, while saving and choosing folders still use the system's dialogs.
    chooseFiles: (asking, choice, multiple) =>
      ask(
        asking,
        ({ open }, window) =>
          open
            ? window.systemDialog.show(TITLES.open, (ended) => open({ ...choice, ended }, multiple))
            : window.chooseFiles(choice, multiple),
        (own) => own.ask(multiple ? "open-many" : "open", choice),
      ),
  };
}

/** Starts the browser with a blank window. `open` of the result loads the editor into this window. */
export async function startDesktop(dataFolder: string, editorFolder: string): Promise<Desktop> {
  const server = new EditorServer(editorFolder);
  await server.listen();
  try {
    // `await` keeps a failure of `openWindow` inside the `try`, so that the server is closed in
    // that case too.
    return await openWindow(server, await chooseBrowser(dataFolder, server));
  } catch (error) {
    server.close();
    throw error;
  }
}

async function openWindow(server: EditorServer, { browser, session }: Started): Promise<Desktop> {
  const { pipe } = browser;
  const absent: PageConfig["absent"] = (await hasDevtools(pipe)) ? [] : ["devtools"];
  const windows = new Windows(pipe);
  const gone = windows.addOwn(session.targetId);
  void gone.then(() => browser.stop());
  await windows.watch();
  let editor: BrowserWindow | undefined;
  let handlers: PageHandlers | undefined;
  return {
    ...choosers(),
    open: async (page) => {
      // Kept for `openScreen`, whose windows get the same handlers as the editor.
      handlers = page;
      editor = new BrowserWindow("editor", session, gone, page, absent);
      await editor.open(server);
      // If this fails, the files are read from the disk when they are needed.
      void server.keepFiles().catch(() => {});
    },
    openScreen: async (kind, place) => {
      if (!editor || !handlers) throw new Error("Cửa sổ Kivrel chưa mở");
      const { session: own, closed } = await windows.claim(() => editor!.openPopup(place));
      const window = new BrowserWindow(kind, own, closed, handlers, absent);
      await Promise.all([window.fillScreen(), window.open(server)]);
      return window;
    },
    openSmall: async (place) => {
      if (!editor) throw new Error("Cửa sổ Kivrel chưa mở");
      const { session: own } = await windows.claim(editor.openOwn);
      await new Placement(own).set(place);
    },
    openLink,
    expectBytes: (take) => server.expect(take),
    about: () => about(pipe),
    leave: async () => {
      // Settling needs the page, so it has to finish before the browser is stopped. The result
      // isn't used here.
      await editor?.settle();
      await browser.stop();
    },
    closing: Promise.race([gone, browser.ended]),
    closed: browser.ended.then(() => server.close()),
  };
}
