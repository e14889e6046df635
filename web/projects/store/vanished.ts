/**
 * A browser whose disk runs full throws away all that a page has stored, without a word, but not its small notes: those
 * tell which projects there were, and where else they may still be.
 */

import { App } from "../../core/app";
import { util } from "../../core/util";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { Projects } from "./api";
import { keys } from "./keys";
import { session } from "./session";

interface Known {
  name: string;
  /** The file that the user has saved it to. */
  file?: string;
}

const MOST = 50;

function known(): Map<string, Known> {
  try {
    const list: unknown = JSON.parse(keys.get("known") ?? "[]");
    return new Map(Array.isArray(list) ? list.filter(Array.isArray).map(([id, one]) => [id, one]) : []);
  } catch {
    return new Map();
  }
}

function change(id: string, fields: Partial<Known> | null): void {
  const all = known();
  const before = all.get(id);
  // The last ones stay when there are too many.
  all.delete(id);
  if (fields) all.set(id, { name: "Dự án", ...before, ...fields });
  keys.set("known", JSON.stringify([...all].slice(-MOST)));
}

const lineOf = ({ name, file }: Known): string =>
  `${name}: ${file ? `đã lưu ra tệp ${file}` : "chưa từng lưu ra tệp"}`;

function tell(lost: readonly Known[]): void {
  const text =
    `Trình duyệt đã xóa ${lost.length} dự án lưu trong nó. Nó làm vậy khi ổ đĩa gần đầy, hoặc khi dữ liệu ` +
    "duyệt web được dọn. Những dự án đã lưu ra tệp vẫn mở lại được:";
  const open = (close: () => void) => {
    close();
    Projects.hideHome();
    void App.ProjectFile.open();
  };
  UI.dialog({
    title: "Các dự án đã lưu không còn",
    width: 480,
    content: [
      util.h("p", { text }),
      util.h(
        "ul",
        { class: "relink-list" },
        lost.map((one) => util.h("li", { text: lineOf(one) })),
      ),
    ],
    buttons: [{ label: "Đóng" }, { label: "Mở tệp .kivrel…", primary: true, run: open }],
  });
}

async function look(): Promise<void> {
  const lost = [...known().values()].reverse();
  if (!Projects.enabled() || !lost.length) return;
  const list = await Projects.list();
  if (list.length || session.unreadable) return;
  keys.remove("known");
  tell(lost);
}

// The files of the desktop window are nobody's to throw away.
if (App.env.kind !== "desktop") {
  App.on("projects:saved", ({ id, name }) => change(id, { name }));
  App.on("projects:removed", ({ id }) => change(id, null));
  App.on("project:saved", ({ name }) => {
    if (Projects.current) change(Projects.current, { file: name });
  });
  startSteps.add({ id: "vanished-projects", order: 12, run: look });
}
