/*
 * Lets the user pick a picture of a hand, mark the pen's tip on it and save both in the layer's
 * settings. A file or saved hand is loaded and scaled down first, while a layer is drawn at the
 * current time. Both ways end in `#choose`, which keeps the source and shows its picture. The
 * button for confirming stays disabled until there is a tip, either known from earlier or clicked
 * now. Confirming then stores a reference to the layer or to an imported media item.
 */
import { App } from "../../../../core/app";
import { reasonOf } from "../../../../core/reasons";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { type DialogHandle, UI } from "../../../../ui/api";
import { type CustomHandApi, type CustomHandEntry, Whiteboard } from "../../whiteboard-api";
import { drawPicture } from "../drawing";
import { loadPicture, PROJECT_COPY_PX, scaled } from "./library";
import { TipView } from "./tip-view";

const { h } = util;

type Tip = [number, number];
/**
 * The kind of source decides what `#confirm` does: a file is imported and added to the saved list,
 * a saved entry is reused, and a layer is stored just by its id.
 */
type Source = { file: File } | { layerId: string } | { entry: CustomHandEntry };

/**
 * Needs a text for each layer type that `candidates` returns, or the list would show "undefined".
 */
const TYPES: Record<string, string> = { drawing: "lớp vẽ", image: "ảnh", comp: "bố cục con" };

function pictureOf(layer: Layer): HTMLCanvasElement {
  const t = App.state.time;
  const size = Renderer.layerSize(layer, t);
  const { w, h: height, cx = 0, cy = 0 } = size;
  // Shrinks but never enlarges: with a limit of 720, a layer of 1440 × 360 gets scale 0.5 and a
  // canvas of 720 × 180. The 1 prevents a division by zero for an empty layer.
  const scale = Math.min(1, PROJECT_COPY_PX / Math.max(w, height, 1));
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(w * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const ctx = canvas.getContext("2d")!;
  ctx.translate(canvas.width / 2, canvas.height / 2);
  ctx.scale(scale, scale);
  // The layer's content is centred on (cx, cy), which this moves to the middle of the canvas.
  ctx.translate(-cx, -cy);
  Renderer.borrowing(() => drawPicture(ctx, layer, t, size));
  return canvas;
}

/**
 * The dialog in which the user chooses a picture for the animated hand that seems to draw a layer, and marks the tip
 * of the pen. The picture is a file, another layer or one that the user has chosen earlier.
 */
class HandDialog {
  #source: Source | null = null;
  /**
   * Increases with every choice of a picture. A picture that loads slowly must not replace one that was chosen later.
   */
  #choiceNumber = 0;
  /**
   * The callback gets the tip as shares of the picture's width and height, so 0.25 is shown as
   * 25%. It uses `#info` and `#ok`, which are set later, so it must not run before the constructor
   * has finished.
   */
  readonly #view = new TipView(([u, v]) => {
    this.#info.textContent = `Đầu bút: ${Math.round(100 * u)}% , ${Math.round(100 * v)}%.`;
    this.#ok.disabled = false;
  });
  readonly #info = h(
    "p",
    { class: "hint" },
    "Chọn ảnh PNG trong suốt hoặc một lớp, rồi BẤM 1 LẦN vào ĐẦU BÚT trên hình.",
  );
  /**
   * Matters just for a layer as the source. Its value is saved as `hide`, and false keeps that
   * layer visible at its own place too.
   */
  readonly #hide = h("input", { type: "checkbox", checked: true });
  readonly #hideRow = h(
    "label",
    { class: "wb-hide", hidden: true },
    this.#hide,
    " Ẩn lớp gốc (để không hiện 2 lần)",
  );
  readonly #layers = h("select", { class: "f-input", "aria-label": "hoặc dùng lớp:" });
  readonly #dialog: DialogHandle;
  readonly #ok: HTMLButtonElement;

  constructor(readonly layer: Layer) {
    this.#dialog = UI.dialog({
      title: "Bàn tay của bạn",
      width: 560,
      content: [this.#sources(), this.#saved(), this.#view.el, this.#info, this.#hideRow],
      buttons: [
        { label: "Hủy" },
        { label: "Dùng làm bàn tay", primary: true, run: () => void this.#confirm() },
      ],
    });
    // The dialog creates the button itself, so it can be looked up only afterwards.
    this.#ok = this.#dialog.el.querySelector<HTMLButtonElement>(".btn.primary")!;
    this.#ok.disabled = true;
  }

  get handle(): DialogHandle {
    return this.#dialog;
  }

  #sources(): HTMLElement {
    const chooser = h("input", { type: "file", accept: "image/png,image/webp,image/*", hidden: true });
    chooser.addEventListener("change", () => {
      const [file] = chooser.files ?? [];
      // Without this, choosing the same file again would cause no change event. The file must be
      // read first, because clearing the value also empties `files`.
      chooser.value = "";
      if (file) void this.#load({ file }, file);
    });
    const candidates = Whiteboard.customHand.candidates(this.layer);
    this.#layers.append(
      h("option", { value: "" }, "— chọn lớp —"),
      ...candidates.map(({ id, name, type }) => h("option", { value: id }, `${name} (${TYPES[type]})`)),
    );
    // Keeps key presses in the list from reaching key handlers further up the page.
    this.#layers.addEventListener("keydown", (event) => event.stopPropagation());
    this.#layers.addEventListener("change", () => this.#chooseLayer(this.#layers.value));
    const upload = h(
      "button",
      { class: "btn", type: "button", onclick: () => chooser.click() },
      "Tải ảnh PNG trong suốt…",
    );
    return h(
      "div",
      { class: "wb-sources" },
      upload,
      chooser,
      h("span", null, "hoặc dùng lớp:"),
      this.#layers,
    );
  }

  #saved(): HTMLElement | null {
    const entries = Whiteboard.customHand.lib();
    if (!entries.length) return null;
    return h(
      "div",
      { class: "wb-sources" },
      "Đã lưu:",
      entries.map((entry) => this.#savedHand(entry)),
    );
  }

  #savedHand(entry: CustomHandEntry): HTMLElement {
    const title = `${entry.name} — dùng lại (đầu bút đã chọn sẵn)`;
    const picture = h("img", { src: entry.png, alt: entry.name });
    const use = () => void this.#load({ entry }, entry.png, entry.tip);
    const remove = h("button", { class: "wb-forget", type: "button", title: "Xóa khỏi danh sách" }, "×");
    const el = h(
      "span",
      { class: "wb-saved" },
      h("button", { class: "btn wb-hand", type: "button", title, onclick: use }, picture),
      remove,
    );
    remove.addEventListener("click", () => {
      // Removes just the saved entry. If this hand is already chosen, `#source` still holds its
      // data and it can be confirmed.
      Whiteboard.customHand.removeLib(entry.id);
      el.remove();
    });
    return el;
  }

  async #load(source: Source, from: Blob | string, tip: Tip | null = null): Promise<void> {
    const choiceNumber = ++this.#choiceNumber;
    try {
      const picture = scaled(await loadPicture(from), PROJECT_COPY_PX);
      // If picture 1 finishes loading after picture 2 was chosen, 1 no longer equals the current
      // number 2 and is dropped. A failed load leaves the earlier choice in place.
      if (choiceNumber === this.#choiceNumber) this.#choose(source, picture, tip);
    } catch (error) {
      UI.toast(reasonOf(error), "error");
    }
  }

  #chooseLayer(id: string): void {
    // Makes a file that is still loading outdated, although the layer's picture itself needs no
    // waiting.
    this.#choiceNumber++;
    const source = App.getLayer(id);
    const { hand, hl } = Whiteboard.cfg(App.getLayer(this.layer.id) ?? this.layer);
    // The stored tip belongs to one particular layer, so it is reused only if that same layer
    // already serves as the hand.
    const known = hand === "layer" && hl?.id === id ? hl.tip : null;
    if (source) this.#choose({ layerId: id }, pictureOf(source), known ?? null);
    else this.#choose(null, null, null);
  }

  #choose(source: Source | null, picture: HTMLCanvasElement | null, tip: Tip | null): void {
    const isLayer = source !== null && "layerId" in source;
    this.#source = source;
    this.#view.show(picture, tip);
    this.#hideRow.hidden = !isLayer;
    this.#ok.disabled = !source || !tip;
    // Setting the value from code fires no change event, so this doesn't call `#chooseLayer`
    // again.
    if (!isLayer) this.#layers.value = "";
    if (!source) return;
    const more = tip ? " (đã chọn — bấm chỗ khác để đổi)" : "";
    this.#info.textContent = `Bấm 1 lần vào ĐẦU BÚT trên hình${more}.`;
  }

  async #confirm(): Promise<void> {
    const { customHand } = Whiteboard;
    const source = this.#source;
    // Read from the view, because a click may have moved the tip since `#choose` passed one in.
    const { tip } = this.#view;
    if (!source || !tip || this.#ok.disabled) return;
    if ("layerId" in source) {
      customHand.set(this.layer, "layer", { id: source.layerId, tip, hide: this.#hide.checked });
      this.#dialog.close();
      return;
    }
    // A second click during the import could add the hand twice. After an error the button is
    // enabled again, so the user can retry.
    this.#ok.disabled = true;
    try {
      const hand =
        "file" in source
          ? await customHand.addImage(source.file, tip)
          : await customHand.useLib({ ...source.entry, tip });
      customHand.set(this.layer, "custom", hand);
      this.#dialog.close();
    } catch (error) {
      UI.toast(reasonOf(error), "error");
      this.#ok.disabled = false;
    }
  }
}

export const handDialog = {
  dialog: (layer) => new HandDialog(layer).handle,
} satisfies Partial<CustomHandApi>;
