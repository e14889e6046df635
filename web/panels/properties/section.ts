import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconEl } from "../../ui/icons";

const { h } = util;

/** Adds a foldable section to the properties panel. All layers share the folded state. */
export function section(
  container: HTMLElement,
  title: string,
  build: (body: HTMLElement) => void,
  folded = false,
  key = title,
): void {
  const head = h("div", { class: "sec-head psec-head" }, iconEl("chevron", 12), h("span", { text: title }));
  const body = h("div", { class: "psec-body" });
  UI.collapse.bind(`sec:${key}`, head, body, folded);
  container.append(head, body);
  build(body);
}
