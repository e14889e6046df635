/** The panel in which the user chooses and edits brushes. */
import { panels } from "../../../core/registry";
import "./brush-panel.css";
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Brush, type BrushKind } from "../../../tools/brush/api";
import type { Field } from "../../../ui/api";
import { askName } from "../../../ui/ask-name";
import type { BrushLibApi } from "../brush-library-api";
import { buildForm } from "./form";
import { Grid } from "./grid";

const { h } = util;

interface Action {
  label: string;
  title?: string;
  run(): void;
}

class BrushPanel {
  kind: BrushKind = Brush.kindOfTool();
  selected: string | null = null;
  fields: Field[] = [];
  readonly live = h("canvas", { class: "bp-live", width: 300, height: 56 });
  readonly form = h("div", { class: "bp-form" });
  readonly status = h("div", { class: "bp-status hint" });
  readonly kinds = (["brush", "eraser"] as const).map((kind) => {
    const button = h("button", { class: "btn small", type: "button" }, kind === "eraser" ? "Tẩy" : "Cọ");
    button.addEventListener("click", () => this.show(kind));
    return { kind, button };
  });
  readonly grid: Grid;

  constructor(
    readonly body: HTMLElement,
    readonly lib: BrushLibApi,
  ) {
    this.grid = new Grid({
      lib,
      kind: () => this.kind,
      select: (id) => {
        this.selected = id;
      },
      showMessage: this.say,
    });
    body.classList.add("brush-panel");
    body.append(this.#head(), this.#actions(), this.live, this.grid.el, this.form, this.status);
    this.show(this.kind);
  }

  readonly say = (text: string): void => {
    this.status.textContent = text;
  };

  /** Shows the presets and fields for the brush or the eraser. */
  show(kind: BrushKind): void {
    this.kind = kind;
    for (const one of this.kinds) one.button.classList.toggle("on", one.kind === kind);
    this.rebuild();
  }

  rebuild(): void {
    this.grid.build();
    this.fields = buildForm(this.form, this.kind, this.say);
    this.drawLive();
  }

  drawLive(): void {
    const pen = this.live.getContext("2d")!;
    const { width, height } = this.live;
    const sample = h("canvas", { width, height });
    try {
      Brush.previewStroke(sample, Brush.get(this.kind), { color: App.state.fg, under: "#8a8f9c" });
    } catch (error) {
      console.warn("[Cọ vẽ]", error);
    }
    pen.fillStyle = "#1b1b1b";
    pen.fillRect(0, 0, width, height);
    pen.drawImage(sample, 0, 0);
  }

  #head(): HTMLElement {
    const checkbox = h("input", { type: "checkbox" });
    checkbox.addEventListener("change", () => {
      this.grid.favouritesOnly = checkbox.checked;
      this.grid.build();
    });
    const buttons = this.kinds.map(({ button }) => button);
    const favourites = h("label", { class: "bp-only" }, checkbox, " ★ chỉ yêu thích");
    return h("div", { class: "bp-row" }, h("span", null, "Đang chỉnh:"), buttons, favourites);
  }

  #actions(): HTMLElement {
    const { lib, say } = this;
    const save = (name: string) => {
      this.selected = lib.saveCurrent(this.kind, name);
      say(`Đã lưu preset "${lib.get(this.selected)!.name}"`);
    };
    const update = () => {
      const done = this.selected !== null && lib.updateFromCurrent(this.selected, this.kind);
      say(done ? "Đã cập nhật preset" : "Chọn một preset của bạn (không phải preset có sẵn) để cập nhật");
    };
    const actions: Action[] = [
      {
        label: "Lưu thành preset",
        title: "Lưu tham số hiện tại thành preset của bạn",
        run: () => askName("Lưu thành preset", "Preset của tôi", save),
      },
      { label: "Cập nhật preset", title: "Ghi đè preset của bạn bằng tham số hiện tại", run: update },
      {
        label: "Đặt lại mặc định",
        run: () => {
          lib.resetDefaults(this.kind);
          say("Đã đặt lại tham số mặc định");
        },
      },
      { label: "Nhập .vqbrush", run: () => void App.runCommand("brush.import") },
      {
        label: "Xuất tất cả",
        run: () => {
          lib.exportFile();
          say("Đã xuất bộ preset (.vqbrush)");
        },
      },
    ];
    const buttons = actions.map(({ label, title, run }) => {
      const button = h("button", { class: "btn small", type: "button", title }, label);
      button.addEventListener("click", run);
      return button;
    });
    return h("div", { class: "bp-row" }, buttons);
  }
}

function listen(panel: BrushPanel): void {
  App.on("brush:changed", (change) => {
    if (change?.kind && change.kind !== panel.kind && !change.all) return;
    if (change?.all || change?.preset) {
      panel.rebuild();
      return;
    }
    for (const field of panel.fields) field.refresh();
    panel.drawLive();
    panel.grid.markEdited();
  });
  App.on("brush:presets", () => {
    panel.grid.clearSamples();
    panel.grid.build();
  });
  for (const event of ["brush:tipready", "graphics:restored"] as const) {
    App.on(event, () => {
      panel.grid.clearSamples();
      panel.grid.build();
      panel.drawLive();
    });
  }
  App.on("tool:changed", ({ id }) => {
    if ((id === "brush" || id === "eraser") && id !== panel.kind) panel.show(id);
  });
  App.on("color:changed", () => panel.drawLive());
}

panels.add({
  id: "brush",
  title: "Cọ vẽ",
  dock: "right2",
  order: 12,
  startHidden: true,
  create(body) {
    if (App.BrushLib) listen(new BrushPanel(body, App.BrushLib));
  },
});
