import { App } from "../../core/app";
import { reasonOf } from "../../core/reasons";
import { commands, plugins } from "../../core/registry";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { Keyboard } from "./api";
import { commandLabel, type ListActions, type Recording, renderList } from "./editor-list";
import { isModifier } from "./names";
import "./editor.css";

const FILE_NAME = "selvaro-phim-tat.json";
const JSON_TYPE = "application/json";
const NOTE =
  "Bấm vào một phím để đổi (nhấn tổ hợp mới, Esc để hủy). Thay đổi có hiệu lực ngay và được lưu trên máy này. Phím Esc dùng để hủy khi đang ghi nên không gán được cho lệnh khác.";

class KeymapEditor implements ListActions {
  #query = "";
  #recording: Recording | null = null;
  #list = util.h("div", { class: "km-list" });
  #status = util.h("div", { class: "km-status", role: "status" });

  constructor(closed: () => void) {
    const render = () => {
      if (!this.#recording?.conflict) this.#render();
    };
    const stops = [App.on("keymap:changed", render), App.on("registry:changed", render)];
    const search = this.#search();
    UI.dialog({
      title: "Phím tắt (Keyboard Shortcuts)",
      width: 720,
      content: [this.#tools(search), util.h("p", { class: "hint" }, NOTE), this.#list, this.#status],
      buttons: [{ label: "Xong", primary: true }],
      onClose: () => {
        this.#stop();
        for (const stop of stops) stop();
        closed();
      },
    });
    this.#render();
    search.focus();
  }

  record(id: string, slot: number): void {
    this.#recording = { id, slot, conflict: null };
    Keyboard.recorder = (event) => this.#press(event);
    this.#render();
  }

  remove(id: string, slot: number): void {
    this.#stop();
    Keyboard.unbind(id, slot);
  }

  reset(id: string): void {
    this.#stop();
    Keyboard.reset(id);
    this.#say(`Đã đặt lại "${commandLabel(id)}" về mặc định`);
  }

  settle(how: "swap" | "take"): void {
    const recording = this.#recording;
    if (!recording?.conflict) return;
    const { id, slot, conflict } = recording;
    const { combo, other } = conflict;
    this.#stop();
    Keyboard.bind(id, combo, slot, { [how]: true });
    this.#say(
      how === "swap"
        ? `Đã hoán đổi phím ${combo} với "${commandLabel(other)}"`
        : `Đã chuyển phím ${combo} từ "${commandLabel(other)}" sang "${commandLabel(id)}"`,
    );
  }

  cancel(): void {
    this.#stop();
    this.#render();
  }

  #stop(): void {
    this.#recording = null;
    Keyboard.recorder = null;
  }

  #say(text: string): void {
    this.#status.textContent = text;
  }

  #render(): void {
    renderList(this.#list, this.#query, this.#recording, this);
  }

  /** Uses the next key press as the new shortcut. Returns whether the key was used. */
  #press(event: KeyboardEvent): boolean {
    const recording = this.#recording;
    if (!recording || recording.conflict) return false;
    if (isModifier(event.key)) return true;
    if (event.key === "Escape") {
      this.cancel();
      return true;
    }
    const { id, slot } = recording;
    const combo = Keyboard.combo(event);
    const other = Keyboard.owner(combo);
    if (other !== undefined && other !== id) {
      recording.conflict = { combo, other };
      this.#render();
      return true;
    }
    this.#stop();
    Keyboard.bind(id, combo, slot);
    this.#say(`Đã gán ${combo} cho "${commandLabel(id)}"`);
    return true;
  }

  #search(): HTMLInputElement {
    return util.h("input", {
      class: "f-input km-search",
      placeholder: "Tìm lệnh hoặc phím (vd: xóa, Ctrl+Z)...",
      spellcheck: "false",
      onkeydown: (event: KeyboardEvent) => event.stopPropagation(),
      oninput: (event: Event) => {
        this.#query = (event.target as HTMLInputElement).value.trim();
        this.#render();
      },
    });
  }

  #tools(search: HTMLElement): HTMLElement {
    const chooser = util.h("input", { type: "file", accept: `.json,${JSON_TYPE}`, hidden: true });
    chooser.addEventListener("change", () => {
      const file = chooser.files?.[0];
      // Clear the input, so that the same file can be chosen again.
      chooser.value = "";
      if (file) this.#import(file);
    });
    const button = (label: string, onclick: () => void) =>
      util.h("button", { class: "btn", type: "button", onclick }, label);
    return util.h(
      "div",
      { class: "km-tools" },
      search,
      button("Đặt lại tất cả", () => this.#resetAll()),
      button("Xuất JSON", () => this.#export()),
      button("Nhập JSON", () => chooser.click()),
      chooser,
    );
  }

  async #resetAll(): Promise<void> {
    // Stop recording, or the key that answers the question would be recorded.
    this.cancel();
    if (!(await UI.confirm("Đặt lại TẤT CẢ phím tắt về mặc định?", "Đặt lại"))) return;
    Keyboard.resetAll();
    this.#say("Đã đặt lại tất cả phím tắt");
  }

  async #export(): Promise<void> {
    const text = JSON.stringify(Keyboard.exportJSON(), null, 2);
    try {
      const given = await util.download(new Blob([text], { type: JSON_TYPE }), FILE_NAME);
      if (given) this.#say(`Đã xuất tệp ${given.name}`);
    } catch (error) {
      this.#say(`Lỗi: ${reasonOf(error)}`);
    }
  }

  async #import(file: File): Promise<void> {
    try {
      const keymap = JSON.parse(await file.text());
      this.cancel();
      Keyboard.importJSON(keymap);
      this.#say(`Đã nhập cấu hình phím tắt từ ${file.name}`);
      UI.toast("Đã nhập phím tắt", "ok");
    } catch (error) {
      this.#say(`Lỗi: ${reasonOf(error)}`);
      UI.toast(`Không nhập được: ${reasonOf(error)}`, "error");
    }
  }
}

let isOpen = false;

function open(): void {
  if (isOpen) return;
  isOpen = true;
  new KeymapEditor(() => {
    isOpen = false;
  });
}

App.Shortcuts = { open };

commands.add({
  id: "help.keymap",
  menu: ["edit", 70, "line"],
  label: "Phím tắt... (tùy chỉnh)",
  shortcut: "Ctrl+Alt+K",
  category: "Chỉnh sửa",
  run: () => App.Shortcuts.open(),
});
plugins.add({
  id: "shortcuts-panel",
  name: "Bảng phím tắt",
  description: "Xem, tìm và đổi mọi phím tắt (Ctrl+Alt+K); xuất/nhập JSON.",
});
