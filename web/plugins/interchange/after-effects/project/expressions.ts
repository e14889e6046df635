import type { Layer } from "../../../../core/records";

/** What means the same there as here. */
const KNOWN = new Set(
  (
    "time value wiggle loopOut loopIn Math linear ease easeIn easeOut clamp add sub mul div degreesToRadians " +
    "radiansToDegrees index thisLayer thisComp thisProperty valueAtTime random seedRandom gaussRandom length " +
    "normalize dot cross var if else return function true false null undefined for while Number parseInt " +
    "parseFloat isNaN Infinity NaN temporalWiggle smooth key nearestKey numKeys this transform layer rotation " +
    "opacity scale name width height duration fps frameDuration cycle pingpong offset continue inPoint outPoint " +
    "startTime"
  ).split(" "),
);

/** Places are measured from elsewhere there, and effects are called otherwise. */
const OTHERWISE = /anchor|toWorld|toComp|fromWorld|fromComp|parent|position|marker|\bpos\b|effect\s*\(/i;

const COMMENTS_AND_STRINGS =
  /\/\*[\s\S]*?(?:\*\/|$)|\/\/[^\r\n]*|"(?:\\[\s\S]|[^"\\])*"|'(?:\\[\s\S]|[^'\\])*'/g;
const NAMES = /(?<![.\w$])[A-Za-z_$][\w$]*/g;
const DECLARED = /\b(?:var|function)\s+([A-Za-z_$][\w$]*)/g;
const PARAMETERS = /\bfunction\b[^(]*\(([^)]*)\)/g;

/** How an expression comes along: as it stands, or as the values that it gives. */
export type ExpressionPlan = { bake: true } | { bake: false; text: string; wiggle: boolean };

function ownNames(code: string): string[] {
  const parameters = [...code.matchAll(PARAMETERS)].flatMap(([, list]) => list!.split(","));
  return [...[...code.matchAll(DECLARED)].map(([, name]) => name!), ...parameters.map((name) => name.trim())];
}

function isKnown(code: string): boolean {
  if (OTHERWISE.test(code)) return false;
  const own = new Set(ownNames(code));
  return [...code.matchAll(NAMES)].every(([name]) => KNOWN.has(name) || own.has(name));
}

/** The text of an expression that is on. */
export function activeExpression({ expr }: Layer, prop: string): string | null {
  const one = expr?.[prop];
  return one?.on && typeof one.text === "string" && one.text.trim() ? one.text : null;
}

export function exprPlan(layer: Layer, prop: string): ExpressionPlan | null {
  const text = activeExpression(layer, prop);
  if (text === null) return null;
  // One pass for both: a comment may stand in a text, and a quote in a comment.
  const code = text.replace(COMMENTS_AND_STRINGS, (found) => (found.startsWith("/") ? " " : '""'));
  const free = ["rotation", "opacity", "scale"].includes(prop) || (prop === "pos" && !layer.parent);
  if (!free || !isKnown(code)) return { bake: true };
  return { bake: false, text, wiggle: /wiggle\s*\(/.test(code) };
}
