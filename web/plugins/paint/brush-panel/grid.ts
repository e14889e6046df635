import type { PopupMenuItem } from "../../../core/defs";
import { util } from "../../../core/util";
import { pickTool } from "../../../shell/commands/list-entry";
import { Brush, type BrushKind, type BrushParams } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { askName } from "../../../ui/ask-name";
import type { BrushLibApi, PresetEntry } from "../brush-library-api";

const { h } = util;
const MAX_CACHED_SAMPLES = 120;
const [WIDTH, HEIGHT] = [132, 40];
/** Maximum milliseconds for painting sample strokes in one go. The remaining samples are painted after a pause. */
const MAX_PAINTING_MS = 12;

export interface GridHost {
  lib: BrushLibApi;
  kind(): BrushKind;
  /** Remembers the preset that was chosen last. The button "Cập nhật preset" updates this preset. */
  select(id: string | null): void;
  showMessage(text: string): void;
}

const defaultPreset = (kind: BrushKind): PresetEntry => ({
  id: "default",
  name: "Mặc định (tròn cứng)",
  params: Brush.norm(kind === "eraser" ? { blend: "erase", size: 30 } : {}),
  kind,
  builtin: true,
  fav: false,
});

/** The brush presets as cards, each with a sample stroke. The samples are cached and painted a few at a time. */
export class Grid {
  readonly el = h("div", { class: "bp-grid" });
  favouritesOnly = false;
  readonly #samples = new Map<string, HTMLCanvasElement>();
  #unpainted: { canvas: HTMLCanvasElement; params: BrushParams; key: string }[] = [];
  #frameRequest = 0;

  constructor(readonly host: GridHost) {}

  /** Clears all cached sample strokes. Called when brush tips or presets have changed. */
  clearSamples(): void {
    this.#samples.clear();
  }

  build(): void {
    const { host } = this;
    const all = [defaultPreset(host.kind()), ...host.lib.all()];
    const shown = all.filter((preset) => !this.favouritesOnly || preset.fav);
    this.#unpainted = [];
    this.el.replaceChildren(...shown.map((preset) => this.#card(preset)));
    this.#paintSoon();
  }

  /** Marks the active preset with an asterisk, because its parameters were changed but not saved. */
  markEdited(): void {
    const name = this.el.querySelector(".bp-card.active > .bp-name");
    if (name && Brush.dirty[this.host.kind()] && !name.textContent!.endsWith("*")) name.append(" *");
  }

  #card(preset: PresetEntry): HTMLElement {
    const { id, name, params, builtin, fav } = preset;
    const kind = this.host.kind();
    const active = Brush.activeId[kind] === id;
    const classes = ["bp-card", active && "active", params.blend === "erase" && "erase"];
    const edited = active && Brush.dirty[kind] ? " *" : "";
    const card = h(
      "div",
      {
        class: classes.filter(Boolean).join(" "),
        title: `${name}${builtin ? " (có sẵn)" : ""} — bấm để dùng, chuột phải: thêm`,
      },
      this.#sample(id, params),
      h("span", { class: "bp-name" }, name + edited),
      id !== "default" && this.#star(id, fav),
    );
    card.addEventListener("click", () => this.#use(preset));
    card.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      UI.popupMenu(this.#menu(preset), event.clientX, event.clientY);
    });
    return card;
  }

  #star(id: string, fav: boolean): HTMLElement {
    const star = h(
      "button",
      { class: fav ? "bp-star on" : "bp-star", type: "button", title: "Yêu thích" },
      fav ? "★" : "☆",
    );
    star.addEventListener("click", (event) => {
      event.stopPropagation();
      this.host.lib.toggleFav(id);
    });
    return star;
  }

  #use({ id, name, builtin }: PresetEntry): void {
    const { lib, kind, select } = this.host;
    const remove = () => lib.get(id) && this.#remove(id, name);
    pickTool(builtin ? undefined : remove, ".brush-panel");
    if (id === "default") lib.resetDefaults(kind());
    else lib.apply(id, kind());
    select(id);
  }

  async #remove(id: string, name: string): Promise<void> {
    if (!(await UI.confirm(`Xóa preset "${name}"?`, "Xóa"))) return;
    this.host.lib.remove(id);
    this.host.showMessage("Đã xóa preset");
  }

  #menu(preset: PresetEntry): PopupMenuItem[] {
    const { lib, select, showMessage, kind } = this.host;
    const { id, name, fav, builtin } = preset;
    const use = {
      label: `Áp dụng cho ${kind() === "eraser" ? "Tẩy" : "Cọ"}`,
      run: () => this.#use(preset),
    };
    // The default brush isn't part of the library, so the user can't rename, duplicate or delete it.
    if (id === "default") return [use];
    const duplicate = () => {
      select(lib.duplicate(id));
      showMessage("Đã nhân đôi");
    };
    const rename = () => askName("Đổi tên preset", name, (text) => lib.rename(id, text));
    return [
      use,
      { label: fav ? "Bỏ yêu thích" : "Thêm vào yêu thích", run: () => void lib.toggleFav(id) },
      { label: "Nhân đôi", run: duplicate },
      ...(builtin
        ? []
        : [
            { label: "Đổi tên...", run: rename },
            { label: "Xóa", run: () => void this.#remove(id, name) },
          ]),
      { label: "Xuất .vqbrush (preset này)", run: () => void lib.exportFile([id]) },
    ];
  }

  #sample(id: string, params: BrushParams): HTMLCanvasElement {
    const key = `${id}|${JSON.stringify(params)}`;
    const canvas = h("canvas", { width: WIDTH, height: HEIGHT });
    const cached = this.#samples.get(key);
    if (cached) canvas.getContext("2d")!.drawImage(cached, 0, 0);
    else this.#unpainted.push({ canvas, params, key });
    return canvas;
  }

  #paintSoon(): void {
    cancelAnimationFrame(this.#frameRequest);
    if (this.#unpainted.length) this.#frameRequest = requestAnimationFrame(() => this.#paintSome());
  }

  #paintSome(): void {
    const start = performance.now();
    while (this.#unpainted.length && performance.now() - start < MAX_PAINTING_MS) {
      const { canvas, params, key } = this.#unpainted.shift()!;
      try {
        Brush.previewStroke(canvas, params, { color: "#e9ecf4" });
      } catch (error) {
        console.warn("[Cọ vẽ]", error);
      }
      this.#samples.set(key, canvas);
      const [oldest] = this.#samples.keys();
      if (this.#samples.size > MAX_CACHED_SAMPLES) this.#samples.delete(oldest!);
    }
    this.#paintSoon();
  }
}
