/*
 * Lets the user pick a screen or window in a dialog and passes the answer to the desktop host. A
 * request from the host goes through `bindNativePicker` to `showSourcePicker`, which sorts the
 * sources, marks the program's own windows and has `fill` draw the cards. A click on a card stores
 * the pick in `Recorder._lastPick` and settles the promise, whose result is sent back under the
 * request's id.
 */
import type { CaptureSource, DisplayPickRequest, DisplayPickResult } from "../../../../main/bridge-types";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { pushModal } from "../../../ui/modal";
import { type RecordApi, Recorder } from "../screen-api";
import { isOwnSource, isScreen, sortSources } from "./sources";
import "./source-picker.css";

const { h } = util;
/**
 * Stays false while there is no native host, so a later call can still bind. Once true, the
 * callbacks aren't registered again.
 */
let bound = false;

function card({ id, name, own, thumbnail }: CaptureSource, choose: (id: string) => void): HTMLElement {
  const picture = thumbnail
    ? h("img", { class: "svl-src-thumb", src: thumbnail, alt: "", draggable: "false" })
    : h("span", { class: "svl-src-thumb ph" });
  // Only the visible text gets the suffix. The tooltip keeps the plain name.
  const text = own ? `${name} (cửa sổ ứng dụng này)` : name;
  return h(
    "button",
    {
      class: `svl-src-card${own ? " own" : ""}`,
      type: "button",
      title: name,
      dataset: { sid: id },
      onclick: () => choose(id),
    },
    picture,
    h("span", { class: "svl-src-name", text }),
  );
}

function fill(grid: HTMLElement, sources: readonly CaptureSource[], choose: (id: string) => void): void {
  const screens = sources.filter(isScreen);
  const others = sources.filter((one) => !isScreen(one));
  // Gives false for an empty list, so that no heading stands without cards.
  const section = (title: string, list: readonly CaptureSource[]) =>
    list.length > 0 && [h("div", { class: "svl-src-sec" }, title), list.map((one) => card(one, choose))];
  const empty = h("p", { class: "hint" }, "Không tìm thấy màn hình / cửa sổ.");
  const content = [section("Màn hình", screens), section("Cửa sổ", others)].flat(3);
  // With one screen and no windows, the flattened content is heading, card, false, and the filter
  // drops the false. The message also appears when hiding the program's own windows leaves
  // nothing.
  grid.replaceChildren(...(sources.length ? content.filter((one) => one instanceof Node) : [empty]));
}

/**
 * A dialog for choosing the screen or window to capture. Only the desktop app needs it, because browsers have a
 * dialog of their own.
 */
export const sourcePicker = {
  showSourcePicker({ id, sources: given, ownId }: DisplayPickRequest): Promise<DisplayPickResult> {
    // The marks are set on copies, so the objects in the request stay unchanged.
    const sources = sortSources(given).map((one) => ({ ...one, own: isOwnSource(one, ownId) }));
    return new Promise((resolve) => {
      const finish = (result: Omit<DisplayPickResult, "id">) => {
        // The listener was added for the capture phase and is only removed if the same flag is
        // given here.
        window.removeEventListener("keydown", onKey, true);
        overlay.remove();
        closeModal();
        resolve({ id, ...result });
      };
      const choose = (sourceId: string) => {
        const source = sources.find((one) => one.id === sourceId);
        const { display_id = "", kind, name } = source ?? {};
        // Cancelling doesn't come through here, so it leaves the previous pick in place.
        Recorder._lastPick = source ? { sourceId, display_id, kind, name } : { sourceId };
        finish({ sourceId });
      };
      const cancel = () => finish({ canceled: true });
      const onKey = (event: KeyboardEvent) => {
        if (event.key !== "Escape") return;
        event.preventDefault();
        // The listener runs in the capture phase on the window, so stopping the event here keeps
        // Escape from handlers further down the page.
        event.stopImmediatePropagation();
        cancel();
      };
      const shot = Recorder._pendingMode === "shot";
      const grid = h("div", { class: "svl-src-grid" });
      const hide = h("input", { type: "checkbox" });
      // Each change draws the grid anew from the full sorted list, so unticking the box brings the
      // windows back in their old places.
      const show = () => fill(grid, hide.checked ? sources.filter(({ own }) => !own) : sources, choose);
      hide.addEventListener("change", show);
      const overlay = h(
        "div",
        { class: "dlg-overlay svl-src-overlay", tabindex: -1 },
        h(
          "div",
          { class: "svl-src-box" },
          h("h2", null, `Chọn màn hình / cửa sổ để ${shot ? "chụp" : "quay"}`),
          h("label", { class: "svl-src-hide" }, hide, " Ẩn cửa sổ ứng dụng này"),
          grid,
          h(
            "div",
            { class: "svl-src-actions" },
            h("button", { class: "btn", type: "button", onclick: cancel }, "Hủy"),
          ),
        ),
      );
      show();
      document.body.append(overlay);
      const closeModal = pushModal({ el: overlay });
      window.addEventListener("keydown", onKey, true);
      overlay.focus();
    });
  },

  bindNativePicker() {
    const host = globalThis.svlNative;
    if (!host || bound) return;
    bound = true;
    host.onDisplayPick?.(async (request) => {
      const { id } = request;
      // A rejected promise counts as cancelled, so the host still gets an answer with the id of
      // its request.
      const answer = await Recorder.showSourcePicker(request).catch(() => null);
      host.sendDisplayPickResult?.(answer ?? { id, canceled: true });
    });
    host.onDisplayPickError?.((error) => {
      const told = error ?? { message: "Lỗi chọn nguồn quay" };
      UI.toast(Recorder.explainGdmError(told), "error");
    });
    host.onRecBarAction?.((action) => Recorder._onBarAction(action));
  },
} satisfies Partial<RecordApi>;
