import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { version } from "../package.json";
import { channels } from "./channels";
import { KnownPaths } from "./paths";
import { PendingFiles, projectFiles } from "./pending";
import { Settings } from "./settings";
import { startDesktop } from "./window";
import type { HostWindow, Question } from "./window/api";
import { dataFolder } from "./window/folders";
import { becomeOnly } from "./window/instance";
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

async function main(): Promise<void> {
  const userData = dataFolder();
  const files = projectFiles(process.argv.slice(2), process.cwd());
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  // The user's folder stays free to be moved or ejected while the editor runs.
  process.chdir(userData);

  const paths = new KnownPaths(userData);
  const pending = new PendingFiles();
  let window: HostWindow | undefined;
  let ending = false;
  const take = (handed: string[]) => {
    if (ending) return false;
    handed.forEach((path) => void paths.add(path));
    pending.add(handed);
    window?.focus().catch(() => {});
    return true;
  };
  const instance = await becomeOnly(userData, files, take);
  if (!instance) return;
  take(files);

  const writer = new Writer();
  const desktop = await startDesktop(userData, editorFolder());
  const about = { name: "Kivrel", version, userData };
  const table = channels({ desktop, settings: new Settings(userData), paths, pending, writer, about });
  await desktop.open({
    leaveQuestion: LEAVE,
    call: (from, channel, args) => {
      const run = Object.hasOwn(table, channel) && table[channel];
      if (!run) throw new Error(`Không có kênh ${channel}`);
      return run(from, ...(args as never[]));
    },
    loaded: (page) => {
      window = page;
      pending.pageChanged();
      void writer.dropAll();
    },
  });
  await desktop.closing;
  ending = true;
  await desktop.closed;
  await writer.dropAll();
  instance.close();
}

main().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
