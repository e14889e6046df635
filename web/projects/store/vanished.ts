/**
 * Tells the user which projects were lost when the browser has deleted the page's database. Browsers do this silently
 * when the disk is full, but they keep `localStorage`. So the names of all projects, and of the files they were saved
 * to, are also stored there.
 */

import { App } from "../../core/app";
import { util } from "../../core/util";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { Projects } from "./api";
import { keys } from "./keys";
import { session } from "./session";

interface RememberedProject {
  name: string;
  /** Name of the file that the project was last saved to. */
  file?: string;
}

const MAX_REMEMBERED = 50;

function readRemembered(): Map<string, RememberedProject> {
  try {
    const list: unknown = JSON.parse(keys.get("known") ?? "[]");
    return new Map(Array.isArray(list) ? list.filter(Array.isArray).map(([id, one]) => [id, one]) : []);
  } catch {
    return new Map();
  }
}

function change(id: string, fields: Partial<RememberedProject> | null): void {
  const all = readRemembered();
  const before = all.get(id);
  // Moves the changed project to the end of the list. If there are too many, the first ones are dropped.
  all.delete(id);
  if (fields) all.set(id, { name: "Dự án", ...before, ...fields });
  keys.set("known", JSON.stringify([...all].slice(-MAX_REMEMBERED)));
}

const lineOf = ({ name, file }: RememberedProject): string =>
  `${name}: ${file ? `đã lưu ra tệp ${file}` : "chưa từng lưu ra tệp"}`;

function tell(lost: readonly RememberedProject[]): void {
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

async function tellIfDeleted(): Promise<void> {
  const lost = [...readRemembered().values()].reverse();
  if (!Projects.enabled() || !lost.length) return;
  const list = await Projects.list();
  if (list.length || session.unreadable) return;
  keys.remove("known");
  tell(lost);
}

// Browsers may delete their database, so remember the names of all projects outside the database. The desktop program
// stores projects in files and doesn't need this.
if (App.env.kind !== "desktop") {
  App.on("projects:saved", ({ id, name }) => change(id, { name }));
  App.on("projects:removed", ({ id }) => change(id, null));
  App.on("project:saved", ({ name }) => {
    if (Projects.current) change(Projects.current, { file: name });
  });
  startSteps.add({ id: "vanished-projects", order: 12, run: tellIfDeleted });
}
