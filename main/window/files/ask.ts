import { readFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import { fileURLToPath } from "node:url";
import type { PathChoice } from "../api";
import type { Session } from "../session";
import { answerStep, readNearestFolder } from "./folder";
import { places, recentPlaces } from "./places";
import type { DialogKind, FileDialog, Opening, Reply, Step } from "./types";

const SCRIPT_CONTEXT_NAME = "kivrel-files";

interface Context {
  id: number;
  name: string;
  auxData: { frameId: string };
}

/**
 * The host's own file dialog, for machines on which no program can show a system dialog. The dialog is drawn in the
 * page but runs in an isolated script context. The page's code therefore can't read the user's folders or choose a
 * file itself.
 */
export class OwnDialog {
  private context: number | undefined;

  constructor(private readonly session: Session) {}

  /** Registers the dialog's script. Call this before the page is loaded. */
  async prepare(): Promise<void> {
    const { session } = this;
    session.on<{ context: Context }>("Runtime.executionContextCreated", ({ context }) => {
      if (context.name === SCRIPT_CONTEXT_NAME && context.auxData.frameId === session.targetId)
        this.context = context.id;
    });
    const source = readFileSync(fileURLToPath(new URL("files.js", import.meta.url)), "utf8");
    const script = { source: `(() => {\n${source}\n})()`, worldName: SCRIPT_CONTEXT_NAME };
    await session.send("Page.addScriptToEvaluateOnNewDocument", script);
  }

  /**
   * Shows the dialog and returns the chosen paths. The list is empty if the user cancelled or the page was reloaded.
   */
  async ask(kind: DialogKind, { start, filters, recent = [] }: PathChoice): Promise<string[]> {
    const context = this.context;
    const call = <T>(member: keyof FileDialog, value?: Opening | Reply): Promise<T> =>
      this.session.evaluate<T>(`kivrelFiles.${member}(${JSON.stringify(value) ?? ""})`, context);
    const save = kind === "save";
    const view = await readNearestFolder(save ? dirname(start) : start);
    const name = save ? basename(start) : "";
    const opening = { kind, name, filters, places: places(), recent: recentPlaces(recent), view };
    try {
      let step = await call<Step>("open", opening);
      while (step) {
        const reply = await answerStep(step, kind, filters);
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
