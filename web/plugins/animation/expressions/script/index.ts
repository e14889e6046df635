/**
 * An interpreter for small scripts in JavaScript. The browser never executes their text, so a script has access only
 * to its own values and to its environment, and never to the page. A script that runs too long is stopped, at the
 * same step on every computer.
 */
import type { Program } from "acorn";
import "./compile/calls";
import { bodiesOf } from "./bodies";
import { BudgetExceeded, withOwnBudget } from "./budget";
import { programOf } from "./compile/statements";
import { textOf } from "./convert";
import { Thrown } from "./failure";
import { parseScript } from "./parse";
import { EMPTY, FreeNames, runWith, type World } from "./scope";
import { ScriptObject, type Value } from "./things";

export type Script = (world: World) => Value;

/**
 * Maximum length of an expression in characters. Nobody types this much, but a damaged or malicious file may contain
 * it.
 */
const MAX_SCRIPT_CHARS = 100_000;

const compiled = new Map<string, Script | Error>();

/** Makes the script return the value of its last statement. */
function returningLastValue(program: Program): Program {
  const last = program.body.at(-1);
  if (last?.type !== "ExpressionStatement") return program;
  const end = { ...last, type: "ReturnStatement" as const, argument: last.expression };
  return { ...program, body: program.body.with(-1, end) };
}

function scriptOf(body: string): Script {
  const free = new FreeNames();
  const program = programOf(returningLastValue(parseScript(body)), free);
  return (world) => {
    const own = new Array<Value>(free.names.length).fill(EMPTY);
    return runWith(own, world, () => program({ values: [], outer: null }))?.value;
  };
}

function compileAnew(text: string): Script | Error {
  if (text.length > MAX_SCRIPT_CHARS) return new SyntaxError("Cú pháp sai: biểu thức quá dài");
  let failure = new Error();
  for (const body of bodiesOf(text)) {
    try {
      return scriptOf(body);
    } catch (error) {
      failure = error as Error;
    }
  }
  return new SyntaxError(`Cú pháp sai: ${failure.message}`);
}

/** Compiles a script. Each text is compiled only once. */
export function compile(text: string): Script {
  let script = compiled.get(text);
  if (!script) compiled.set(text, (script = compileAnew(text)));
  if (script instanceof Error) throw script;
  return script;
}

/**
 * Runs a function that evaluates one expression. Each expression has its own step limit, even if another expression
 * reads its value.
 */
export const evaluate = withOwnBudget;

/** Returns the message that the user sees for an error in an expression. */
export function failureText(error: unknown): string {
  if (error instanceof Thrown) return textOfThrown(error.value);
  if (error instanceof BudgetExceeded) return `Error: ${error.message}`;
  if (error instanceof RangeError) return "Error: Biểu thức lồng nhau quá sâu";
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}

function textOfThrown(value: Value): string {
  if (!(value instanceof ScriptObject) || value.kind === "Object") return withOwnBudget(() => textOf(value));
  const [name, message] = ["name", "message"].map((field) => value.fields.get(field));
  return withOwnBudget(() => `${textOf(name ?? value.kind)}: ${textOf(message)}`);
}
