/*
 * Builds the description of a text layer that the After Effects import script turns into a text
 * document. `textOf` reads the layer's loosely typed data and fills in a default where a value is
 * missing. It calls `psFont`, which turns a family name and two style flags into a PostScript name
 * through a table keyed by lower-case family.
 */
import type { Layer } from "../../../../core/records";
import { middleOfLetters } from "../../../../layers/text";
import type { AEText } from "../../after-effects-api";
import { hexRGB, num, vnum } from "../values";

/**
 * `psFont` computes an index into this tuple as bold = 1 plus italic = 2, so the order must stay
 * as it is.
 */
type Faces = readonly [regular: string, bold: string, italic: string, both: string];

const ARIAL: Faces = ["ArialMT", "Arial-BoldMT", "Arial-ItalicMT", "Arial-BoldItalicMT"];
const TIMES: Faces = [
  "TimesNewRomanPSMT",
  "TimesNewRomanPS-BoldMT",
  "TimesNewRomanPS-ItalicMT",
  "TimesNewRomanPS-BoldItalicMT",
];
const COURIER: Faces = [
  "CourierNewPSMT",
  "CourierNewPS-BoldMT",
  "CourierNewPS-ItalicMT",
  "CourierNewPS-BoldItalicMT",
];
/**
 * Bold or italic can't change the name of such a font, so the import script imitates the style
 * instead.
 */
const only = (name: string): Faces => [name, name, name, name];
const family = (name: string): Faces => [name, `${name}-Bold`, `${name}-Italic`, `${name}-BoldItalic`];

/**
 * PostScript names of the fonts in each family, as After Effects needs them: regular, bold, italic and bold italic.
 */
const POSTSCRIPT_NAMES: Partial<Record<string, Faces>> = {
  arial: ARIAL,
  "times new roman": TIMES,
  "courier new": COURIER,
  verdana: family("Verdana"),
  tahoma: ["Tahoma", "Tahoma-Bold", "Tahoma", "Tahoma-Bold"],
  georgia: family("Georgia"),
  "trebuchet ms": ["TrebuchetMS", "TrebuchetMS-Bold", "TrebuchetMS-Italic", "Trebuchet-BoldItalic"],
  impact: only("Impact"),
  "arial black": only("Arial-Black"),
  "comic sans ms": ["ComicSansMS", "ComicSansMS-Bold", "ComicSansMS-Italic", "ComicSansMS-BoldItalic"],
  "segoe ui": family("SegoeUI"),
  roboto: ["Roboto-Regular", "Roboto-Bold", "Roboto-Italic", "Roboto-BoldItalic"],
  "be vietnam pro": [
    "BeVietnamPro-Regular",
    "BeVietnamPro-Bold",
    "BeVietnamPro-Italic",
    "BeVietnamPro-BoldItalic",
  ],
  "sans-serif": ARIAL,
  serif: TIMES,
  monospace: COURIER,
};

function psFont(name: unknown, bold: boolean, italic: boolean): string {
  const asked = String(name ?? "");
  // "Arial" with bold and italic gives index 3, "Arial-BoldItalicMT". A family outside the table
  // is passed on as written, and an empty name becomes "ArialMT".
  const faces = POSTSCRIPT_NAMES[asked.toLowerCase()];
  return faces ? faces[(bold ? 1 : 0) + (italic ? 2 : 0)]! : asked || "ArialMT";
}

export function textOf(layer: Layer): AEText {
  const { data } = layer;
  const [bold, italic] = [Boolean(data.bold), Boolean(data.italic)];
  // Line breaks become carriage returns, which separate lines in After Effects. The leading is an
  // absolute distance: size 48 without a line height gives 48 × 1.2 = 57.6.
  return {
    text: String(data.text ?? "").replace(/\r\n|\n/g, "\r"),
    font: psFont(data.font, bold, italic),
    size: num(data.size, 48),
    color: hexRGB(data.color),
    stroke: hexRGB(data.stroke),
    strokeWidth: num(data.strokeWidth),
    bold,
    italic,
    align: String(data.align || "center"),
    leading: num(num(data.size, 48) * (num(data.lineHeight) || 1.2)),
    middle: vnum(middleOfLetters(layer)),
  };
}
