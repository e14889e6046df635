/*
 * Builds the fieldset in which the user picks an exporter and sets its options. Picking one
 * replaces `values` with that exporter's defaults and rebuilds the option fields, whose edits then
 * reach `values` through the accessor. If `SaveTarget` is available, the form ends with a check
 * box about asking for the place; otherwise touch devices get a row for the file name.
 */
import { App } from "../../core/app";
import type { ExporterDef } from "../../core/defs";
import { exporters } from "../../core/registry";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { SaveTarget } from "../files/api";
import { defaultValues } from "./run";

/** The form of the export dialog. */
export class ExportForm {
  exporter: ExporterDef | undefined;
  values: Record<string, unknown> = {};
  /** File name typed by the user, if the browser has no dialog that asks for one. */
  fileName = "";
  readonly el = util.h("fieldset", { class: "export-form" });
  readonly #description = util.h("p", { class: "hint export-about" });
  readonly #options = util.h("div", { class: "export-options" });

  constructor(exporterId?: string) {
    const all = exporters.sorted();
    const choice = {
      type: "select",
      label: "Loại xuất",
      options: all.map(({ id, label }) => [id, label] as const),
      get: () => this.exporter?.id,
      set: (id: string) => this.#choose(exporters.get(id)),
    };
    // An id that finds no exporter falls back to the first one in sorted order; without any
    // exporters, the form has no options.
    this.#choose(exporters.get(exporterId ?? "") ?? all[0]);
    UI.buildSchema(this.el, [choice], this.#accessor);
    this.el.append(this.#description, this.#options);
    if (!SaveTarget.available() && App.Touch?.on) this.el.append(this.#nameRow());
    if (SaveTarget.available()) this.el.append(askBox());
  }

  setLocked(on: boolean): void {
    // `disabled` turns off lists and check boxes, and greys them out. Number fields must be turned off by `inert`.
    this.el.disabled = this.el.inert = on;
  }

  /**
   * Looks up `this.values` on each call, so the fields still reach the right object after
   * `#choose` has replaced it.
   */
  get #accessor() {
    return {
      get: (key: string) => this.values[key],
      set: (key: string, value: unknown) => {
        this.values[key] = value;
      },
    };
  }

  #choose(exporter: ExporterDef | undefined): void {
    this.exporter = exporter;
    this.values = exporter ? defaultValues(exporter) : {};
    this.#description.textContent = exporter?.description ?? "";
    this.#options.replaceChildren();
    UI.buildSchema(this.#options, exporter?.options ?? [], this.#accessor);
  }

  #nameRow(): HTMLElement {
    // Without this row `fileName` stays empty, which `ownName` in run.ts takes as no wish.
    this.fileName = util.safeName(App.project.comp.name);
    const { el } = UI.field.text({
      get: () => this.fileName,
      set: (name: string) => {
        this.fileName = name;
      },
    });
    for (const name of ["autocomplete", "autocapitalize"]) el.setAttribute(name, "off");
    el.spellcheck = false;
    return UI.row("Tên tệp", el);
  }
}

function askBox(): HTMLElement {
  const box = UI.field.checkbox({ get: SaveTarget.ask, set: SaveTarget.setAsk });
  const title = "Bỏ chọn = tự tải xuống vào thư mục Tải về như bản cũ";
  // Agrees with `choosesLater` in run.ts, which never postpones the question if `native()` is
  // true.
  const moment = SaveTarget.native() ? "trước khi" : "sau khi";
  return util.h("label", { class: "export-ask", title }, box.el, ` Hỏi nơi lưu và tên tệp ${moment} xuất`);
}
