import { handOver } from "../deliveries";

export type Child = Node | string | number | null | undefined | false | Child[];

// biome-ignore lint/suspicious/noExplicitAny: listeners of every event type and values of every attribute
export type ElementProps = Record<string, any>;

const AS_PROPERTY = new Set(["value", "checked", "disabled", "selected"]);

function setStyle(element: HTMLElement, style: string | Record<string, string | number>): void {
  if (typeof style === "string") {
    element.setAttribute("style", style);
    return;
  }
  for (const [name, value] of Object.entries(style)) {
    if (name.startsWith("--")) element.style.setProperty(name, String(value));
    else (element.style as unknown as Record<string, unknown>)[name] = value;
  }
}

function setProp(element: HTMLElement, name: string, value: unknown): void {
  if (name === "class") element.className = String(value);
  else if (name === "style") setStyle(element, value as string);
  else if (name === "html") element.innerHTML = String(value);
  else if (name === "text") element.textContent = String(value);
  else if (name === "dataset") Object.assign(element.dataset, value);
  else if (name.startsWith("on") && typeof value === "function") {
    element.addEventListener(name.slice(2).toLowerCase(), value as EventListener);
  } else if (AS_PROPERTY.has(name)) (element as unknown as Record<string, unknown>)[name] = value;
  else element.setAttribute(name, value === true ? "" : String(value));
}

function append(element: HTMLElement, child: Child): void {
  if (child === null || child === undefined || child === false) return;
  if (Array.isArray(child)) for (const one of child) append(element, one);
  else element.append(child instanceof Node ? child : String(child));
}

let last: { key: string; x: number; y: number; time: number } | null = null;

export const dom = {
  /** Builds one element. `html` is for markup of this program only; texts go through `text` or a child. */
  h<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    props?: ElementProps | null,
    ...children: Child[]
  ): HTMLElementTagNameMap[K] {
    const element = document.createElement(tag);
    for (const [name, value] of Object.entries(props ?? {})) {
      if (value !== null && value !== undefined && value !== false) setProp(element, name, value);
    }
    append(element, children);
    return element;
  },

  /** Hands a finished file to the user; who wants to take it joins `deliveries`. Null when the user turned it down. */
  download: handOver,

  /**
   * When the user did what is being handled now. A busy page may only come to it much later, and still has to
   * know two quick presses from two slow ones.
   */
  inputTime: (): number => globalThis.event?.timeStamp || performance.now(),

  /**
   * Whether this press is the second one on the same target. Works on presses because the first one
   * may rebuild the element, which hides the browser's own double click. `near`: pixels between the two.
   */
  isDouble(key: string, x = 0, y = 0, near = 8): boolean {
    const time = dom.inputTime();
    const pair = last?.key === key && time - last.time < 450 && Math.hypot(x - last.x, y - last.y) < near;
    last = pair ? null : { key, x, y, time };
    return pair;
  },
};
