import { type Token, tokenizer, tokTypes } from "acorn";

/**
 * The argument with which a script names a layer or composition. Undefined for the call `amplitude()`, which means the
 * first layer that stores the loudness of a sound.
 */
export type NameOrNumber = string | number | undefined;

/**
 * A call in the text of an expression that names a layer or a composition: `thisComp.layer("Đầu")`, `amplitude()` or
 * `comp("Cảnh 2")`.
 */
export interface NamingCall {
  kind: "layer" | "amplitude" | "comp";
  nameOrNumber: NameOrNumber;
  /** Name of the composition that contains the layer. Undefined if it is the expression's own composition. */
  inComp: string | undefined;
  /** Start and end of the name or number in the text of the expression. */
  start: number;
  end: number;
}

/**
 * Returns the text of a call, such as `layer("Đầu")`, always with the same quotation marks. Each expression has a table
 * that tells which layer or composition a call means. These texts are the keys of the table.
 */
export const callText = (kind: NamingCall["kind"], nameOrNumber: NameOrNumber, inComp?: string): string => {
  const argument = typeof nameOrNumber === "string" ? `"${nameOrNumber}"` : (nameOrNumber ?? "");
  return inComp === undefined ? `${kind}(${argument})` : `comp("${inComp}").${kind}(${argument})`;
};

/** Whether a call names a layer by its number, such as `layer(2)`. `call` is a text that `callText` has returned. */
export const hasNumber = (call: string): boolean => /\(\d[^"()]*\)$/.test(call);

/** Longer expressions only come from damaged files, and are ignored. */
const MAX_CHARS = 100_000;

const isName = (token: Token | undefined, ...names: string[]): boolean =>
  token?.type === tokTypes.name && names.includes((token as Token & { value: string }).value);

function tokensOf(text: string): Token[] {
  try {
    return text.length > MAX_CHARS ? [] : [...tokenizer(text, { ecmaVersion: 2023 })];
  } catch {
    // The user hasn't finished typing.
    return [];
  }
}

/**
 * Returns the name of the composition in which the call at `tokens[i]` looks for its layer. Returns undefined for the
 * expression's own composition, and null if the name isn't known before the script runs.
 */
function compBefore(tokens: readonly Token[], i: number): string | undefined | null {
  const [comp, , name] = tokens.slice(Math.max(0, i - 5), i);
  if (isName(tokens[i - 2], "thisComp")) return undefined;
  const isCall = i >= 5 && isName(comp, "comp") && name?.type === tokTypes.string;
  return isCall ? (name as Token & { value: string }).value : null;
}

function callAt(tokens: readonly Token[], i: number): NamingCall | null {
  const isMember = tokens[i - 1]?.type === tokTypes.dot;
  if (!(isMember ? isName(tokens[i], "layer") : isName(tokens[i], "amplitude", "comp"))) return null;
  const [open, argument, close] = tokens.slice(i + 1, i + 4);
  const kind = (tokens[i] as Token & { value: NamingCall["kind"] }).value;
  const inComp = isMember ? compBefore(tokens, i) : undefined;
  if (open?.type !== tokTypes.parenL || !argument || inComp === null) return null;
  const { start, end } = argument;
  if (kind === "amplitude" && argument.type === tokTypes.parenR)
    return { kind, nameOrNumber: undefined, inComp, start, end: start };
  const isNameOrNumber =
    argument.type === tokTypes.string || (argument.type === tokTypes.num && kind !== "comp");
  if (!isNameOrNumber || close?.type !== tokTypes.parenR) return null;
  return { kind, nameOrNumber: (argument as Token & { value: string | number }).value, inComp, start, end };
}

const cachedCalls = new Map<string, readonly NamingCall[]>();

/** Finds the calls in the text of an expression that name a layer or composition literally. */
export function namingCalls(text: string): readonly NamingCall[] {
  let calls = cachedCalls.get(text);
  if (!calls) {
    const tokens = tokensOf(text);
    calls = tokens.map((_, i) => callAt(tokens, i)).filter((call) => call !== null);
    cachedCalls.set(text, calls);
  }
  return calls;
}
