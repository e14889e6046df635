import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";

/** Names that mean the same in expressions of After Effects and of this program. */
const SHARED_NAMES = new Set(
  (
    "time value wiggle loopOut loopIn Math linear ease easeIn easeOut clamp add sub mul div degreesToRadians " +
    "radiansToDegrees index thisLayer thisComp thisProperty valueAtTime random seedRandom gaussRandom length " +
    "normalize dot cross var if else return function true false null undefined for while Number parseInt " +
    "parseFloat isNaN Infinity NaN temporalWiggle smooth key nearestKey numKeys this transform layer rotation " +
    "opacity scale name width height duration fps frameDuration cycle pingpong offset continue inPoint outPoint " +
    "startTime"
  ).split(" "),
);

/**
 * Names that have another meaning in After Effects. Positions have a different origin, and effects have different
 * names.
 */
const DIFFERENT_NAMES =
  /anchor|toWorld|toComp|fromWorld|fromComp|parent|position|marker|\bpos\b|effect\s*\(/i;

const COMMENTS_AND_STRINGS =
  /\/\*[\s\S]*?(?:\*\/|$)|\/\/[^\r\n]*|"(?:\\[\s\S]|[^"\\])*"|'(?:\\[\s\S]|[^'\\])*'/g;
const NAMES = /(?<![.\w$])[A-Za-z_$][\w$]*/g;
const DECLARED = /\b(?:var|function)\s+([A-Za-z_$][\w$]*)/g;
const PARAMETERS = /\bfunction\b[^(]*\(([^)]*)\)/g;

/** How an expression is exported: as text, or "baked", which means as a keyframe for every frame. */
export type ExpressionPlan = { bake: true } | { bake: false; text: string; wiggle: boolean };

function ownNames(code: string): string[] {
  const parameters = [...code.matchAll(PARAMETERS)].flatMap(([, list]) => list!.split(","));
  return [...[...code.matchAll(DECLARED)].map(([, name]) => name!), ...parameters.map((name) => name.trim())];
}

function isKnown(code: string): boolean {
  if (DIFFERENT_NAMES.test(code)) return false;
  const own = new Set(ownNames(code));
  return [...code.matchAll(NAMES)].every(([name]) => SHARED_NAMES.has(name) || own.has(name));
}

/** Returns the text of a property's expression, or null if there is none or it is switched off. */
export function activeExpression({ expr }: Layer, prop: string): string | null {
  const one = expr?.[prop];
  return one?.on && typeof one.text === "string" && one.text.trim() ? one.text : null;
}

export function exprPlan(layer: Layer, prop: string): ExpressionPlan | null {
  const text = activeExpression(layer, prop);
  if (text === null) return null;
  // Comments and strings are removed in a single pass, because each may contain the beginning of the other.
  const code = text.replace(COMMENTS_AND_STRINGS, (found) => (found.startsWith("/") ? " " : '""'));
  // Only expressions of these properties can be exported as text. All others are exported as keyframes.
  const canStayText = ["rotation", "opacity", "scale"].includes(prop) || (prop === "pos" && !layer.parent);
  const isClear = App.Expr?.isClear(layer, prop) ?? true;
  if (!canStayText || !isKnown(code) || !isClear) return { bake: true };
  return { bake: false, text, wiggle: /wiggle\s*\(/.test(code) };
}
