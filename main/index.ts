import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { version } from "../package.json";
import { dataFolder } from "../scripts/lib/instance.mjs";
import { channels } from "./channels";
import { KeptProjects } from "./kept-projects";
import { Library } from "./library";
import { KnownPaths } from "./paths";
import { PendingFiles, projectFiles } from "./pending";
import { Settings } from "./settings";
import { startDesktop } from "./window";
import type { HostWindow, Question } from "./window/api";
import { failure } from "./window/failure";
import { becomeOnlyInstance } from "./window/instance";
import { showNotice } from "./window/notice";
import { Writer } from "./writer";

const LEAVE: Question = {
  title: "Kivrel",
  message: "Dự án có thay đổi chưa lưu ra tệp. Vẫn thoát?",
  detail: "Dự án trong thư viện được tự lưu; thay đổi trong vài giây gần nhất có thể chưa kịp lưu.",
  yes: "Thoát",
  no: "Ở lại",
};

function editorFolder(): string {
  const here = dirname(fileURLToPath(import.meta.url));
  const beside = join(here, "web");
  return existsSync(join(beside, "index.html")) ? beside : join(here, "../web");
}

/** Starts all parts of the host and opens the editor's window. Resolves when the browser has ended. */
async function run(
  userData: string,
  pending: PendingFiles,
  paths: KnownPaths,
  state: RunState,
): Promise<void> {
  const writer = new Writer(join(userData, "parts.json"));
  await writer.sweep();
  const desktop = await startDesktop(userData, editorFolder());
  const about = { name: "Kivrel", version, userData };
  const settings = new Settings(userData);
  const library = new Library(join(userData, "library"));
  const characters = new Library(join(userData, "characters"));
  const values = new Library(join(userData, "values"));
  const kept = new KeptProjects(userData);
  const tables = channels({
    desktop,
    settings,
    paths,
    pending,
    library,
    characters,
    values,
    kept,
    writer,
    about,
  });
  // On these signals the system gives the program a moment to end: the page saves its last changes.
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP", "SIGBREAK"] as const)
    process.on(signal, () => void desktop.leave());
  await desktop.open({
    leaveQuestion: LEAVE,
    call: (from, channel, args) => {
      const table = tables[from.kind];
      const answer = Object.hasOwn(table, channel) && table[channel];
      if (!answer) throw new Error(`Không có kênh ${channel}`);
      return answer(from, ...(args as never[]));
    },
    loaded: (page) => {
      if (page.kind !== "editor") return;
      state.window = page;
      // The old page may have hidden the window for a capture, and the new page doesn't know about it.
      void page.restore().catch(() => {});
      pending.pageChanged();
      void writer.cancelAll();
      void library.sweep();
      void characters.sweep();
      void values.sweep();
    },
  });
  await desktop.closing;
  state.ending = true;
  await desktop.closed;
  await writer.cancelAll();
}

interface RunState {
  window?: HostWindow;
  ending: boolean;
}

async function main(): Promise<void> {
  const userData = dataFolder();
  const files = projectFiles(process.argv.slice(2), process.cwd());
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  // A process blocks its working directory from being moved, deleted or ejected, so the host leaves the user's
  // folder.
  process.chdir(userData);

  const paths = new KnownPaths(userData);
  const pending = new PendingFiles();
  const state: RunState = { ending: false };
  const openFiles = (handed: string[]) => {
    if (state.ending) return false;
    const found = projectFiles(handed, userData);
    found.forEach((path) => void paths.add(path));
    pending.add(found);
    state.window?.focus().catch(() => {});
    return true;
  };
  const instance = await becomeOnlyInstance(userData, files, openFiles);
  if (!instance) return;
  openFiles(files);
  try {
    await run(userData, pending, paths, state);
  } finally {
    // A later start of the program must not hand its files to this process, which has no window any more.
    state.ending = true;
    instance.close();
  }
}

main().then(
  () => process.exit(),
  async (error: unknown) => {
    const { path } = error as NodeJS.ErrnoException;
    const message = failure(error).message + (path ? ` (${path})` : "");
    console.error(message);
    await showNotice(`Kivrel không mở được: ${message}`);
    process.exit(1);
  },
);
