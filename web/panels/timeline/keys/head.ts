import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { accessorOf } from "../../../model/anim/static";
import { iconEl } from "../../../ui/icons";
import type { ClipHint } from "../api";

interface ButtonLook {
  icon: string;
  title: string;
  class?: string;
  on: boolean;
  run(event: MouseEvent): void;
}

function button({ icon, title, on, run, ...look }: ButtonLook): HTMLElement {
  return util.h(
    "button",
    {
      class: `tl-ib ${look.class ?? ""} ${on ? "on" : ""}`,
      title,
      onPointerdown: (event: Event) => event.stopPropagation(),
      onClick(event: MouseEvent) {
        event.stopPropagation();
        run(event);
      },
    },
    iconEl(icon, 13),
  );
}

const isKeysOnly = (prop: string) => accessorOf(prop)?.keysOnly;

function stopwatch(layer: Layer, prop: string): HTMLElement {
  const { id } = layer;
  const keysOnly = isKeysOnly(prop);
  return button({
    icon: "stopwatch",
    title: keysOnly ? "Bật/tắt keyframe" : "Bật/tắt keyframe (Alt+bấm: biểu thức)",
    on: Anim.hasKeys(layer, prop),
    run({ altKey }) {
      if (altKey && App.Expr && !keysOnly) App.Expr.open(id, prop);
      else Anim.toggleStopwatch(id, prop);
    },
  });
}

export const KEY_HERE = "tl-keyhere";

function keyHere({ id }: Layer, prop: string, on: boolean): HTMLElement {
  return button({
    icon: "star",
    title: "Thêm/xóa keyframe tại đầu phát",
    class: KEY_HERE,
    on,
    run: () => Anim.toggleKeyHere(id, prop),
  });
}

function expression(layer: Layer, prop: string): HTMLElement | null {
  const { Expr } = App;
  // Older projects may contain expressions on properties that don't support them. These have no editor.
  if (!Expr?.has(layer, prop) || isKeysOnly(prop)) return null;
  const on = Expr.isOn(layer, prop);
  return button({
    icon: "expr",
    title: `Biểu thức ${on ? "(đang bật)" : "(đang tắt)"} - bấm để sửa`,
    class: Expr.error(layer, prop) ? "failing" : "",
    on,
    run: () => Expr.open(layer.id, prop),
  });
}

/**
 * Returns a label that tells to which clip of the timeline row a property belongs: the clip's name or, if all clips
 * have the same name (`hint.same`), its number. Returns null if no label is needed: if the row has only one clip, or if
 * all clips have the same name and the user hasn't unfolded several of them (`hint.many`).
 */
function clipLabel(layer: Layer, hint: ClipHint | null): HTMLElement | null {
  if (hint && !hint.same) return util.h("span", { class: "tl-propclip" }, layer.name);
  return hint?.many ? util.h("span", { class: "tl-propidx" }, `#${hint.idx}`) : null;
}

const shownStates = new WeakMap<HTMLElement, string>();

/**
 * Updates the left part of a row that shows a property's keyframes. The buttons are only built again if something
 * that they show has changed.
 */
export function showHead(head: HTMLElement, layer: Layer, prop: string, hint: ClipHint | null): void {
  const label = Anim.propLabel(layer, prop);
  const here = Anim.hasKeys(layer, prop) && Boolean(Anim.keyAt(layer, prop, App.state.time));
  const { Expr } = App;
  const expr = Expr?.has(layer, prop) && [Expr.isOn(layer, prop), Expr.error(layer, prop)];
  const state = JSON.stringify([label, layer.name, hint, Anim.hasKeys(layer, prop), expr]);
  if (shownStates.get(head) !== state) {
    shownStates.set(head, state);
    const name = util.h("span", { class: "tl-proplabel" }, label);
    const title = hint ? `${layer.name} › ${label}` : label;
    head.replaceChildren(
      util.h("span", { class: "tl-name", title }, clipLabel(layer, hint), name),
      stopwatch(layer, prop),
      Anim.hasKeys(layer, prop) ? keyHere(layer, prop, here) : util.h("span", { class: "tl-ib ph" }),
      expression(layer, prop) ?? "",
    );
  }
  head.querySelector(`.${KEY_HERE}`)?.classList.toggle("on", here);
}
