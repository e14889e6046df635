import { readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import {
  DiskFile,
  DiskFiles,
  type HostWindow,
  type PageHandlers,
  type PathChoice,
  type WindowKind,
  type WindowPlace,
} from "./api";
import { failure } from "./failure";
import { OwnDialog } from "./files/ask";
import { LeaveGuard } from "./leave";
import type { Call, PageConfig, Reply } from "./page/config";
import { Placement } from "./placement";
import { type EditorServer, ORIGIN } from "./server";
import type { Session } from "./session";
import { SystemDialog } from "./system-dialog";

/** The page of each kind of window, as a path in the built web folder. */
const PAGES: Record<WindowKind, string> = {
  editor: "index.html",
  region: "plugins/capture/screen/overlay.html",
};

let readScript = "";

/** Returns the script for the host's pages. It is read only once, because a new version may replace the file. */
function pageScript(): string {
  readScript ||= readFileSync(fileURLToPath(new URL("page.js", import.meta.url)), "utf8");
  return readScript;
}

const BINDING = "kivrelHost";
const RECEIVER = "kivrel.host";
const PAGE_RECEIVER = `globalThis[Symbol.for(${JSON.stringify(RECEIVER)})]`;

/**
 * Permissions of the editor's page; the browser refuses all others. The browser forgets them when it ends, so they
 * are granted at every start.
 */
const PERMISSIONS = [
  "notifications",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "videoCapture",
  "audioCapture",
  "displayCapture",
  "windowManagement",
  "durableStorage",
];

interface Context {
  id: number;
  origin: string;
  auxData: { isDefault: boolean; frameId: string };
}

/**
 * Milliseconds that the page has for saving its work when the system ends the program. Systems give programs about
 * this much time at most.
 */
const SAVE_TIMEOUT_MS = 20_000;
const REPEATED_CRASH_MS = 60_000;
const RELOAD_PAUSE_MS = 2000;

export class BrowserWindow implements HostWindow {
  /** Id of the script context of the current page. Calls from other contexts are ignored. */
  private context: number | undefined;
  private crashedAt = Number.NEGATIVE_INFINITY;
  private readonly leave: LeaveGuard;
  private readonly placement: Placement;
  readonly files: OwnDialog;
  readonly systemDialog: SystemDialog;

  constructor(
    readonly kind: WindowKind,
    private readonly session: Session,
    readonly closed: Promise<void>,
    private readonly page: PageHandlers,
    private readonly absent: PageConfig["absent"],
  ) {
    this.placement = new Placement(session);
    this.files = new OwnDialog(session);
    this.systemDialog = new SystemDialog(session, PAGE_RECEIVER);
    void closed.then(() => this.systemDialog.end());
    this.leave = new LeaveGuard(session, async (question) => {
      await this.systemDialog.end();
      // The user can't answer a question in a hidden window.
      await this.restore();
      return session.evaluate(`${PAGE_RECEIVER}.ask(${JSON.stringify(question)})`);
    });
  }

  /** Loads the window's page. All listeners and restrictions are set up before the page is loaded. */
  async open(server: EditorServer): Promise<void> {
    const { session } = this;
    const frame = session.targetId;
    session.on<{ context: Context }>("Runtime.executionContextCreated", ({ context }) => {
      const { isDefault, frameId } = context.auxData;
      if (isDefault && frameId === frame) this.contextCreated(context);
    });
    session.on<{ payload: string; executionContextId: number }>("Runtime.bindingCalled", (message) => {
      if (message.executionContextId === this.context) void this.answer(message.payload, this.context);
    });
    this.keepOnEditor(frame, server);
    await Promise.all([
      this.kind === "editor" && this.prepareEditor(server),
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: BINDING }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: this.script() }),
      session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
    ]);
    await session.send("Page.navigate", { url: `${ORIGIN}/${PAGES[this.kind]}` });
  }

  /**
   * Sets up what only the editor's window needs: the cookie, the question before closing, the reload after a crash,
   * and the permissions.
   */
  private async prepareEditor(server: EditorServer): Promise<void> {
    const { session } = this;
    const cookie = { ...server.cookie, url: ORIGIN, httpOnly: true, sameSite: "Strict" };
    // Setting the cookie fails only while the window is closing.
    server.giveSecret = () => session.send("Network.setCookie", cookie).catch(() => {});
    this.leave.watch(this.page.leaveQuestion);
    session.on("Inspector.targetCrashed", () => void this.reloadAfterCrash().catch(() => {}));
    await Promise.all([
      this.files.prepare(),
      session.pipe.send("Browser.grantPermissions", { origin: ORIGIN, permissions: PERMISSIONS }),
      session.send("Inspector.enable"),
      // The editor's window has no tabs and no address bar. The browser doesn't apply its switch `--start-maximized`
      // to such windows.
      this.placement.set({ windowState: "maximized" }).catch(() => {}),
    ]);
  }

  send(event: string, payload: unknown): void {
    this.reply({ event, payload }, this.context).catch(() => {});
  }

  /** Opens a small browser window, which `Windows.claim` then has to connect to. */
  async openPopup({ left, top, width, height }: WindowPlace): Promise<void> {
    const features = `popup,left=${left},top=${top},width=${width},height=${height}`;
    const open = `${PAGE_RECEIVER}.open(${JSON.stringify(`${ORIGIN}/boot`)}, ${JSON.stringify(features)})`;
    await this.session.evaluate(open, this.context, true);
  }

  /**
   * Lets the page open its own small window. The browser treats the call as a click of the user and allows the
   * window.
   */
  openOwn = () => this.session.evaluate<void>(`${PAGE_RECEIVER}.openOwn()`, this.context, true);

  fillScreen = () => this.placement.set({ windowState: "fullscreen" });
  focus = () => this.placement.focus();
  hide = () => this.placement.hide();
  restore = () => this.placement.restore();
  toggleFullscreen = () => this.placement.toggleFullscreen();

  get hidden(): boolean {
    return this.placement.hidden;
  }

  async close(): Promise<void> {
    // The window may have closed by itself.
    await this.session.pipe.send("Target.closeTarget", { targetId: this.session.targetId }).catch(() => {});
    await this.closed;
  }

  reload(): Promise<void> {
    return this.leave.reload();
  }

  /** Lets the page save its unsaved changes. Gives up after a time limit, because the page may hang. */
  async settle(): Promise<void> {
    const timeout = pause(SAVE_TIMEOUT_MS, undefined, { ref: false });
    const settled = this.session.evaluate(`${PAGE_RECEIVER}.settle()`, this.context);
    await Promise.race([settled.catch(() => {}), timeout]);
  }

  async toggleDevtools(): Promise<void> {
    const { pipe, targetId } = this.session;
    const { targetInfos } = await pipe.send<{ targetInfos: { targetId: string; url: string }[] }>(
      "Target.getTargets",
      { filter: [{}] },
    );
    const tools = targetInfos.find(({ url }) => url.startsWith("devtools://"));
    if (tools) await pipe.send("Target.closeTarget", { targetId: tools.targetId });
    else await pipe.send("Target.openDevTools", { targetId });
  }

  /**
   * Shows the browser's own Open dialog. The dialog belongs to this window, but the folder in which it opens can't be
   * chosen.
   */
  async chooseFiles({ filters }: PathChoice, multiple: boolean): Promise<string[]> {
    const { session } = this;
    const extensions = filters.flatMap((filter) => filter.extensions).filter((ext) => ext !== "*");
    const accept = extensions.map((ext) => `.${ext}`).join(",");
    const input = await session.handle(`Object.assign(document.createElement("input"), {type: "file"})`);
    const files = await session.apply(input, CHOOSE_FILES, [accept, multiple], true);
    const paths: string[] = [];
    for (let i = 0; ; i++) {
      const file = await session.apply(files, "function (i) { return this[i] }", [i]);
      if (!file) return paths;
      paths.push((await session.send<{ path: string }>("DOM.getFileInfo", { objectId: file })).path);
    }
  }

  private script(): string {
    const { kind, absent } = this;
    const names = { binding: BINDING, receiver: RECEIVER, titlePrefix: "Kivrel — " };
    const config: PageConfig = { kind, origin: ORIGIN, ...names, absent };
    return `(() => { const hostConfig = ${JSON.stringify(config)};\n${pageScript()}\n})()`;
  }

  private contextCreated({ id, origin }: Context): void {
    this.context = origin === ORIGIN ? id : undefined;
    // A system dialog may still be open. The old page, which wanted its answer, no longer exists.
    void this.systemDialog.end();
    this.leave.pageChanged();
    this.page.loaded(this);
  }

  /**
   * Blocks loading documents from other addresses into the window. The script in the page prevents this as well, but
   * a page could get around the script.
   */
  private keepOnEditor(frame: string, server: EditorServer): void {
    type Paused = { requestId: string; frameId: string; request: { url: string } };
    const decide = async ({ requestId, frameId, request }: Paused) => {
      const stays = frameId !== frame || request.url.startsWith(`${ORIGIN}/`);
      if (!stays) return this.session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      await server.giveSecret();
      return this.session.send("Fetch.continueRequest", { requestId });
    };
    this.session.on<Paused>("Fetch.requestPaused", (paused) => void decide(paused).catch(() => {}));
  }

  /**
   * Reloads the page after a crash. If the page crashes twice within a minute, the open project may be the cause, so
   * the editor starts without a project.
   */
  private async reloadAfterCrash(): Promise<void> {
    const again = performance.now() - this.crashedAt < REPEATED_CRASH_MS;
    this.crashedAt = performance.now();
    this.context = undefined;
    await pause(again ? RELOAD_PAUSE_MS : 0);
    await this.session.send("Page.navigate", { url: `${ORIGIN}/index.html${again ? "#project=0" : ""}` });
  }

  private async answer(payload: string, context: number): Promise<void> {
    const { i, m, a } = JSON.parse(payload) as Call;
    let reply: Reply;
    try {
      const v = await this.page.call(this, m, a);
      if (v instanceof DiskFile) return await this.giveFiles({ i }, [v.path], context);
      if (v instanceof DiskFiles)
        return await this.giveFiles({ i, v: Object.keys(v.paths) }, Object.values(v.paths), context);
      reply = { i, v };
    } catch (error) {
      reply = { i, e: failure(error) };
    }
    // The page may have been closed in the meantime.
    await this.reply(reply, context).catch(() => {});
  }

  private async reply(reply: Reply, contextId: number | undefined): Promise<void> {
    if (contextId === undefined) return;
    await this.session.evaluate(`${PAGE_RECEIVER}.receive(${JSON.stringify(reply)})`, contextId);
  }

  private async giveFiles(reply: Reply, files: string[], contextId: number): Promise<void> {
    const { session } = this;
    const make = `Object.assign(document.createElement("input"), {type: "file", multiple: true})`;
    const objectId = await session.handle(make, contextId);
    await session.send("DOM.setFileInputFiles", { files, objectId });
    const give = `function (reply) { ${PAGE_RECEIVER}.receive(reply, [...this.files]) }`;
    await session.apply(objectId, give, [reply]);
  }
}

/** Function that runs in the page: opens the dialog of a file input and returns the chosen files. */
const CHOOSE_FILES = `function (accept, multiple) {
  this.accept = accept;
  this.multiple = multiple;
  return new Promise((done) => {
    this.onchange = () => done([...this.files]);
    this.oncancel = () => done([]);
    this.click();
  });
}`;
