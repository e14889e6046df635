import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { DiskFile, type HostWindow, type PageHandlers, type PathChoice } from "./api";
import { LeaveGuard } from "./leave";
import type { Call, PageConfig, Reply } from "./page/config";
import { type EditorServer, failure, ORIGIN } from "./server";
import type { Session } from "./session";

const BINDING = "kivrelHost";
const RECEIVER = "kivrel.host";
const TO_PAGE = `globalThis[Symbol.for(${JSON.stringify(RECEIVER)})]`;

/** What the page may use; everything else is refused. Lost when the browser ends, so given at every start. */
const PERMISSIONS = [
  "notifications",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "videoCapture",
  "audioCapture",
  "displayCapture",
  // Without it the browser may throw the user's project library away when the disk fills up.
  "durableStorage",
];

interface Context {
  id: number;
  origin: string;
  auxData: { isDefault: boolean; frameId: string };
}

type Bounds = { windowState?: string };

export class BrowserWindow implements HostWindow {
  /** The script context of the page on show; calls from any other are not answered. */
  private context: number | undefined;
  private beforeFullscreen = "maximized";
  private readonly leave: LeaveGuard;

  constructor(
    private readonly session: Session,
    private readonly page: PageHandlers,
    private readonly absent: PageConfig["absent"],
  ) {
    this.leave = new LeaveGuard(session, (question) =>
      session.evaluate(`${TO_PAGE}.ask(${JSON.stringify(question)})`),
    );
  }

  /** Everything that guards the page is in place before the page is opened. */
  async open(server: EditorServer): Promise<void> {
    const { session } = this;
    const { pipe, targetId } = session;
    const frame = targetId;
    session.on<{ context: Context }>("Runtime.executionContextCreated", ({ context }) => {
      const { isDefault, frameId } = context.auxData;
      if (isDefault && frameId === frame) this.begin(context);
    });
    session.on<{ payload: string; executionContextId: number }>("Runtime.bindingCalled", (message) => {
      if (message.executionContextId === this.context) void this.answer(message.payload, this.context);
    });
    this.keepOnEditor(frame);
    this.leave.watch(this.page.leaveQuestion);
    const cookie = { ...server.cookie, url: ORIGIN, httpOnly: true, sameSite: "Strict" };
    await Promise.all([
      pipe.send("Browser.grantPermissions", { origin: ORIGIN, permissions: PERMISSIONS }),
      session.send("Network.setCookie", cookie),
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: BINDING }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: this.script() }),
      session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
    ]);
    await session.send("Page.navigate", { url: `${ORIGIN}/index.html` });
  }

  send(event: string, payload: unknown): void {
    this.reply({ event, payload }, this.context).catch(() => {});
  }

  async focus(): Promise<void> {
    const { windowId, bounds } = await this.bounds();
    if (bounds.windowState === "minimized") await this.setState(windowId, "normal");
    await this.session.send("Page.bringToFront");
  }

  reload(): Promise<void> {
    return this.leave.reload();
  }

  async toggleFullscreen(): Promise<void> {
    const { windowId, bounds } = await this.bounds();
    const state = bounds.windowState ?? "normal";
    if (state === "fullscreen") {
      await this.setState(windowId, "normal");
      if (this.beforeFullscreen === "maximized") await this.setState(windowId, "maximized");
      return;
    }
    this.beforeFullscreen = state;
    // The browser goes to full screen from the normal state only.
    if (state !== "normal") await this.setState(windowId, "normal");
    await this.setState(windowId, "fullscreen");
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

  /** The browser's own Open dialog. It is tied to this window, but starts where the browser likes. */
  async chooseFiles({ filters }: PathChoice, multiple: boolean): Promise<string[]> {
    const { session } = this;
    const extensions = filters.flatMap((filter) => filter.extensions).filter((ext) => ext !== "*");
    const accept = extensions.map((ext) => `.${ext}`).join(",");
    const input = await session.handle(`Object.assign(document.createElement("input"), {type: "file"})`);
    const files = await session.apply(input, CHOOSE, [accept, multiple], true);
    const paths: string[] = [];
    for (let i = 0; ; i++) {
      const file = await session.apply(files, "function (i) { return this[i] }", [i]);
      if (!file) return paths;
      paths.push((await session.send<{ path: string }>("DOM.getFileInfo", { objectId: file })).path);
    }
  }

  /** Nothing reaches the page while the system shows a dialog that is not tied to this window. */
  async blocked<T>(work: Promise<T>): Promise<T> {
    await this.session.send("Input.setIgnoreInputEvents", { ignore: true });
    try {
      return await work;
    } finally {
      await this.session.send("Input.setIgnoreInputEvents", { ignore: false });
    }
  }

  private script(): string {
    const { absent } = this;
    const names = { binding: BINDING, receiver: RECEIVER, titlePrefix: "Kivrel — " };
    const config: PageConfig = { origin: ORIGIN, ...names, absent };
    const source = readFileSync(fileURLToPath(new URL("page.js", import.meta.url)), "utf8");
    return `(() => { const hostConfig = ${JSON.stringify(config)};\n${source}\n})()`;
  }

  private begin({ id, origin }: Context): void {
    this.context = origin === ORIGIN ? id : undefined;
    this.leave.pageChanged();
    this.page.loaded(this);
  }

  /** A second lock behind the script's own: no document from elsewhere is ever loaded into the window. */
  private keepOnEditor(frame: string): void {
    type Paused = { requestId: string; frameId: string; request: { url: string } };
    this.session.on<Paused>("Fetch.requestPaused", ({ requestId, frameId, request }) => {
      const stays = frameId !== frame || request.url.startsWith(`${ORIGIN}/`);
      const answer = stays
        ? this.session.send("Fetch.continueRequest", { requestId })
        : this.session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      answer.catch(() => {});
    });
  }

  private async answer(payload: string, context: number): Promise<void> {
    const { i, m, a } = JSON.parse(payload) as Call;
    let reply: Reply;
    try {
      const v = await this.page.call(this, m, a);
      if (v instanceof DiskFile) return await this.giveFile(i, v.path, context);
      reply = { i, v };
    } catch (error) {
      reply = { i, e: failure(error) };
    }
    // The page may have gone meanwhile.
    await this.reply(reply, context).catch(() => {});
  }

  private async reply(reply: Reply, contextId: number | undefined): Promise<void> {
    if (contextId === undefined) return;
    await this.session.evaluate(`${TO_PAGE}.receive(${JSON.stringify(reply)})`, contextId);
  }

  private async giveFile(i: number, path: string, contextId: number): Promise<void> {
    const { session } = this;
    const make = `Object.assign(document.createElement("input"), {type: "file"})`;
    const objectId = await session.handle(make, contextId);
    await session.send("DOM.setFileInputFiles", { files: [path], objectId });
    await session.apply(objectId, `function (i) { ${TO_PAGE}.receive({i}, this.files[0]) }`, [i]);
  }

  private bounds(): Promise<{ windowId: number; bounds: Bounds }> {
    const { pipe, targetId } = this.session;
    return pipe.send("Browser.getWindowForTarget", { targetId });
  }

  private async setState(windowId: number, windowState: string): Promise<void> {
    await this.session.pipe.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }
}

/** Runs in the page: opens the dialog of a file input and gives its files. */
const CHOOSE = `function (accept, multiple) {
  this.accept = accept;
  this.multiple = multiple;
  return new Promise((done) => {
    this.onchange = () => done([...this.files]);
    this.oncancel = () => done([]);
    this.click();
  });
}`;
