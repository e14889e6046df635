/*
 * Builds the panel that lists effects as buttons, grouped by pack, with boxes for duration and
 * intensity. `buildSection` creates the frame and remembers it in `shown`; `QuickFx.paint` fills
 * it and is called again after imports and removals. A click applies the effect to the layer that
 * `getLayer` returns at that moment. Loading the module sets `QuickFx.paint`, so it must be
 * imported before others use that method.
 */
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { numberBox, numberIn } from "../../../ui/fields/number-box";
import { iconButton } from "../../../ui/icons";
import { type EffectPack, type PackedEffect, type QuickEffect, QuickFx } from "../quick-fx-api";

const { h } = util;

/**
 * The section built last. Earlier ones are no longer repainted.
 */
let shown: { list: HTMLElement; getLayer(): Layer | null } | null = null;

function setting(
  title: string,
  min: number,
  max: number,
  step: number,
  read: () => number,
  write: (text: string) => void,
) {
  const input = numberBox(read(), { class: "f-input fx-number", min, max, step, title });
  input.addEventListener("change", () => {
    // An empty box passes "" on, so that `write` can choose a default; the intensity then becomes
    // 100.
    write(input.value && String(numberIn(input)));
    // Shows the value that is now in force, which may differ from what was typed.
    input.value = String(read());
  });
  // Keys typed into the box must not reach handlers further up the page, such as those for
  // shortcuts.
  input.addEventListener("keydown", (event) => event.stopPropagation());
  return input;
}

const settings = () =>
  h(
    "div",
    { class: "fx-settings" },
    h("span", null, "Thời lượng"),
    setting("Thời lượng hiệu ứng (giây)", 0.1, 8, 0.05, QuickFx.duration, QuickFx.setDuration),
    h("span", null, "s"),
    h("span", null, "Cường độ"),
    setting("Cường độ (%)", 0, 200, 5, QuickFx.intensity, (text) =>
      QuickFx.setIntensity(text.trim() === "" || Number.isNaN(Number(text)) ? 100 : text),
    ),
    "%",
  );

function effectButton(effect: QuickEffect, imported: boolean): HTMLElement {
  const button = h(
    "button",
    { class: "btn small", type: "button", title: effect.description || effect.name },
    effect.name,
  );
  button.addEventListener("click", () => {
    // Looked up at the click, so an effect that is no longer found does nothing.
    const found = QuickFx.findEffect(effect.id);
    if (found) QuickFx.applyEffect(found, { layer: shown?.getLayer() ?? null });
  });
  if (!imported) return button;
  const remove = h("button", { class: "fx-remove", type: "button", title: "Xóa mẫu này" }, "×");
  remove.addEventListener("click", () => void QuickFx.removeEffect(effect.id));
  return h("span", { class: "fx-own" }, button, remove);
}

function packGroup(pack: EffectPack | EffectPack<PackedEffect>, imported: boolean): HTMLElement {
  const head = h("div", { class: "fx-pack" }, h("b", null, pack.packName));
  if (imported) {
    const remove = iconButton("trash", "Xóa cả gói", async () => {
      const question = `Xóa gói "${pack.packName}" và mọi hiệu ứng trong gói?`;
      if (await UI.confirm(question)) await QuickFx.removePack(pack.packId);
    });
    // Without an author and a version this is just "v1".
    const badge = `${pack.author ? `${pack.author} · ` : ""}v${pack.version || 1}`;
    head.append(h("span", { class: "hint" }, badge), remove);
  }
  const buttons = pack.effects.map((effect) => effectButton(effect, imported));
  return h("div", null, head, h("div", { class: "fx-effects" }, buttons));
}

QuickFx.paint = () => {
  if (!shown) return;
  const own = QuickFx.currentPacks().map((pack) => packGroup(pack, true));
  // The built-in pack comes first. The groups are replaced together, so painting twice doesn't
  // double them.
  shown.list.replaceChildren(packGroup(QuickFx.builtinPack(), false), ...own);
};

export function buildSection(container: HTMLElement, _layer: Layer, { field, getLayer }: SectionPort): void {
  const list = h("div", { class: "fx-packs" });
  const load = field.button({ label: "Nhập gói (.kivfx)", run: () => void QuickFx.pickPack() }).el;
  load.title =
    "Nhập gói hiệu ứng .kivfx (cũng nhận .svlfx). Gói trùng packId sẽ được cập nhật, không nhân bản.";
  const save = field.button({ label: "Xuất gói (.kivfx)", run: QuickFx.exportDialog }).el;
  save.title = "Xuất các hiệu ứng đã nhập thành gói .kivfx để chia sẻ / bán.";
  container.append(
    settings(),
    list,
    h("div", { class: "fx-effects" }, load, save),
    h(
      "p",
      { class: "hint" },
      "Bấm một mẫu để áp cho lớp đang chọn (tại điểm vào / đầu phát / điểm ra tuỳ mẫu). Nhập gói .kivfx (vẫn mở được .svlfx cũ) để thêm mẫu mới mà không cần cài lại app. Gói lưu trên máy này.",
    ),
  );
  // Must precede `paint`, which would otherwise do nothing or fill the previous section's list.
  shown = { list, getLayer };
  QuickFx.paint();
}
