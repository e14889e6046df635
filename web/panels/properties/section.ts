import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconEl } from "../../ui/icons";

const { h } = util;

/**
 * Adds a foldable section to the properties panel. All layers share the folded state.
 *
 * With `onLateBuild`, the content of a folded section is only built when the user unfolds the section for the first
 * time. `onLateBuild` is called after that.
 */
export function section(
  container: HTMLElement,
  title: string,
  build: (body: HTMLElement) => void,
  folded = false,
  key = title,
  onLateBuild?: () => void,
): void {
  const head = h("div", { class: "sec-head psec-head" }, iconEl("chevron", 12), h("span", { text: title }));
  const body = h("div", { class: "psec-body" });
  UI.collapse.bind(`sec:${key}`, head, body, folded);
  container.append(head, body);
  if (!onLateBuild || !body.hidden) {
    build(body);
    return;
  }
  // This listener runs after that of `UI.collapse`, which has already shown the content.
  const unfold = () => {
    if (body.hidden) return;
    head.removeEventListener("click", unfold);
    try {
      build(body);
    } catch (error) {
      console.error(`[${title}]`, error);
    }
    onLateBuild();
  };
  head.addEventListener("click", unfold);
}
