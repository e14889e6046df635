/*
 * Shows a hint and the basic data of the composition in place of layer controls.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { section } from "./section";

const { h } = util;

function buildComp(body: HTMLElement): void {
  // These are copies that no control refreshes, so the panel must call `buildCompSummary` again
  // when the composition changes.
  const { name, width, height, fps, duration } = App.project.comp;
  // `void` discards the command's result, as the button doesn't wait for the dialog.
  const run = () => void App.runCommand("comp.settings");
  body.append(
    UI.row("Tên", name),
    UI.row("Kích thước", `${width} × ${height}`),
    UI.row("Tốc độ", `${fps} fps`),
    UI.row("Thời lượng", util.fmtShort(duration)),
    UI.field.button({ label: "Cài đặt bố cục...", run }).el,
  );
}

/** Shows the settings of the composition while no layer is selected. */
export function buildCompSummary(root: HTMLElement): void {
  const hint = ["Chưa chọn lớp nào.", "Bấm vào một lớp trong timeline hoặc trên khung xem."];
  root.append(
    h(
      "div",
      { class: "hint props-empty" },
      hint.map((text) => h("div", { text })),
    ),
  );
  section(root, "Bố cục", buildComp);
}
