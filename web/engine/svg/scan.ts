/** Reads the markup of an SVG file without building a document, which takes longer and isn't possible in a worker. */

export interface Tag {
  /** Name without namespace prefix. */
  name: string;
  attributes: string;
  kind: "open" | "close" | "empty";
}

const QUOTE_OR_END = /["'>]/g;

/** Returns the position after the `>` that ends a tag; -1 if the tag never ends. */
function endOfTag(text: string, start: number): number {
  for (let at = start; ; ) {
    QUOTE_OR_END.lastIndex = at;
    const found = QUOTE_OR_END.exec(text);
    if (!found) return -1;
    if (found[0] === ">") return found.index + 1;
    at = text.indexOf(found[0], found.index + 1) + 1;
    if (!at) return -1;
  }
}

/** Parts of a file that aren't tags, with their ends. */
const OTHERS = [
  ["<!--", "-->"],
  ["<![CDATA[", "]]>"],
  ["<?", "?>"],
] as const;

/** Finds the tags of a file one after the other. The time that this takes grows only with the length of the text. */
export function* tagsIn(text: string): Iterable<Tag> {
  for (let at = text.indexOf("<"); at >= 0; at = text.indexOf("<", at)) {
    const other = OTHERS.find(([start]) => text.startsWith(start, at));
    if (other) {
      const end = text.indexOf(other[1], at);
      if (end < 0) return;
      at = end + other[1].length;
      continue;
    }
    const end = endOfTag(text, at + 1);
    if (end < 0) return;
    const isClosing = text[at + 1] === "/";
    const inside = text.slice(at + (isClosing ? 2 : 1), end - 1);
    at = end;
    const name = /^[^\s/]*/.exec(inside)![0];
    const kind = isClosing ? "close" : inside.endsWith("/") ? "empty" : "open";
    yield { name: name.slice(name.indexOf(":") + 1), attributes: inside.slice(name.length), kind };
  }
}

const VALUE = /\S/g;

/** Returns the attributes of a tag, without the prefixes of their names. */
export function attributesOf(text: string): [name: string, value: string][] {
  const found: [string, string][] = [];
  for (let at = 0; ; ) {
    const equals = text.indexOf("=", at);
    if (equals < 0) return found;
    const name = text.slice(at, equals).trim();
    VALUE.lastIndex = equals + 1;
    const quote = VALUE.exec(text);
    const end = quote && /["']/.test(quote[0]) ? text.indexOf(quote[0], quote.index + 1) : -1;
    if (!quote || end < 0) return found;
    found.push([name.slice(name.indexOf(":") + 1), text.slice(quote.index + 1, end)]);
    at = end + 1;
  }
}

const NAMED: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const character = (code: number): string => (code <= 0x10ffff ? String.fromCodePoint(code) : "");

/** Replaces the XML references in an attribute. `entities`: the references that the file itself defines. */
export function withoutReferences(value: string, entities: ReadonlyMap<string, string>): string {
  if (!value.includes("&")) return value;
  return value.replace(/&(?:#x([0-9a-f]+)|#(\d+)|([^;&\s]+));/gi, (whole, hex, decimal, name) => {
    if (name) return entities.get(name) ?? NAMED[name] ?? whole;
    return character(hex ? Number.parseInt(hex, 16) : Number(decimal));
  });
}

/** Replaces the escapes of CSS, such as `\75 rl` for `url`. */
export const withoutEscapes = (css: string): string =>
  css.includes("\\")
    ? css.replace(/\\(?:([0-9a-f]{1,6})\s?|(.))/gis, (_, hex, other) =>
        hex ? character(Number.parseInt(hex, 16)) : other,
      )
    : css;

/** Removes the marks `open` and `close` and all text between them. */
function withoutParts(text: string, [open, close]: readonly [string, string]): string {
  const kept: string[] = [];
  for (let at = 0; ; ) {
    const start = text.indexOf(open, at);
    const end = start < 0 ? -1 : text.indexOf(close, start + open.length);
    kept.push(text.slice(at, start < 0 ? undefined : start));
    if (end < 0) return kept.join("");
    at = end + close.length;
  }
}

const STYLE = /<(?:[\w-]+:)?style\b/g;
const STYLE_END = /<\/(?:[\w-]+:)?style\b/g;

/** Returns the content of the file's style sheets, without comments and escapes. */
export function stylesIn(text: string): string {
  const sheets: string[] = [];
  for (let at = 0; ; ) {
    STYLE.lastIndex = at;
    const start = STYLE.exec(text);
    STYLE_END.lastIndex = start?.index ?? 0;
    const end = start && STYLE_END.exec(text);
    if (!end) return sheets.join("\n");
    sheets.push(
      withoutEscapes(withoutParts(text.slice(text.indexOf(">", start.index) + 1, end.index), ["/*", "*/"])),
    );
    at = end.index + 1;
  }
}

/**
 * Returns the text of an SVG file. Nearly all such files are UTF-8 or similar. UTF-16 files begin with a byte order
 * mark, or their first letter contains a zero byte.
 */
export function textOfBytes(bytes: Uint8Array): string {
  const [a, b] = bytes;
  const isLittle = (a === 0xff && b === 0xfe) || (a === 0x3c && b === 0);
  const isBig = (a === 0xfe && b === 0xff) || (a === 0 && b === 0x3c);
  return new TextDecoder(isLittle ? "utf-16le" : isBig ? "utf-16be" : "utf-8").decode(bytes);
}
