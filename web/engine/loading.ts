/**
 * A browser needs its time to open each film, and hundreds opened at once keep the first picture waiting for seconds.
 * Elements therefore get their file one after another, and at once when they are drawn, played soon or sought. Until
 * then the address stands in `data-src`, where releasing the element takes it away.
 */
const waiting = new Set<HTMLMediaElement>();
let running = false;

/** Room between two files for what the user does. */
const PAUSE = 30;
/** A file that reports neither a picture nor a failure does not hold up the others. */
const PATIENCE = 3000;

function opened(element: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    for (const event of ["loadeddata", "error", "emptied"]) {
      element.addEventListener(event, () => resolve(), { once: true });
    }
    setTimeout(resolve, PATIENCE);
  });
}

async function openAll(): Promise<void> {
  for (const element of waiting) {
    const done = opened(element);
    loadNow(element);
    // Given back before its turn.
    if (!element.src) continue;
    await done;
    await new Promise((resolve) => setTimeout(resolve, PAUSE));
  }
  running = false;
}

export function loadInTurn(element: HTMLMediaElement, url: string): void {
  element.dataset["src"] = url;
  waiting.add(element);
  if (running) return;
  running = true;
  // The next frame first asks for what it shows.
  setTimeout(openAll, PAUSE);
}

/** Gives an element its file when it still waits for it. */
export function loadNow(element: HTMLMediaElement): void {
  if (!waiting.delete(element)) return;
  const url = element.dataset["src"];
  delete element.dataset["src"];
  if (url) element.src = url;
}
