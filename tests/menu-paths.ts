import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Driver } from "./driver";

const PROGRAM = join(dirname(fileURLToPath(import.meta.url)), "../dist/web");
const STEP_SEPARATOR = / (?:>|→|›) /;

/** A menu entry with the labels that lead to it. `isFlyout` marks entries that only open a submenu. */
interface Entry {
  path: string[];
  isFlyout: boolean;
}

/** Returns the entries of the open menu and all its submenus. */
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

/** Returns the entries of all menus in the menu bar. */
export async function offeredEntries(app: Driver): Promise<Entry[]> {
  const entries: Entry[] = [];
  for (const menu of await app.page.locator(".mb-item").all()) {
    await menu.click();
    entries.push(...(await openEntries(app, await menu.innerText())));
  }
  return entries;
}

/** Returns the whole text of the built program, including its code and markup. */
export function programTexts(): string {
  const files = readdirSync(PROGRAM, { recursive: true, encoding: "utf8" });
  return files
    .filter((name) => /\.(js|html)$/.test(name))
    .map((name) => readFileSync(join(PROGRAM, name), "utf8").replace(/<\/?b>/g, ""))
    .join("\n");
}

/** Removes the explanation from a menu label, for example the part in parentheses. */
const nameOf = (label: string): string => label.split(/ \(|\.\.\.|:/)[0]!;

/**
 * Returns whether the text names this menu entry. The text may leave out the end of the entry's label, and may
 * continue after it.
 */
function leadsTo(words: string, { path: [, ...steps], isFlyout }: Entry): boolean {
  const whole = steps.join(" > ");
  if (whole.startsWith(words)) return true;
  const named = [...steps.slice(0, -1), nameOf(steps.at(-1)!)].join(" > ");
  return words.startsWith(named) && !(isFlyout && words.startsWith(`${named} > `));
}

/** Returns the menu paths in the text that lead to no entry. */
export function wrongPaths(text: string, entries: readonly Entry[]): string[] {
  const menus = [...new Set(entries.map(({ path }) => path[0]!))];
  // Some submenu names contain a slash, such as "Nhóm / Bố cục". A menu name after a slash doesn't start a path.
  const ways = new RegExp(
    `(?<!/ )(?<!\\p{L})(${menus.join("|")})${STEP_SEPARATOR.source}([^\\n"\`.;,)”]+)`,
    "gu",
  );
  return [...text.matchAll(ways)].flatMap(([way, menu, rest]) => {
    const own = entries.filter(({ path }) => path[0] === menu);
    const leads = (words: string) => own.some((entry) => leadsTo(words, entry));
    const words = rest!.split(STEP_SEPARATOR).join(" > ").split("${")[0]!.trim();
    return leads(words) || words.split(" / ").every(leads) ? [] : [way];
  });
}
