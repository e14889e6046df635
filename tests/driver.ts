import { mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import {
  type Browser,
  type BrowserContext,
  type CDPSession,
  chromium,
  type Locator,
  type Page,
} from "playwright-core";
import { findBrowser } from "../scripts/lib/browser.mjs";
import { serve } from "../scripts/lib/serve.mjs";
import {
  hasSaid,
  hideCardName,
  noteMessages,
  notePresses,
  untilNoDoublePress,
  untilShown,
  usePrivateFolderForPickers,
} from "./in-page";
import { documentFaults, savedText } from "./rules";

const here = dirname(fileURLToPath(import.meta.url));

/** Returns the path of a file in tests/media. */
export const media = (name: string) => join(here, "media", name);

export interface DriverOptions {
  width?: number;
  height?: number;
  /** Also check after each action that the document survives saving and loading. */
  roundTrip?: boolean;
  /** Folder of a browser profile that is kept when the browser closes. By default the profile is deleted. */
  profile?: string;
  /**
   * Address of a server that already runs. Stored projects belong to an address, so a second browser needs the same
   * one.
   */
  url?: string;
  /** Start with the program's own first screen instead of a new project. */
  home?: boolean;
  /** Behave as on a machine with a graphics card. The browser emulates the card. */
  card?: boolean;
  /**
   * X display on which the browser opens a real window. Requests to share a screen are answered with the whole
   * screen.
   */
  display?: string;
}

/** Browser switches that draw canvases in the browser's graphics process, as a graphics card does. */
const CARD = [
  "--ignore-gpu-blocklist",
  "--enable-gpu-rasterization",
  "--use-gl=angle",
  "--use-angle=swiftshader",
  "--enable-unsafe-swiftshader",
];

type Where = string | { x: number; y: number };

/**
 * Acts like a user on the built program, with real mouse, keys and file drops. After each action it checks that the
 * document is valid, that it survives saving and loading, and that no error was logged.
 */
export class Driver {
  readonly errors: string[] = [];
  /** Matches errors that a test causes on purpose, for example by deleting files that the program reads. */
  expected: RegExp | null = null;
  #mirror: Page | null = null;

  private constructor(
    readonly browser: Browser,
    readonly context: BrowserContext,
    readonly page: Page,
    readonly cdp: CDPSession,
    readonly url: string,
    readonly close: () => Promise<void>,
    private readonly options: DriverOptions,
  ) {
    page.on("pageerror", (error) => this.errors.push(String(error.stack ?? error)));
    page.on("console", (message) => {
      // The message of a failed resource doesn't contain its address; only the location does.
      if (message.type() !== "error" || this.expected?.test(message.text())) return;
      this.errors.push(`${message.text()} (${message.location().url})`);
    });
  }

  static async open(options: DriverOptions = {}): Promise<Driver> {
    const served = options.url ? undefined : await serve(join(here, "../dist/web"));
    const url = options.url ?? served!.url;
    const { display } = options;
    const launch = {
      executablePath: findBrowser(),
      headless: !display,
      env: { ...process.env, ...(display && { DISPLAY: display }) } as Record<string, string>,
      args: [
        "--autoplay-policy=no-user-gesture-required",
        "--mute-audio",
        ...(options.card ? CARD : []),
        ...(display ? ["--auto-select-desktop-capture-source=Entire screen"] : []),
      ],
    };
    // A fixed viewport would apply to every window, also to windows that the program opens.
    const viewport = display ? null : { width: options.width ?? 1280, height: options.height ?? 720 };
    const window = { viewport, acceptDownloads: true, locale: "vi-VN" };
    const context = options.profile
      ? await chromium.launchPersistentContext(options.profile, { ...launch, ...window })
      : await (await chromium.launch(launch)).newContext(window);
    const browser = context.browser()!;
    // Some TypeScript runners wrap functions in a helper that the page does not have.
    await context.addInitScript("globalThis.__name ??= (fn) => fn");
    await context.addInitScript(usePrivateFolderForPickers);
    await context.addInitScript(notePresses);
    await context.addInitScript(noteMessages);
    if (options.card) await context.addInitScript(hideCardName);
    // The limit is generous, so that a busy computer doesn't fail a test.
    context.setDefaultTimeout(90_000);
    const page = context.pages()[0] ?? (await context.newPage());
    const close = async () => {
      await browser.close();
      served?.server.close();
    };
    const driver = new Driver(browser, context, page, await context.newCDPSession(page), url, close, options);
    await driver.load({ home: options.home });
    return driver;
  }

  /**
   * Loads the program, or reloads it, and creates a new project. With `home` the program's own first screen stays.
   */
  async load({ home = false } = {}): Promise<void> {
    await this.page.goto(this.url);
    await this.page.waitForFunction(() => {
      const { ready, Projects } = window.App ?? {};
      return ready && (!Projects.enabled() || Projects.homeOpen() || Projects.current);
    });
    if (!home) await this.eval(() => window.App.Projects.create());
  }

  async #end(kind: "browser" | "GPU"): Promise<void> {
    const session = await this.browser.newBrowserCDPSession();
    const { processInfo } = await session.send("SystemInfo.getProcessInfo");
    process.kill(processInfo.find(({ type }) => type === kind)!.id, "SIGKILL");
  }

  /** Kills the browser's main process, as a power failure would. */
  async kill(): Promise<void> {
    const gone = new Promise((resolve) => this.browser.once("disconnected", resolve));
    await this.#end("browser");
    await gone;
  }

  /** Kills the browser's graphics process, as a faulty driver would. */
  killGraphics(): Promise<void> {
    return this.#end("GPU");
  }

  /** Runs code in the page, for what a user can't see or do. */
  eval<R, A = undefined>(fn: (arg: A) => R | Promise<R>, arg?: A): Promise<R> {
    return this.page.evaluate(fn as never, arg as never) as Promise<R>;
  }

  /** Converts a point of the composition to a mouse position on the page. */
  at(x: number, y: number): Promise<{ x: number; y: number }> {
    return this.eval(
      ([cx, cy]) => {
        const { Viewer } = window.App;
        const box = Viewer.overlay!.getBoundingClientRect();
        const point = Viewer.compToScreen(cx!, cy!);
        return { x: box.x + point.x, y: box.y + point.y };
      },
      [x, y],
    );
  }

  async #point(where: Where): Promise<{ x: number; y: number }> {
    if (typeof where !== "string") return where;
    const target = this.page.locator(where).first();
    // An element in a timeline row that is scrolled out of view has no position, so the row is scrolled into view
    // first.
    await target.evaluate((element) =>
      (element.closest(".tl-row") ?? element).scrollIntoView({ block: "nearest" }),
    );
    await target.waitFor({ state: "visible" });
    // A panel may redraw the element in this moment. The second attempt then finds the new one.
    const scroll = () => target.scrollIntoViewIfNeeded();
    await scroll().catch(scroll);
    const box = (await target.boundingBox())!;
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  }

  /** Clicks once. Waits first if the program would take this click and the one before for a double click. */
  async click(where: Where, options: { button?: "left" | "right" } = {}): Promise<void> {
    const { x, y } = await this.#point(where);
    if (options.button !== "right") await this.eval(untilNoDoublePress, { x, y });
    await this.page.mouse.click(x, y, options);
    await this.check();
  }

  doubleClick(where: Where): Promise<void> {
    return this.quickClicks(where, where);
  }

  /**
   * Clicks quickly one after another. The events are sent without waiting for the program, so a slow page still sees
   * double clicks.
   */
  async quickClicks(...places: Where[]): Promise<void> {
    const points: { x: number; y: number }[] = [];
    for (const place of places) points.push(await this.#point(place));
    await this.eval(untilNoDoublePress, points[0]!);
    const events = points.flatMap((point, i) => {
      const again = i > 0 && places[i] === places[i - 1];
      return (["mouseMoved", "mousePressed", "mouseReleased"] as const).map((type) =>
        this.cdp.send("Input.dispatchMouseEvent", {
          type,
          ...point,
          ...(type !== "mouseMoved" && { button: "left", clickCount: again ? 2 : 1 }),
        }),
      );
    });
    await Promise.all(events);
    await this.check();
  }

  async drag(from: Where, to: Where | { dx: number; dy: number }, steps = 8): Promise<void> {
    const distance = typeof to === "object" && "dx" in to ? to : null;
    // `#point` scrolls an element into view, which can move other elements. The end point of the drag is therefore
    // scrolled into view before the start point is measured.
    if (!distance) await this.#point(to as Where);
    const startPoint = await this.#point(from);
    const endPoint = distance
      ? { x: startPoint.x + distance.dx, y: startPoint.y + distance.dy }
      : await this.#point(to as Where);
    await this.eval(untilNoDoublePress, startPoint);
    await this.page.mouse.move(startPoint.x, startPoint.y);
    await this.page.mouse.down();
    await this.page.mouse.move(endPoint.x, endPoint.y, { steps });
    await this.page.mouse.up();
    await this.check();
  }

  /** Draws a pen stroke through points of the composition. The pressure is highest in the middle. */
  async stroke(...points: readonly (readonly [x: number, y: number])[]): Promise<void> {
    const places = await Promise.all(points.map(([x, y]) => this.at(x, y)));
    const pen = { pointerType: "pen", button: "left", clickCount: 1 } as const;
    const send = (type: "mousePressed" | "mouseMoved" | "mouseReleased", i: number, buttons = 1) =>
      this.cdp.send("Input.dispatchMouseEvent", {
        type,
        ...places[i]!,
        ...pen,
        buttons,
        force: 0.3 + 0.6 * Math.sin((Math.PI * i) / points.length),
      });
    await send("mousePressed", 0);
    for (const i of places.keys()) await send("mouseMoved", i);
    await send("mouseReleased", places.length - 1, 0);
    await this.check();
  }

  /** Presses keys such as "Control+Z", one after another. */
  async keys(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
    await this.check();
  }

  /**
   * Presses a letter key twice quickly. The events are sent without waiting for the program, so a slow page still
   * sees a double press.
   */
  async doubleKey(letter: string): Promise<void> {
    const code = `Key${letter.toUpperCase()}`;
    const key = { key: letter, code, windowsVirtualKeyCode: letter.toUpperCase().charCodeAt(0) };
    const types = ["rawKeyDown", "keyUp", "rawKeyDown", "keyUp"] as const;
    await Promise.all(types.map((type) => this.cdp.send("Input.dispatchKeyEvent", { type, ...key })));
    await this.check();
  }

  async type(text: string): Promise<void> {
    await this.page.keyboard.type(text);
  }

  /** Returns an entry of the open menus. Opens submenus until the entry is found. */
  async #entry(label: string): Promise<Locator> {
    const entry = this.page.locator(".menu-popup").getByText(label, { exact: true }).last();
    for (const flyout of await this.page.locator(".menu-popup .has-sub").all()) {
      if (await entry.count()) break;
      await flyout.hover();
    }
    return entry;
  }

  /** Opens a menu of the menu bar and clicks through the given labels. Submenus may be left out. */
  async menu(...labels: string[]): Promise<void> {
    await this.page.locator(".mb-item", { hasText: labels[0] }).first().click();
    for (const label of labels.slice(1)) {
      const row = await this.#entry(label);
      await row.hover();
      if (label === labels.at(-1)) await row.click();
    }
    await this.check();
  }

  /** Drops files from outside the browser. */
  async drop(where: Where, ...files: string[]): Promise<void> {
    const { x, y } = await this.#point(where);
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await this.cdp.send("Input.dispatchDragEvent", { type, x, y, data });
    }
    await this.check();
  }

  /** Returns the labels of all undo steps, the newest last. */
  steps(): Promise<string[]> {
    return this.eval(() => window.App.History.undoStack.map(({ label }) => label));
  }

  /** Exports with the open export dialog, and saves the file under the proposed name. A slow export is waited for. */
  async saveExport(): Promise<void> {
    await this.click("text=Bắt đầu xuất");
    await this.page.getByText("Chọn nơi lưu...").waitFor({ timeout: 300_000 });
    await this.click("text=Chọn nơi lưu...");
    await this.page.locator(".export-status", { hasText: "Xong!" }).waitFor();
  }

  /** Waits until the program has shown a message with this text. Each message is found only once. */
  async said(text: string | RegExp): Promise<void> {
    await this.page.waitForFunction(hasSaid, text, { polling: 50 }).catch(async () => {
      const said = await this.eval(() => (window as { said?: string[] }).said);
      throw new Error(`The program did not say "${text}", but: ${said?.join(" / ") || "nothing"}`);
    });
  }

  /** Returns the colours that the viewer shows at points of the composition. */
  colours(...points: (readonly [x: number, y: number])[]): Promise<string[]> {
    return this.eval((all) => {
      const { App } = window;
      App.Engine.render();
      const { width, height } = App.Inplace.dispComp();
      const ctx = new OffscreenCanvas(width, height).getContext("2d")!;
      ctx.drawImage(App.Engine.canvas, 0, 0, width, height);
      return all.map(([x, y]) => {
        const [r, g, b] = ctx.getImageData(x, y, 1, 1).data;
        return App.util.toHex(r!, g!, b!);
      });
    }, points);
  }

  /** Returns the visible text of the first element that matches. */
  text(selector = "body"): Promise<string> {
    return this.page.locator(selector).first().innerText();
  }

  async screenshot(name: string): Promise<string> {
    const path = join(tmpdir(), "kivrel-shots", `${name}.png`);
    mkdirSync(dirname(path), { recursive: true });
    await this.page.screenshot({ path });
    return path;
  }

  async check(): Promise<void> {
    await this.page.evaluate(untilShown);
    // The errors are removed from the list, so the next test or a retry starts without them.
    const faults = [...this.errors.splice(0), ...(await this.page.evaluate(documentFaults))];
    // Uncaught errors are shown by the program and don't reach the browser's log.
    const uncaught = await this.page.evaluate(() => {
      const { ErrorGuard } = window.App ?? {};
      return ErrorGuard?.shown() ? ErrorGuard.lastMessage() : "";
    });
    if (uncaught) faults.push(uncaught);
    if (this.options.roundTrip !== false) faults.push(...(await this.#roundTrip()));
    if (faults.length) throw new Error(`The program broke its rules:\n${faults.join("\n")}`);
  }

  async #roundTrip(): Promise<string[]> {
    const saved = await this.page.evaluate(savedText);
    if (!this.#mirror) {
      this.#mirror = await this.context.newPage();
      // The second page only loads documents to compare them. As an automated page it stores no projects.
      await this.#mirror.addInitScript(() =>
        Object.defineProperty(navigator, "webdriver", { get: () => true }),
      );
      await this.#mirror.goto(this.url);
      await this.#mirror.waitForFunction(() => window.App?.ready);
      await this.page.bringToFront();
    }
    await this.#mirror.evaluate(
      (text) => window.App.Project.loadJSON(JSON.parse(text), { quiet: true }),
      saved,
    );
    const loaded = await this.#mirror.evaluate(savedText);
    return loaded === saved ? [] : [`Saving and loading changed the document:\n${difference(saved, loaded)}`];
  }
}

function difference(a: string, b: string): string {
  let i = 0;
  while (i < a.length && a[i] === b[i]) i++;
  const around = (text: string) => text.slice(Math.max(0, i - 80), i + 80);
  return `${around(a)}\n${around(b)}`;
}
