import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Driver } from "./driver";

const PROGRAM = join(dirname(fileURLToPath(import.meta.url)), "../dist/web");
const STEP = / (?:>|→|›) /;

/** An entry as it hangs in its menu; a flyout says nothing about what lies behind it. */
interface Entry {
  path: string[];
  isFlyout: boolean;
}

/** What the open menu offers, with all its flyouts. */
export async function openEntries({ page }: Driver, menu: string): Promise<Entry[]> {
  const popups = page.locator(".menu-popup");
  const labels = await popups.first().locator(".mi-label").allTextContents();
  const flyouts = await popups.first().locator(".has-sub .mi-label").all();
  const names = await Promise.all(flyouts.map((flyout) => flyout.innerText()));
  const entries = labels.map((label) => ({ path: [menu, label], isFlyout: names.includes(label) }));
  for (const [i, flyout] of flyouts.entries()) {
    await flyout.hover();
    await popups.nth(1).waitFor();
    const inside = await popups.nth(1).locator(".mi-label").allTextContents();
    entries.push(...inside.map((label) => ({ path: [menu, names[i]!, label], isFlyout: false })));
  }
  while (await popups.count()) await page.keyboard.press("Escape");
  return entries;
}

/** The same of every menu of the menubar. */
export async function offeredEntries(app: Driver): Promise<Entry[]> {
  const entries: Entry[] = [];
  for (const menu of await app.page.locator(".mb-item").all()) {
    await menu.click();
    entries.push(...(await openEntries(app, await menu.innerText())));
  }
  return entries;
}

/** All that the built program can say, code and markup around it included. */
export function programTexts(): string {
  const files = readdirSync(PROGRAM, { recursive: true, encoding: "utf8" });
  return files
    .filter((name) => /\.(js|html)$/.test(name))
    .map((name) => readFileSync(join(PROGRAM, name), "utf8").replace(/<\/?b>/g, ""))
    .join("\n");
}

/** Without what explains an entry in its menu. */
const nameOf = (label: string): string => label.split(/ \(|\.\.\.|:/)[0]!;

/** The words lead to the entry, of which they may leave out the end, and may go on after it. */
function leadsTo(words: string, { path: [, ...steps], isFlyout }: Entry): boolean {
  const whole = steps.join(" > ");
  if (whole.startsWith(words)) return true;
  const named = [...steps.slice(0, -1), nameOf(steps.at(-1)!)].join(" > ");
  return words.startsWith(named) && !(isFlyout && words.startsWith(`${named} > `));
}

/** The places in the text that name a way through a menu on which nothing lies. */
export function wrongPaths(text: string, entries: readonly Entry[]): string[] {
  const menus = [...new Set(entries.map(({ path }) => path[0]!))];
  // "Nhóm / Bố cục" is a flyout.
  const ways = new RegExp(`(?<!/ )(?<!\\p{L})(${menus.join("|")})${STEP.source}([^\\n"\`.;,)”]+)`, "gu");
  return [...text.matchAll(ways)].flatMap(([way, menu, rest]) => {
    const own = entries.filter(({ path }) => path[0] === menu);
    const leads = (words: string) => own.some((entry) => leadsTo(words, entry));
    const words = rest!.split(STEP).join(" > ").split("${")[0]!.trim();
    return leads(words) || words.split(" / ").every(leads) ? [] : [way];
  });
}
