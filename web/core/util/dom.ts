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

let lastPress: { key: string; x: number; y: number; time: number } | null = null;

export const dom = {
  /**
   * Creates an element. Use `html` only for markup written in this program; other texts must be given as `text` or as
   * children.
   */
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

  /**
   * Gives a finished file to the user. Resolves with null if the user refused it. Add to `deliveries` to change how
   * files are delivered.
   */
  download: handOver,

  /**
   * Time of the input event that is being handled, in milliseconds. A busy page may handle events late, but must
   * still tell a double click from two slow clicks.
   */
  inputTime: (): number => globalThis.event?.timeStamp || performance.now(),

  /**
   * Whether this press is the second one of a double press on the same target. `near` is the largest distance in
   * pixels.
   *
   * The function counts presses itself, because the first press may rebuild the element, and then the browser reports
   * no double click.
   */
  isDouble(key: string, x = 0, y = 0, near = 8): boolean {
    const time = dom.inputTime();
    const pair =
      lastPress?.key === key &&
      time - lastPress.time < 450 &&
      Math.hypot(x - lastPress.x, y - lastPress.y) < near;
    lastPress = pair ? null : { key, x, y, time };
    return pair;
  },
};
