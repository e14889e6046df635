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
  nameCard,
  noteMessages,
  notePresses,
  untilSingle,
  usePrivateFolderForPickers,
} from "./in-page";
import { documentFaults, savedText } from "./rules";

const here = dirname(fileURLToPath(import.meta.url));

/** A file of tests/media. */
export const media = (name: string) => join(here, "media", name);

export interface DriverOptions {
  width?: number;
  height?: number;
  /** Also check after each action that the document survives saving and loading. */
  roundTrip?: boolean;
  /** Folder of a browser profile that outlives the browser; by default nothing does. */
  profile?: string;
  /** An address that already serves the program; stored projects belong to it. */
  url?: string;
  /** Begin with what the program shows by itself, not in a new project. */
  home?: boolean;
  /** As on a machine with a graphics card, which the browser imitates. */
  card?: boolean;
  /** An X display on which the browser has a real window; whoever asks there for a screen gets all of it. */
  display?: string;
}

/** Canvases and their programs run in the browser's graphics process. */
const CARD = [
  "--ignore-gpu-blocklist",
  "--enable-gpu-rasterization",
  "--use-gl=angle",
  "--use-angle=swiftshader",
  "--enable-unsafe-swiftshader",
];

type Where = string | { x: number; y: number };

/**
 * Acts like a user on the built program: real mouse, keys and file drops. After each action the
 * document must obey its rules, survive a save and a load, and nothing may have reached the error log.
 */
export class Driver {
  readonly errors: string[] = [];
  /** What a test itself brings about in the browser's log, as by taking away files that the program reads. */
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
      // A resource that failed is named only by the place of the message.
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
    // A set size would count for every window, also for those that the program opens.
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
    if (options.card) await context.addInitScript(nameCard);
    // Only what never comes fails, however busy the computer is.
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

  /** Opens the program, or opens it again, with a new project; `home`: with what it shows by itself. */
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

  /** Ends the browser's process as a power cut would. */
  async kill(): Promise<void> {
    const gone = new Promise((resolve) => this.browser.once("disconnected", resolve));
    await this.#end("browser");
    await gone;
  }

  /** Ends the browser's graphics process as a driver's fault would. */
  killGraphics(): Promise<void> {
    return this.#end("GPU");
  }

  /** Runs code in the page, for what no user can see. */
  eval<R, A = undefined>(fn: (arg: A) => R | Promise<R>, arg?: A): Promise<R> {
    return this.page.evaluate(fn as never, arg as never) as Promise<R>;
  }

  /** Where a point of the composition stands for the mouse. */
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
    // What lies inside a row out of sight has no place before the row is scrolled to.
    await target.evaluate((element) =>
      (element.closest(".tl-row") ?? element).scrollIntoView({ block: "nearest" }),
    );
    await target.waitFor({ state: "visible" });
    await target.scrollIntoViewIfNeeded();
    const box = (await target.boundingBox())!;
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  }

  /** One click by itself, however soon it follows another one on the same place. */
  async click(where: Where, options: { button?: "left" | "right" } = {}): Promise<void> {
    const { x, y } = await this.#point(where);
    if (options.button !== "right") await this.eval(untilSingle, { x, y });
    await this.page.mouse.click(x, y, options);
    await this.check();
  }

  doubleClick(where: Where): Promise<void> {
    return this.quickClicks(where, where);
  }

  /** Clicks one after another as fast as a hand can, however long the program takes for each. */
  async quickClicks(...places: Where[]): Promise<void> {
    const points: { x: number; y: number }[] = [];
    for (const place of places) points.push(await this.#point(place));
    await this.eval(untilSingle, points[0]!);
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
    const by = typeof to === "object" && "dx" in to ? to : null;
    // Bringing one end into view may move the other.
    if (!by) await this.#point(to as Where);
    const a = await this.#point(from);
    const b = by ? { x: a.x + by.dx, y: a.y + by.dy } : await this.#point(to as Where);
    await this.eval(untilSingle, a);
    await this.page.mouse.move(a.x, a.y);
    await this.page.mouse.down();
    await this.page.mouse.move(b.x, b.y, { steps });
    await this.page.mouse.up();
    await this.check();
  }

  /** A stroke of a pen through points of the composition; it presses more in the middle. */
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

  /** Presses the key of a letter twice, as fast as a hand can, however long the program takes for each press. */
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

  /** An entry of the open menus; a flyout that has it is opened. */
  async #entry(label: string): Promise<Locator> {
    const entry = this.page.locator(".menu-popup").getByText(label, { exact: true }).last();
    for (const flyout of await this.page.locator(".menu-popup .has-sub").all()) {
      if (await entry.count()) break;
      await flyout.hover();
    }
    return entry;
  }

  /** Opens a menu of the menubar and walks along the given labels; its flyouts need not be named. */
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

  /** What the undo steps are called, the newest last. */
  steps(): Promise<string[]> {
    return this.eval(() => window.App.History.undoStack.map(({ label }) => label));
  }

  /** Waits until the program has said something with this text; each of its messages counts once. */
  async said(text: string | RegExp): Promise<void> {
    await this.page.waitForFunction(hasSaid, text, { polling: 50 }).catch(async () => {
      const said = await this.eval(() => (window as { said?: string[] }).said);
      throw new Error(`The program did not say "${text}", but: ${said?.join(" / ") || "nothing"}`);
    });
  }

  /** What the viewer shows at points of the composition. */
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

  /** The text that the user sees. */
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
    // What a menu entry does begins once its menu is gone.
    await this.page.evaluate(() => new Promise((next) => setTimeout(next)));
    // Each is told once: the next test, or another try, begins without them.
    const faults = [...this.errors.splice(0), ...(await this.page.evaluate(documentFaults))];
    // The program shows what nothing has caught, and keeps it from the browser's log.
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
      // What is loaded there only for comparison is no project of the user's.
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
