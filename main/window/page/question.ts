import type { Question } from "../api";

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

const KEYS = ["keydown", "keyup", "keypress"] as const;
let open: Promise<boolean> | undefined;

function element(tag: string, text: string): HTMLElement {
  const made = document.createElement(tag);
  made.textContent = text;
  return made;
}

function build(question: Question): { host: HTMLElement; dialog: HTMLDialogElement } {
  const host = document.createElement("div");
  const root = host.attachShadow({ mode: "closed" });
  const dialog = document.createElement("dialog");
  const form = document.createElement("form");
  form.method = "dialog";
  const button = (text: string, value: string) =>
    Object.assign(element("button", text) as HTMLButtonElement, { value });
  const no = button(question.no, "no");
  no.autofocus = true;
  form.append(button(question.yes, "yes"), no);
  dialog.append(element("h1", question.title), element("p", question.message));
  dialog.append(element("p", question.detail), form);
  root.append(element("style", STYLE), dialog);
  return { host, dialog };
}

/** Asks on top of everything the page shows; keys meanwhile belong to the question alone. */
function show(question: Question): Promise<boolean> {
  const { host, dialog } = build(question);
  const keep = (event: Event) => event.stopImmediatePropagation();
  for (const type of KEYS) window.addEventListener(type, keep, true);
  document.documentElement.append(host);
  dialog.showModal();
  return new Promise((done) => {
    dialog.addEventListener("close", () => {
      for (const type of KEYS) window.removeEventListener(type, keep, true);
      host.remove();
      open = undefined;
      done(dialog.returnValue === "yes");
    });
  });
}

/** True when the user chose `yes`. Asked again while it is open, it stays the same question. */
export function ask(question: Question): Promise<boolean> {
  open ??= show(question);
  return open;
}
