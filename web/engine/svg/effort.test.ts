import { expect, it } from "vitest";
import { isEndless } from "./effort";

const svg = (inside: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="80" height="60">${inside}</svg>`;
const shape = '<rect width="9" height="9"/>';

/** Returns elements of which each one shows the one before it ten times, and the last of them. */
function nested(levels: number, element: string, show: (id: string) => string, last = show): string {
  const all = Array.from({ length: levels }, (_, i) => {
    const inside = i ? show(`a${i - 1}`).repeat(10) : shape;
    return `<${element} id="a${i}">${inside}</${element}>`;
  });
  return svg(`<defs>${all.join("")}</defs>${last(`a${levels - 1}`)}`);
}

const filled = (style: string) => (id: string) => `<rect width="9" height="9" ${style.replace("ID", id)}/>`;
const use = (id: string) => `<use href="#${id}"/>`;

function embedded(levels: number): string {
  let text = svg(shape);
  for (let i = 0; i < levels; i++)
    text = svg(`<image id="i" href="data:image/svg+xml;base64,${btoa(text)}"/>${use("i").repeat(9)}`);
  return text;
}

const bytes = (text: string) => new TextEncoder().encode(text);

it.each<[string, string]>([
  ["copies of copies", nested(7, "g", use)],
  ["with another prefix", nested(7, "s:g", (id) => `<s:use x:href =${" ".repeat(200)}' #${id}'/>`)],
  ["patterns", nested(13, "pattern", filled('fill="url(#ID)"'))],
  ["inherited patterns", nested(13, "pattern", (id) => `<g fill="url(#${id})">${shape}</g>`)],
  ["masks", nested(6, "mask", filled("style=\"mask:url('#ID')\""))],
  ["clipping paths", nested(7, "clipPath", filled('clip-path="\\75 rl(#ID)"'))],
  ["markers", nested(9, "marker", (id) => `<path d="M0 0L1 1L2 2" marker-mid="url(#${id})"/>`)],
  ["embedded pictures", embedded(8)],
  ["entities with elements", `<!DOCTYPE svg [<!ENTITY a "${shape}">]>${svg("&a;")}`],
  [
    "a style sheet",
    svg(
      `<style>@media all { ${[1, 2, 3, 4, 5, 6].map((i) => `.c${i} > rect{mask:url(#a${i - 1})}`).join("")} }</style>` +
        [0, 1, 2, 3, 4, 5].map((i) => `<mask id="a${i}" class="c${i}">${shape.repeat(10)}</mask>`).join("") +
        `<g class="c6">${shape}</g>`,
    ),
  ],
])("notices %s, nested until nobody could wait for them", (_what, text) => {
  expect(isEndless(bytes(text))).toBe(true);
});

it("notices nested copies in other encodings", () => {
  const text = nested(7, "g", use);
  const wide = new Uint8Array(Uint16Array.from(text, (char) => char.charCodeAt(0)).buffer);
  expect(isEndless(wide)).toBe(true);
});

it.each<[string, string]>([
  ["nothing", ""],
  ["no picture", '<<< " <!-- '],
  ["many shapes", svg(shape.repeat(300_000))],
  [
    "letters that are shown again and again",
    svg(`<g id="a"><path d="M0 0"/></g>${use("a").repeat(200_000)}`),
  ],
  ["a forest of one tree", svg(`<g id="a">${shape.repeat(14)}</g>${use("a").repeat(60_000)}`)],
  [
    "a sheet of icons with shadows",
    svg(`<filter id="f"/><g id="a"><g filter="url(#f)">${shape}</g></g>${use("a").repeat(20_000)}`),
  ],
  [
    "a colour for everything",
    svg(`<linearGradient id="c"><stop/></linearGradient><g fill="url(#c)">${shape.repeat(50_000)}</g>`),
  ],
  [
    "a pattern on every field",
    svg(`<pattern id="p">${shape.repeat(20)}</pattern>${filled('fill="url(#p)"')("").repeat(30_000)}`),
  ],
  [
    "clipped and masked shapes",
    svg(
      `<clipPath id="c">${shape}</clipPath><mask id="m">${shape}</mask>${'<g clip-path="url(#c)" mask="url(#m)"/>'.repeat(20_000)}`,
    ),
  ],
  [
    "a track with a mark at each place",
    svg(`<marker id="m">${shape}</marker><path marker-mid="url(#m)" d="M${"1 2L".repeat(200_000)}"/>`),
  ],
  [
    "elements that show themselves",
    svg(`<g id="a">${use("a").repeat(9)}${use("b")}</g><g id="b">${use("a")}</g>`),
  ],
  [
    "entities for names",
    `<!DOCTYPE svg [<!ENTITY ns "http://www.w3.org/2000/svg">]><svg xmlns="&ns;">${shape}</svg>`,
  ],
])("lets through %s", (_what, text) => {
  expect(isEndless(bytes(text))).toBe(false);
});

it("takes no long time itself, whatever the file contains", () => {
  const parts = [
    "<style>",
    "<!ENTITY a",
    "url(",
    'url("',
    "/*",
    "data:image/svg",
    "&",
    "a ",
    "<use ",
    "{",
    "\\",
  ];
  for (const part of parts) {
    isEndless(bytes(part.repeat(200_000)));
    isEndless(
      bytes(
        svg(
          `<style>${part.repeat(100_000)}</style><g id="a" style="${part.replace('"', "").repeat(100_000)}"/>`,
        ),
      ),
    );
  }
}, 20_000);
