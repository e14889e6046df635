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

/** The page of each kind of window, as the build leaves it. */
const PAGES: Record<WindowKind, string> = {
  editor: "index.html",
  region: "plugins/capture/screen/overlay.html",
};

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
  "windowManagement",
  "durableStorage",
];

interface Context {
  id: number;
  origin: string;
  auxData: { isDefault: boolean; frameId: string };
}

/** What systems give a program that they end, as far as they give it any. */
const SETTLE_LIMIT = 20_000;
const CRASHES_APART = 60_000;
const CRASH_PAUSE = 2000;

export class BrowserWindow implements HostWindow {
  /** The script context of the page on show; calls from any other are not answered. */
  private context: number | undefined;
  private crashedAt = 0;
  private readonly leave: LeaveGuard;
  private readonly placement: Placement;
  readonly files: OwnDialog;

  constructor(
    readonly kind: WindowKind,
    private readonly session: Session,
    readonly closed: Promise<void>,
    private readonly page: PageHandlers,
    private readonly absent: PageConfig["absent"],
  ) {
    this.placement = new Placement(session);
    this.files = new OwnDialog(session);
    this.leave = new LeaveGuard(session, async (question) => {
      // Nobody could answer in a window that is out of sight.
      await this.restore();
      return session.evaluate(`${TO_PAGE}.ask(${JSON.stringify(question)})`);
    });
  }

  /** Everything that guards the page is in place before the page is opened. */
  async open(server: EditorServer): Promise<void> {
    const { session } = this;
    const frame = session.targetId;
    session.on<{ context: Context }>("Runtime.executionContextCreated", ({ context }) => {
      const { isDefault, frameId } = context.auxData;
      if (isDefault && frameId === frame) this.begin(context);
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

  /** What the window that holds the user's work has beyond the others. */
  private async prepareEditor(server: EditorServer): Promise<void> {
    const { session } = this;
    const cookie = { ...server.cookie, url: ORIGIN, httpOnly: true, sameSite: "Strict" };
    // Fails only when the window is closing.
    server.giveSecret = () => session.send("Network.setCookie", cookie).catch(() => {});
    this.leave.watch(this.page.leaveQuestion);
    session.on("Inspector.targetCrashed", () => void this.revive().catch(() => {}));
    await Promise.all([
      this.files.prepare(),
      session.pipe.send("Browser.grantPermissions", { origin: ORIGIN, permissions: PERMISSIONS }),
      session.send("Inspector.enable"),
      // The switch for it counts for other windows than the program's own.
      this.placement.set({ windowState: "maximized" }).catch(() => {}),
    ]);
  }

  send(event: string, payload: unknown): void {
    this.reply({ event, payload }, this.context).catch(() => {});
  }

  /** Makes the browser open a small window, which is not ours before somebody takes it. */
  async openPopup({ left, top, width, height }: WindowPlace): Promise<void> {
    const features = `popup,left=${left},top=${top},width=${width},height=${height}`;
    const open = `${TO_PAGE}.open(${JSON.stringify(`${ORIGIN}/boot`)}, ${JSON.stringify(features)})`;
    await this.session.evaluate(open, this.context, true);
  }

  /** Lets the page open its own small window as if the user had pressed a button there. */
  openOwn = () => this.session.evaluate<void>(`${TO_PAGE}.openOwn()`, this.context, true);

  fillScreen = () => this.placement.set({ windowState: "fullscreen" });
  focus = () => this.placement.focus();
  hide = () => this.placement.hide();
  restore = () => this.placement.restore();
  toggleFullscreen = () => this.placement.toggleFullscreen();

  get hidden(): boolean {
    return this.placement.hidden;
  }

  async close(): Promise<void> {
    // It may have gone by itself.
    await this.session.pipe.send("Target.closeTarget", { targetId: this.session.targetId }).catch(() => {});
    await this.closed;
  }

  reload(): Promise<void> {
    return this.leave.reload();
  }

  /** Lets the page store what it has not stored yet. A page that does not answer any more has nothing to say. */
  async settle(): Promise<void> {
    const late = pause(SETTLE_LIMIT, undefined, { ref: false });
    const settled = this.session.evaluate(`${TO_PAGE}.settle()`, this.context);
    await Promise.race([settled.catch(() => {}), late]);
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
      // The focus came back while nothing reached the page: without this it would take no keys before a click.
      await this.session.send("Page.bringToFront");
    }
  }

  private script(): string {
    const { kind, absent } = this;
    const names = { binding: BINDING, receiver: RECEIVER, titlePrefix: "Kivrel — " };
    const config: PageConfig = { kind, origin: ORIGIN, ...names, absent };
    const source = readFileSync(fileURLToPath(new URL("page.js", import.meta.url)), "utf8");
    return `(() => { const hostConfig = ${JSON.stringify(config)};\n${source}\n})()`;
  }

  private begin({ id, origin }: Context): void {
    this.context = origin === ORIGIN ? id : undefined;
    this.leave.pageChanged();
    this.page.loaded(this);
  }

  /** A second lock behind the script's own: no document from elsewhere is ever loaded into the window. */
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

  /** Loads a crashed page again. When that crashes soon as well, the project on show may be the cause: it stays closed. */
  private async revive(): Promise<void> {
    const again = Date.now() - this.crashedAt < CRASHES_APART;
    this.crashedAt = Date.now();
    this.context = undefined;
    await pause(again ? CRASH_PAUSE : 0);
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
    // The page may have gone meanwhile.
    await this.reply(reply, context).catch(() => {});
  }

  private async reply(reply: Reply, contextId: number | undefined): Promise<void> {
    if (contextId === undefined) return;
    await this.session.evaluate(`${TO_PAGE}.receive(${JSON.stringify(reply)})`, contextId);
  }

  private async giveFiles(reply: Reply, files: string[], contextId: number): Promise<void> {
    const { session } = this;
    const make = `Object.assign(document.createElement("input"), {type: "file", multiple: true})`;
    const objectId = await session.handle(make, contextId);
    await session.send("DOM.setFileInputFiles", { files, objectId });
    const give = `function (reply) { ${TO_PAGE}.receive(reply, [...this.files]) }`;
    await session.apply(objectId, give, [reply]);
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
