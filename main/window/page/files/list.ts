import { withoutAccents } from "../../../../web/core/text";
import { values } from "../../../../web/core/util/values";
import type { Entry } from "../../files/types";
import { h, icon } from "./parts";

const ICONS: [string, RegExp][] = [
  ["film", /\.(mp4|webm|mov|m4v|mkv|ogv|avi)$/i],
  ["image", /\.(png|jpe?g|webp|gif|bmp|svg|avif|psd|psb)$/i],
  ["music", /\.(mp3|wav|m4a|aac|og[ga]|opus|flac|caf)$/i],
  ["layers", /\.(kivrel|svl)$/i],
];
/**
 * The user finds a file by typing the first letters of its name. After a pause of this many milliseconds, the next
 * letter begins a new search.
 */
const TYPING_PAUSE_MS = 900;

const day = new Intl.DateTimeFormat("vi", { dateStyle: "short" });
const clock = new Intl.DateTimeFormat("vi", { timeStyle: "short" });

function iconOf({ name, folder }: Entry): string {
  return folder ? "folder" : (ICONS.find(([, names]) => names.test(name))?.[0] ?? "save");
}

function row(entry: Entry): HTMLElement {
  return h(
    "div",
    { class: "ui-row files-row", role: "option", title: entry.name },
    icon(iconOf(entry)),
    h("span", { class: "files-name", text: entry.name }),
    h("span", { class: "files-size", text: entry.folder ? "" : values.fmtBytes(entry.size) }),
    h("span", { class: "files-time", text: `${day.format(entry.time)} ${clock.format(entry.time)}` }),
  );
}

const plain = (text: string) => withoutAccents(text).toLowerCase();

/**
 * The list of files and subfolders in the dialog. `current` is the index of the current entry. Several entries can be
 * selected only if the dialog asks for several files.
 */
export class List {
  readonly el = h("div", {
    class: "files-list",
    role: "listbox",
    tabindex: 0,
    "aria-label": "Tệp và thư mục",
  });
  private entries: Entry[] = [];
  private rows: HTMLElement[] = [];
  private current = -1;
  private rangeStart = 0;
  private readonly selected = new Set<number>();
  private typed = { text: "", time: 0 };

  constructor(
    private readonly several: boolean,
    private readonly on: { choose(): void; open(): void },
  ) {
    this.el.addEventListener("click", (event) => this.handleClick(event));
  }

  show(entries: Entry[], select?: string): void {
    this.entries = entries;
    this.rows = entries.map(row);
    this.selected.clear();
    this.current = -1;
    const empty = h("p", { class: "hint files-empty", text: "Không có gì để chọn ở đây." });
    this.el.replaceChildren(...(entries.length ? this.rows : [empty]));
    this.el.scrollTop = 0;
    const found = entries.findIndex(({ name }) => name === select);
    if (found >= 0) this.selectEntry(found);
  }

  /** Returns the selected entries. If several are selected, folders are left out. */
  chosen(): Entry[] {
    const all = [...this.selected].sort((a, b) => a - b).map((i) => this.entries[i]);
    return all.length > 1 ? all.filter(({ folder }) => !folder) : all;
  }

  clear(): void {
    this.selected.clear();
    this.showSelection();
  }

  /** Handles a key press in the list. Returns true if the list has used the key. */
  handleKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
    const page = Math.max(1, Math.floor(this.el.clientHeight / (this.rows[0]?.offsetHeight || 24)) - 1);
    const last = this.entries.length - 1;
    const to: Record<string, number> = {
      ArrowDown: this.current + 1,
      ArrowUp: this.current - 1,
      PageDown: this.current + page,
      PageUp: this.current - page,
      Home: 0,
      End: last,
    };
    if (key in to && !altKey) {
      if (last >= 0) this.selectEntry(values.clamp(to[key], 0, last), shiftKey);
      return true;
    }
    if ((ctrlKey || metaKey) && key.toLowerCase() === "a" && this.several) {
      for (const [i, { folder }] of this.entries.entries()) if (!folder) this.selected.add(i);
      this.showSelection();
      return true;
    }
    if (key.length !== 1 || ctrlKey || metaKey || altKey) return false;
    this.typeLetter(key);
    return true;
  }

  /**
   * Removes the last letter of the search text; returns false if there is none. Vietnamese input programs send
   * Backspace and then the accented letter when the user adds an accent.
   */
  removeTypedLetter(): boolean {
    const { text, time } = this.typed;
    if (!text || performance.now() - time >= TYPING_PAUSE_MS) return false;
    this.typed = { text: text.slice(0, -1), time };
    return true;
  }

  private typeLetter(letter: string): void {
    const now = performance.now();
    const text = now - this.typed.time < TYPING_PAUSE_MS ? this.typed.text + letter : letter;
    this.typed = { text, time: now };
    const wanted = plain(text);
    const found = this.entries.findIndex(({ name }) => plain(name).startsWith(wanted));
    if (found >= 0) this.selectEntry(found);
  }

  private handleClick(event: MouseEvent): void {
    const i = this.rows.indexOf((event.target as Element).closest<HTMLElement>(".files-row") as HTMLElement);
    if (i < 0) {
      this.clear();
      return;
    }
    const add = this.several && (event.ctrlKey || event.metaKey);
    if (!add) this.selectEntry(i, event.shiftKey);
    else {
      this.current = this.rangeStart = i;
      if (!this.selected.delete(i)) this.selected.add(i);
      this.showSelection();
    }
    if (event.detail === 2 && !add && !event.shiftKey) this.on.open();
  }

  private selectEntry(to: number, stretch = false): void {
    this.current = to;
    if (!stretch || !this.several) this.rangeStart = to;
    this.selected.clear();
    for (let i = Math.min(this.rangeStart, to); i <= Math.max(this.rangeStart, to); i++) this.selected.add(i);
    this.showSelection();
    this.rows[to].scrollIntoView({ block: "nearest" });
  }

  private showSelection(): void {
    for (const [i, el] of this.rows.entries()) {
      el.classList.toggle("selected", this.selected.has(i));
      el.ariaSelected = String(this.selected.has(i));
    }
    this.on.choose();
  }
}
