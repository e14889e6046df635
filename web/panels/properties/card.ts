import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconButton } from "../../ui/icons";

const { h } = util;

/** Creates a foldable card. A click on the header doesn't fold it, because the header has controls of its own. */
export function card(
  container: HTMLElement,
  key: string,
  title: string,
  head: readonly HTMLElement[],
): HTMLElement {
  const fold = iconButton("chevron", title, undefined, 12);
  fold.classList.add("card-fold");
  const bar = h("div", { class: "prop-card-head" }, fold, [...head]);
  const body = h("div", { class: "prop-card-body" });
  container.append(h("div", { class: "prop-card" }, bar, body));
  UI.collapse.bind(key, bar, body, false, { only: ".card-fold" });
  return body;
}
