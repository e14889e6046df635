/*
 * Draws the host's file dialog in the page and turns clicks and keys into steps for the host. The
 * panel never reads the disk: it sends a step, and the host's answer arrives in `showReply` as a
 * new folder view, a problem or a question about replacing a file. `view` is the folder on
 * display, and steps that take or create something name its path, so the host knows which folder
 * is meant. A question takes the place of the footer and makes the rest of the dialog inert until
 * it is closed.
 */
import dialogStyle from "../../../../web/ui/dialog.css?inline";
import controls from "../../../../web/ui/style/controls.css?inline";
import variables from "../../../../web/ui/style/variables.css?inline";
import type { DialogKind, Entry, FolderView, Opening, Place, Reply, Step } from "../../files/types";
import { refocus } from "../refocus";
import { type Asking, questionBar } from "./ask";
import own from "./files.css?inline";
import { List } from "./list";
import { button, h, icon } from "./parts";

const TITLES: Record<DialogKind, [title: string, button: string]> = {
  save: ["Lưu thành", "Lưu"],
  open: ["Mở tệp", "Mở"],
  "open-many": ["Mở tệp", "Mở"],
  folder: ["Chọn thư mục", "Chọn"],
};
const FOCUSABLE = "button, input, select, [tabindex]";

/**
 * Returns the dialog's styles. They include the colour and size variables, because the page's variables may be
 * missing.
 */
function dialogStyles(): CSSStyleSheet {
  const made = new CSSStyleSheet();
  // `:root` matches nothing inside a shadow tree, so the variables are defined on `:host` instead.
  // The dialog's own styles come last and win over equally specific rules before them.
  made.replaceSync([variables.replaceAll(":root", ":host"), controls, dialogStyle, own].join("\n"));
  return made;
}

export class Panel {
  private readonly host = h("div");
  /**
   * With a closed root, the `shadowRoot` property of the element is null for the page's scripts.
   * The document reports only the host element as focused, so the focus has to be read from this
   * root.
   */
  private readonly root = this.host.attachShadow({ mode: "closed" });
  private readonly list: List;
  private readonly name = h("input", {
    class: "f-input wide",
    type: "text",
    "aria-label": "Tên tệp",
    spellcheck: "false",
  });
  private readonly filter = h("select", { class: "f-input files-filter", "aria-label": "Loại tệp" });
  private readonly trail = h("nav", { class: "files-trail", "aria-label": "Đường dẫn" });
  private readonly note = h("p", { class: "files-note", role: "alert", hidden: true });
  private readonly places: HTMLElement;
  private readonly mainButton: HTMLButtonElement;
  private readonly foot: HTMLElement;
  private readonly dialog: HTMLDialogElement;
  /**
   * The question on display, or undefined while the footer is in its place.
   */
  private asking: HTMLElement | undefined;
  private view: FolderView;

  constructor(
    private readonly opening: Opening,
    private readonly sendStep: (step: Step) => void,
  ) {
    const { kind, name, filters, view } = opening;
    const [title, label] = TITLES[kind];
    this.view = view;
    this.list = new List(kind === "open-many", {
      choose: () => this.updateControls(),
      open: () => this.submit(),
    });
    this.mainButton = button(label, () => this.submit(), "primary");
    this.places = h("div", { class: "files-places" }, ...this.placeButtons());
    // The value of an option is its index in `filters`, which `visible` uses to look up the
    // extensions.
    this.filter.append(...filters.map((one, i) => h("option", { value: i, text: describe(one) })));
    this.filter.addEventListener("change", () => this.list.show(this.visible()));
    this.name.value = name;
    this.name.addEventListener("input", () => this.updateControls());
    this.foot = h(
      "div",
      { class: "dlg-foot" },
      this.note,
      button("Hủy", () => sendStep(null)),
      this.mainButton,
    );
    this.dialog = h(
      "dialog",
      { class: "dlg files", "aria-label": title },
      ...this.body(title),
    ) as HTMLDialogElement;
    this.start();
  }

  remove(): void {
    this.dialog.close();
    this.host.remove();
    refocus();
  }

  /**
   * The note belongs to the previous step, so each reply hides it before a new problem can show it
   * again.
   */
  showReply(reply: Reply): void {
    this.note.hidden = true;
    if ("view" in reply) this.show(reply.view, reply.select);
    else if ("problem" in reply) this.showProblem(reply.problem);
    else if ("replace" in reply) {
      const text = `"${reply.replace}" đã có ở đây. Thay tệp cũ bằng tệp mới?`;
      // The question closes before `run` is called, which puts the focus back on the name field.
      // `submit` therefore takes the name from the field, this time with `sure` set.
      this.ask({ text, yes: "Thay tệp cũ", no: "Không thay", run: () => this.submit(true) });
    }
  }

  /** Handles a key press. Returns true if the browser's default action must be prevented. */
  handleKey(event: KeyboardEvent): boolean {
    // False leaves the key to the browser. This matters during composition, when Enter or Escape
    // belongs to the input method and must not submit or cancel.
    if (event.type !== "keydown" || event.isComposing) return false;
    const focus = this.root.activeElement;
    if (event.key === "Escape") {
      // The first Escape only closes an open question; the next one cancels the dialog.
      if (this.asking) this.closeQuestion();
      else this.sendStep(null);
      return true;
    }
    if (event.key === "Tab") return this.moveFocus(event.shiftKey);
    // Buttons and the file type field keep the browser's own handling, so that Enter presses the
    // focused button, for example "no", and not the main one.
    if (focus instanceof HTMLButtonElement || focus instanceof HTMLSelectElement) return false;
    if (event.key === "Enter") {
      if (this.asking) this.asking.querySelector<HTMLElement>(".primary")?.click();
      else this.submit();
      return true;
    }
    // While a question is open, the remaining keys go to its input field and must not move the
    // selection in the list.
    return !this.asking && this.move(event, focus);
  }

  private move(event: KeyboardEvent, focus: Element | null): boolean {
    const typing = focus === this.name;
    const back = event.key === "Backspace" && !typing;
    // Backspace first shortens the search text of the list. It leads to the parent folder only
    // when no recent search text is left.
    if (back && this.list.removeTypedLetter()) return true;
    // With Alt held down, only the up arrow leads to the parent folder; without it, only Backspace
    // outside the name field does.
    const up = event.altKey ? event.key === "ArrowUp" : back;
    if (up) this.goUp();
    if (up) return true;
    if (typing && !/^Arrow(Up|Down)$/.test(event.key)) return false;
    // The up and down arrows lead from the name field into the list, which handles the same key
    // press at once.
    if (typing) this.list.el.focus();
    return this.list.handleKey(event);
  }

  private start(): void {
    const { kind, name, view } = this.opening;
    this.root.adoptedStyleSheets = [dialogStyles()];
    this.root.append(this.dialog);
    document.documentElement.append(this.host);
    // Mouse events in the dialog must not trigger anything in the page behind it.
    const stop = (event: Event) => event.stopPropagation();
    // The listeners wait for the bubbling phase, so the dialog's own handlers run first. Capturing
    // listeners here would stop the events before they reached the buttons.
    for (const type of [
      "pointerdown",
      "pointerup",
      "pointermove",
      "mousedown",
      "mouseup",
      "click",
      "dblclick",
      "wheel",
    ])
      this.host.addEventListener(type, stop);
    // The browser's own cancelling would close the dialog without sending a step, and the host
    // would keep waiting.
    this.dialog.addEventListener("cancel", (event) => event.preventDefault());
    // `showModal` throws if the dialog isn't in the document yet, so the host element must have
    // been added before.
    this.dialog.showModal();
    this.show(view, name);
    if (kind !== "save") {
      this.list.el.focus();
      return;
    }
    this.name.value = name;
    this.name.focus();
    const dot = name.lastIndexOf(".");
    // Selects the name without its extension, so that typing keeps the file type: for `clip.mp4`,
    // the range is 0 to 4. A name without a dot, or with its only dot at the start, is selected as
    // a whole.
    this.name.setSelectionRange(0, dot > 0 ? dot : name.length);
  }

  private body(title: string): (HTMLElement | false)[] {
    const { kind, filters } = this.opening;
    const close = h(
      "button",
      { class: "icon-btn", type: "button", title: "Đóng", "aria-label": "Đóng" },
      icon("close", 14),
    );
    close.addEventListener("click", () => this.sendStep(null));
    const make = () => {
      const run = (name: string) => this.sendStep({ make: name, inside: this.view.path });
      this.ask({ text: "Tên thư mục mới:", yes: "Tạo", no: "Hủy", value: "Thư mục mới", run });
    };
    const fresh = h(
      "button",
      { class: "btn", type: "button", onclick: make },
      icon("plus", 14),
      "Thư mục mới",
    );
    const named = kind === "save" && h("label", { class: "files-label" }, "Tên tệp", this.name);
    return [
      h("div", { class: "dlg-head" }, h("div", { class: "dlg-title", text: title }), close),
      h("div", { class: "files-bar" }, this.trail, kind !== "open" && kind !== "open-many" && fresh),
      h("div", { class: "files-main" }, this.places, this.list.el),
      (kind === "save" || filters.length > 0) &&
        h("div", { class: "files-fields" }, named, filters.length > 0 && kind !== "folder" && this.filter),
      this.foot,
    ];
  }

  private placeButtons(): HTMLElement[] {
    const { places, recent } = this.opening;
    // `show` uses the `data-path` attribute to highlight the open folder. A folder that is listed
    // under both headings is highlighted twice.
    const one = ({ name, path }: Place) =>
      h(
        "button",
        {
          class: "ui-row",
          type: "button",
          title: path,
          dataset: { path },
          onclick: () => this.sendStep({ look: path }),
        },
        icon("folder", 14),
        h("span", { class: "files-name", text: name }),
      );
    const head = (text: string) => h("div", { class: "hint files-head", text });
    return [
      head("Vị trí"),
      ...places.map(one),
      ...(recent.length ? [head("Gần đây"), ...recent.map(one)] : []),
    ];
  }

  private show(view: FolderView, select?: string): void {
    // Must be set first, because `visible` reads the entries from it.
    this.view = view;
    const last = view.trail.length - 1;
    const step = ({ name, path }: Place, i: number) => [
      i > 0 && h("span", { class: "files-slash", text: "›" }),
      h(
        "button",
        {
          class: i === last ? "btn ghost here" : "btn ghost",
          type: "button",
          onclick: () => this.sendStep({ look: path }),
        },
        name,
      ),
    ];
    // The first folder has no slash before it but `false`, which `replaceChildren` would insert as
    // text.
    this.trail.replaceChildren(...view.trail.flatMap(step).filter((el) => el !== false));
    // Scrolls to the end, so that the open folder stays in sight when the path is too long.
    this.trail.scrollLeft = this.trail.scrollWidth;
    for (const el of this.places.querySelectorAll<HTMLElement>("[data-path]"))
      el.classList.toggle("selected", el.dataset["path"] === view.path);
    // The name field contained the path of a folder, which is now open, so the field shows the suggested file name
    // again.
    if (/[\\/]|^~$/.test(this.name.value)) this.name.value = this.opening.name;
    this.list.show(this.visible(), select);
    // The list reports a selection only if it has found `select`, so the controls need an update
    // of their own here.
    this.updateControls();
  }

  /** Returns all folders, and the files that match the chosen file type. */
  private visible(): Entry[] {
    const { kind, filters } = this.opening;
    // Without filters the index finds nothing, and `*` lets all files through.
    const extensions = filters[Number(this.filter.value)]?.extensions ?? ["*"];
    // Upper and lower case don't matter: `mp4` also fits `Clip.MP4`. The added dot keeps `mp4`
    // from fitting a name like `oldmp4`.
    const fits = (name: string) =>
      extensions.some((ext) => ext === "*" || name.toLowerCase().endsWith(`.${ext.toLowerCase()}`));
    return this.view.entries.filter(({ name, folder }) => folder || (kind !== "folder" && fits(name)));
  }

  /** Updates the name field and the main button after a change of the selection. */
  private updateControls(): void {
    const { kind } = this.opening;
    const [first] = this.list.chosen();
    // A selected file lends its name to the field, but not while the user is typing there. Folders
    // leave the field as it is.
    if (kind === "save" && first && !first.folder && this.root.activeElement !== this.name)
      this.name.value = first.name;
    const ready =
      kind === "folder" || (kind === "save" ? this.name.value.trim() !== "" : first !== undefined);
    // When saving, a selected folder enables the button even without a file name, because the
    // button then opens that folder.
    this.mainButton.disabled = !ready && !first;
  }

  private submit(sure = false): void {
    const { kind } = this.opening;
    const { path: inside } = this.view;
    // With the focus in the name field, the typed name counts and the selection in the list is
    // ignored.
    const selected = this.root.activeElement === this.name ? [] : this.list.chosen();
    // If a folder is selected where a file is asked for, the host opens the folder.
    if (selected.length === 1 && selected[0].folder && kind !== "folder")
      this.sendStep({ take: [selected[0].name], inside });
    else if (kind === "save") {
      const name = this.name.value.trim();
      if (name) this.sendStep({ take: [name], inside, sure });
    } else if (selected.length || kind === "folder")
      this.sendStep({ take: selected.map(({ name }) => name), inside });
  }

  private goUp(): void {
    // The last entry of the trail is the open folder, so the one before it is its parent. A trail
    // with a single entry has none, and nothing is sent.
    const up = this.view.trail.at(-2);
    if (up) this.sendStep({ look: up.path });
  }

  private ask(asking: Asking): void {
    // An earlier question has to go first: the footer must be back in the dialog, or replacing it
    // would have no effect.
    this.closeQuestion();
    this.asking = questionBar(asking, () => this.closeQuestion());
    this.foot.replaceWith(this.asking);
    for (const el of this.dialog.children) el.toggleAttribute("inert", el !== this.asking);
  }

  private closeQuestion(): void {
    if (!this.asking) return;
    this.asking.replaceWith(this.foot);
    this.asking = undefined;
    for (const el of this.dialog.children) el.removeAttribute("inert");
    // Inert elements can't take the focus, so this has to follow the loop that removes the
    // attribute.
    (this.opening.kind === "save" ? this.name : this.list.el).focus();
  }

  private showProblem(text: string): void {
    this.note.textContent = text;
    this.note.hidden = false;
  }

  /**
   * Moves the focus to the next control of the dialog. The browser's own handling of Tab would move it out of the
   * page, to the browser's controls.
   */
  private moveFocus(back: boolean): boolean {
    const all = [...this.dialog.querySelectorAll<HTMLElement>(FOCUSABLE)];
    // Leaves out hidden and disabled controls, and while a question is open, everything outside
    // it.
    const stops = all.filter((el) => !el.matches(":disabled, [inert] *") && el.checkVisibility());
    const at = stops.indexOf(this.root.activeElement as HTMLElement);
    // Wraps around at both ends. With 5 stops, Tab on the last gives 5 % 5 = 0, and Shift+Tab on
    // the first gives -1, which `at` counts from the end.
    stops.at((at + (back ? -1 : 1)) % stops.length)?.focus();
    return true;
  }
}

function describe({ name, extensions }: Opening["filters"][number]): string {
  const endings = extensions.filter((ext) => ext !== "*").map((ext) => `.${ext}`);
  // Shows three extensions at most: a filter "Video" with mp4, webm, mov and mkv becomes "Video
  // (.mp4, .webm, .mov…)". If `*` is the only extension, just the name is left.
  const shown = endings.slice(0, 3).join(", ") + (endings.length > 3 ? "…" : "");
  return shown ? `${name} (${shown})` : name;
}
