/**
 * Runs small scripts in the language of web pages without the browser ever running their text as code: a script sees its
 * own values and what its world shows it, and nothing of the page. It always ends, after the same step on every
 * computer.
 */
import type { Program } from "acorn";
import "./compile/calls";
import { bodiesOf } from "./bodies";
import { metered, Stop } from "./budget";
import { programOf } from "./compile/statements";
import { textOf } from "./convert";
import { Thrown } from "./failure";
import { parseBody } from "./parse";
import { EMPTY, FreeNames, runWith, type World } from "./scope";
import { Thing, type Value } from "./things";

export type Script = (world: World) => Value;

/** Nobody types so much; a damaged or hostile file may hold it. */
const LONGEST = 100_000;

const compiled = new Map<string, Script | Error>();

/** A comment behind the last semicolon leaves the text as it is: what stands last is meant all the same. */
function givingLast(program: Program): Program {
  const last = program.body.at(-1);
  if (last?.type !== "ExpressionStatement") return program;
  const end = { ...last, type: "ReturnStatement" as const, argument: last.expression };
  return { ...program, body: program.body.with(-1, end) };
}

function scriptOf(body: string): Script {
  const free = new FreeNames();
  const program = programOf(givingLast(parseBody(body)), free);
  return (world) => {
    const own = new Array<Value>(free.names.length).fill(EMPTY);
    return runWith(own, world, () => program({ values: [], outer: null }))?.value;
  };
}

function compileAnew(text: string): Script | Error {
  if (text.length > LONGEST) return new SyntaxError("Cú pháp sai: biểu thức quá dài");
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

/** Each text is compiled once. */
export function compile(text: string): Script {
  let script = compiled.get(text);
  if (!script) compiled.set(text, (script = compileAnew(text)));
  if (script instanceof Error) throw script;
  return script;
}

/** Runs `work` as one evaluation: it ends when it takes too long, whatever runs around it. */
export const evaluate = metered;

/** What the user reads about a failure: its kind and its message, or what the script threw. */
export function failureText(error: unknown): string {
  if (error instanceof Thrown) return textOfThrown(error.value);
  if (error instanceof Stop) return `Error: ${error.message}`;
  if (error instanceof RangeError) return "Error: Biểu thức lồng nhau quá sâu";
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}

function textOfThrown(value: Value): string {
  if (!(value instanceof Thing) || value.kind === "Object") return metered(() => textOf(value));
  const [name, message] = ["name", "message"].map((field) => value.fields.get(field));
  return metered(() => `${textOf(name ?? value.kind)}: ${textOf(message)}`);
}
