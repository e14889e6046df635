import type { Question } from "../api";
import { refocus } from "./refocus";

const STYLE = `
dialog { width: 440px; padding: 20px; border: 1px solid #3a3f48; border-radius: 8px; background: #23262d;
  color: #e6e8ec; font: 14px/1.5 system-ui, sans-serif; box-shadow: 0 12px 40px #000a; }
dialog::backdrop { background: #0009; }
h1 { margin: 0 0 8px; font-size: 15px; }
p { margin: 0 0 8px; }
p + p { color: #aeb4bf; font-size: 13px; }
form { display: flex; justify-content: flex-end; gap: 8px; margin-top: 16px; }
button { min-width: 88px; padding: 6px 14px; border: 1px solid #4a505b; border-radius: 5px;
  background: #31353e; color: inherit; font: inherit; cursor: pointer; }
button:hover { background: #3b404a; }
button:active { background: #2a2e36; }
button:focus-visible { outline: 2px solid #6ea8ff; outline-offset: 1px; }`;

/** The open question: its answer, a function that moves the focus to the other button, and one that closes it. */
let openQuestion: { answer: Promise<boolean>; other(): void; close(): void } | undefined;
/** The notice that covered the page last. */
let openNotice: typeof openQuestion;

function element(tag: string, text: string): HTMLElement {
  const made = document.createElement(tag);
  made.textContent = text;
  return made;
}

function build(question: Question) {
  const host = document.createElement("div");
  const root = host.attachShadow({ mode: "closed" });
  const dialog = document.createElement("dialog");
  const form = document.createElement("form");
  form.method = "dialog";
  const button = (text: string, value: string) =>
    Object.assign(element("button", text) as HTMLButtonElement, { value });
  const no = button(question.no, "no");
  const yes = question.yes ? button(question.yes, "yes") : no;
  no.autofocus = true;
  form.append(yes, no);
  dialog.append(element("h1", question.title), element("p", question.message));
  dialog.append(element("p", question.detail), form);
  root.append(element("style", STYLE), dialog);
  // A click beside the buttons would take the focus from them, and Enter would do nothing.
  dialog.addEventListener("mousedown", (event) => event.preventDefault());
  return { host, dialog, other: () => (root.activeElement === no ? yes : no).focus() };
}

/**
 * Shows a question and resolves to true if the user chose `yes`. If a question is open already, its answer is
 * returned instead.
 */
export function ask(question: Question): Promise<boolean> {
  if (openQuestion) return openQuestion.answer;
  const { host, dialog, other } = build(question);
  document.documentElement.append(host);
  dialog.showModal();
  const answer = new Promise<boolean>((done) => {
    dialog.addEventListener("close", () => {
      host.remove();
      refocus();
      openQuestion = undefined;
      done(dialog.returnValue === "yes");
    });
  });
  openQuestion = { answer, other, close: () => dialog.close() };
  return answer;
}

/**
 * Covers the page with a notice that has one button. Resolves when the notice is closed, by the user or by `uncover`.
 */
export function cover(notice: Question): Promise<unknown> {
  // If a question is open, the notice isn't shown. The returned promise then never resolves, because the user can't
  // close the notice.
  if (openQuestion) return new Promise(() => {});
  const answer = ask(notice);
  openNotice = openQuestion;
  return answer;
}

export async function uncover(): Promise<void> {
  openNotice?.close();
  await openNotice?.answer;
}

/**
 * Keeps key events from the page while a question is open. Call this function before the page adds its own listeners.
 */
export function keepKeys(): void {
  const keep = (event: KeyboardEvent) => {
    if (!openQuestion) return;
    event.stopImmediatePropagation();
    if (event.type !== "keydown" || !/^(Tab|ArrowLeft|ArrowRight)$/.test(event.key)) return;
    // The Tab key moves the focus between the question's two buttons. The browser's own handling of Tab would move
    // the focus out of the page, to the browser's controls.
    event.preventDefault();
    openQuestion.other();
  };
  for (const type of ["keydown", "keypress", "keyup"] as const) window.addEventListener(type, keep, true);
}
