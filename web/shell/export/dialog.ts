import { App } from "../../core/app";
import type { ExporterDef } from "../../core/defs";
import type { Events } from "../../core/events";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { type DialogHandle, UI } from "../../ui/api";
import { SaveTarget } from "../files/api";
import { type ExportPlace, exportSteps } from "./api";
import { ExportForm } from "./form";
import { lossItems } from "./losses";
import { askPlace, emptyNote, outcome } from "./run";
import "./dialog.css";

const STARTED =
  "Đang xuất... Có thể chuyển cửa sổ khác, xuất vẫn chạy; xong sẽ báo. Bấm «Hủy xuất» nếu muốn dừng.";

/**
 * Milliseconds between two updates of the progress text. Exporters report progress very often, and each new text
 * costs layout time.
 */
const PROGRESS_INTERVAL_MS = 250;

/**
 * Asks for permission to show notifications. Call this only after an export has finished: during an export, the
 * browser's question would look as if the download had been blocked.
 */
function askForNotices(): void {
  if (globalThis.Notification?.permission !== "default") return;
  Notification.requestPermission().catch(() => {});
}

class ExportDialog {
  readonly handle: DialogHandle;
  readonly #form: ExportForm;
  readonly #fill = util.h("div", { class: "svl-bar-in" });
  readonly #bar = util.h("div", { class: "svl-bar", role: "progressbar", hidden: true }, this.#fill);
  readonly #status = util.h("div", { class: "export-status", role: "status" });
  /** Messages that appeared during the export. They stay visible for users who return later. */
  readonly #notes = util.h("ul", { class: "export-notes" });
  readonly #closeButton: HTMLButtonElement;
  readonly #startButton: HTMLButtonElement;
  #running = false;
  #closed = false;
  #abort: AbortController | null = null;
  #pendingProgress: { fraction: number; message: string | undefined } | undefined;
  #progressTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(exporterId?: string) {
    this.#form = new ExportForm(exporterId);
    this.handle = UI.dialog({
      title: "Xuất ra tệp",
      width: 460,
      content: [this.#form.el, this.#bar, this.#status, this.#notes],
      buttons: [{ label: "Đóng" }, { label: "Bắt đầu xuất", primary: true, run: () => this.#start() }],
      // During an export only the button closes the dialog. A click beside the dialog must not cancel the export.
      canClose: (reason) => !this.#abort || reason === "button",
      onClose: () => {
        this.#closed = true;
        this.#abort?.abort();
      },
    });
    const [close, start] = this.handle.el.querySelectorAll<HTMLButtonElement>(".dlg-foot .btn");
    this.#closeButton = close;
    this.#startButton = start;
    const empty = emptyNote();
    if (empty) this.#notes.append(util.h("li", { text: empty }));
  }

  async #start(): Promise<void> {
    const { exporter } = this.#form;
    if (this.#running || !exporter) return;
    this.#setRunning(true);
    try {
      if (exporter.agree && !(await exporter.agree(this.#form.values))) return;
      const place = await askPlace(exporter, this.#form.values);
      if (place === "cancel") this.#say("Đã hủy chọn nơi lưu — chưa xuất.");
      else if (!this.#closed) await this.#export(exporter, place);
      else if (place.target) await SaveTarget.discard(place.target);
    } catch (error) {
      console.error(`[Xuất ${exporter.id}]`, error);
      this.#say(`Lỗi: ${reasonOf(error)}`, true);
    } finally {
      this.#setRunning(false);
    }
  }

  async #export(exporter: ExporterDef, place: ExportPlace): Promise<void> {
    const { signal } = (this.#abort = new AbortController());
    App.state.exportingUI = true;
    this.#bar.hidden = false;
    this.#progress(0);
    this.#closeButton.textContent = "Hủy xuất";
    this.#say(STARTED);
    this.#notes.replaceChildren();
    App.on("ui:toast", this.#note);
    try {
      const result = await App.runExporter(exporter.id, this.#form.values, {
        ...place,
        signal,
        fileName: this.#form.fileName.trim(),
        onProgress: (fraction, message) => {
          this.#pendingProgress = { fraction, message: message ?? this.#pendingProgress?.message };
          this.#progressTimer ??= setTimeout(this.#showProgress, PROGRESS_INTERVAL_MS);
        },
      });
      this.#dropPendingProgress();
      this.#say(outcome(result));
      if (result.cancelled) return;
      this.#notes.prepend(...lossItems(result));
      this.#progress(1);
      if (exporter.id === "video") askForNotices();
    } catch (error) {
      // After cancelling, exporters may fail in different ways. None of these errors is shown.
      if (!signal.aborted) throw error;
    } finally {
      this.#dropPendingProgress();
      App.off("ui:toast", this.#note);
      this.#abort = null;
      App.state.exportingUI = false;
      this.#closeButton.textContent = "Đóng";
    }
  }

  readonly #showProgress = (): void => {
    const { fraction, message } = this.#pendingProgress!;
    this.#dropPendingProgress();
    this.#progress(fraction);
    if (message) this.#say(message);
  };

  #dropPendingProgress(): void {
    clearTimeout(this.#progressTimer);
    this.#progressTimer = this.#pendingProgress = undefined;
  }

  readonly #note = ({ message, kind }: Events["ui:toast"]): void => {
    if (kind === "warn") this.#notes.prepend(util.h("li", { text: message }));
  };

  #setRunning(on: boolean): void {
    this.#running = on;
    this.#startButton.disabled = on;
    // The running export doesn't follow changes, so the form must go on showing what is being exported.
    this.#form.setLocked(on);
  }

  #progress(fraction: number): void {
    const percent = Math.round(util.clamp(fraction, 0, 1) * 100);
    this.#fill.style.width = `${percent}%`;
    this.#bar.ariaValueNow = String(percent);
  }

  #say(text: string, error = false): void {
    this.#status.textContent = text;
    this.#status.classList.toggle("error", error);
  }
}

UI.exportDialog = (exporterId) => {
  exportSteps.each((step) => step.run());
  return new ExportDialog(exporterId).handle;
};
