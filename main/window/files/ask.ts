import { readFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import { fileURLToPath } from "node:url";
import type { PathChoice } from "../api";
import type { Session } from "../session";
import { lookNear, serve } from "./folder";
import { places, recentPlaces } from "./places";
import type { DialogKind, FileDialog, Opening, Reply, Step } from "./types";

const WORLD = "kivrel-files";

interface Context {
  id: number;
  name: string;
  auxData: { frameId: string };
}

/**
 * The host's own file dialog, for machines where no program of the system can ask. It is drawn in the page, but runs
 * in a script context of its own: no code of the page sees the user's folders or can choose in the user's place.
 */
export class OwnDialog {
  private context: number | undefined;

  constructor(private readonly session: Session) {}

  /** Before the page is opened. */
  async prepare(): Promise<void> {
    const { session } = this;
    session.on<{ context: Context }>("Runtime.executionContextCreated", ({ context }) => {
      if (context.name === WORLD && context.auxData.frameId === session.targetId) this.context = context.id;
    });
    const source = readFileSync(fileURLToPath(new URL("files.js", import.meta.url)), "utf8");
    const script = { source: `(() => {\n${source}\n})()`, worldName: WORLD };
    await session.send("Page.addScriptToEvaluateOnNewDocument", script);
  }

  /** The paths that the user chose; none when they gave up, or the page went away meanwhile. */
  async ask(kind: DialogKind, { start, filters, recent = [] }: PathChoice): Promise<string[]> {
    const context = this.context;
    const call = <T>(member: keyof FileDialog, value?: Opening | Reply): Promise<T> =>
      this.session.evaluate<T>(`kivrelFiles.${member}(${JSON.stringify(value) ?? ""})`, context);
    const save = kind === "save";
    const view = await lookNear(save ? dirname(start) : start);
    const name = save ? basename(start) : "";
    const opening = { kind, name, filters, places: places(), recent: recentPlaces(recent), view };
    try {
      let step = await call<Step>("open", opening);
      while (step) {
        const reply = await serve(step, kind, filters);
        if ("chosen" in reply) {
          await call("close");
          return reply.chosen;
        }
        step = await call<Step>("next", reply);
      }
    } catch (error) {
      if (context === this.context) throw error;
    }
    return [];
  }
}
