import type { Desktop, HostWindow, PathChoice } from "./api";
import { chooseBrowser } from "./choose";
import { findPathDialogs } from "./dialogs";
import type { PageConfig } from "./page/config";
import type { Pipe } from "./pipe";
import { EditorServer } from "./server";
import { openLink } from "./system";
import { BrowserWindow } from "./window";

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** Older browsers cannot open their developer tools by command. Asked for a window that does not exist, the
 *  others complain about the window. */
async function hasDevtools(pipe: Pipe): Promise<boolean> {
  const reason = await pipe.send("Target.openDevTools", { targetId: "none" }).then(
    () => "",
    (error: Error) => error.message,
  );
  return !reason.includes("wasn't found");
}

/** Only the editor has windows here: whatever the browser opens beside it is closed again. */
async function closeOtherWindows(pipe: Pipe, own: string): Promise<void> {
  const check = ({ targetInfo: { targetId, type, url } }: { targetInfo: TargetInfo }) => {
    if (type !== "page" || targetId === own || url.startsWith("devtools://")) return;
    pipe.send("Target.closeTarget", { targetId }).catch(() => {});
  };
  pipe.on("Target.targetCreated", check);
  await pipe.send("Target.setDiscoverTargets", { discover: true });
}

async function about(pipe: Pipe): Promise<{ engine: string; gpu: Record<string, string> }> {
  const { product } = await pipe.send<{ product: string }>("Browser.getVersion");
  const info = await pipe.send<{ gpu: { featureStatus?: Record<string, string> } }>("SystemInfo.getInfo");
  return { engine: product, gpu: info.gpu.featureStatus ?? {} };
}

/** Starts the browser with a blank window, which `open` fills. */
export async function startDesktop(dataFolder: string, editorFolder: string): Promise<Desktop> {
  const server = new EditorServer(editorFolder);
  await server.listen();
  const { browser, session } = await chooseBrowser(dataFolder, server);
  const { pipe } = browser;
  const dialogs = findPathDialogs();
  const absent: PageConfig["absent"] = [];
  if (!dialogs) absent.push("saveDialog");
  if (!(await hasDevtools(pipe))) absent.push("devtools");

  const gone = new Promise<void>((done) => {
    pipe.on<{ targetId: string }>("Target.targetDestroyed", ({ targetId }) => {
      if (targetId !== session.targetId) return;
      done();
      void browser.stop();
    });
  });
  await closeOtherWindows(pipe, session.targetId);

  const block = (show: (choice: PathChoice) => Promise<string | null>) => {
    return (asking: HostWindow, choice: PathChoice) => (asking as BrowserWindow).blocked(show(choice));
  };
  return {
    ...(dialogs && { chooseSavePath: block(dialogs.save), chooseFolder: block(dialogs.folder) }),
    chooseFiles: async (asking, choice, multiple) => {
      const window = asking as BrowserWindow;
      if (!dialogs?.open) return window.chooseFiles(choice, multiple);
      return window.blocked(dialogs.open(choice, multiple));
    },
    open: (page) => new BrowserWindow(session, page, absent).open(server),
    openLink,
    expectBytes: (take) => server.expect(take),
    about: () => about(pipe),
    closing: Promise.race([gone, browser.ended]),
    closed: browser.ended.then(() => server.close()),
  };
}
