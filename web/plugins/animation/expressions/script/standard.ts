/*
 * Provides the built-in names that scripts can use, and creates objects for `new`. Tables of
 * native functions are wrapped as script functions and collected in `STANDARD`; each function
 * receives its arguments as a list of script values and converts them itself. Work that grows with
 * the input charges steps. The objects are built once, when the module loads, so anything that
 * depends on the current script has to be looked up during the call.
 */
import { checkLength, countStepsForLength } from "./budget";
import { itemsOf, listOf, numberOf, textOf, truthOf, wholeOf } from "./convert";
import { errorObject, fail, failType } from "./failure";
import { parseJson, writeJson } from "./json";
import { get, keysOf, set } from "./members";
import { patternOf } from "./methods/find";
import { running } from "./scope";
import {
  isObject,
  ReadOnlyObject,
  type Run,
  ScriptFunction,
  ScriptObject,
  ScriptRegExp,
  type Value,
} from "./things";

type Members = Record<string, Value | Run>;

/**
 * Wraps functions so that scripts can call them, and keeps constants as they are. A `Map` finds
 * only the names listed in the table, and nothing inherited such as `constructor`.
 */
const members = (table: Members): Map<string, Value> =>
  new Map(
    Object.entries(table).map(([name, value]) => [
      name,
      typeof value === "function" ? new ScriptFunction(name, value) : value,
    ]),
  );

/** Creates a read-only object with the given members, such as `Math`. All scripts share it. */
function shared(table: Members): ReadOnlyObject {
  const memberFunctions = members(table);
  return new ReadOnlyObject((name) => memberFunctions.get(name));
}

/** Properties of a constructor such as `Array`. */
interface ConstructorOptions {
  /** Creates an object when a script uses `new`. */
  create?: ScriptFunction["create"];
  /** Implements `instanceof`. */
  isInstance?: ScriptFunction["isInstance"];
  /** Members of the constructor itself, such as `Array.isArray`. */
  members?: Members;
}

function constructorFunction(
  name: string,
  run: Run,
  { create, isInstance, members: table }: ConstructorOptions = {},
): ScriptFunction {
  const func = new ScriptFunction(name, run, 1);
  // Options that were left out are stored as undefined, which `construct` and `instanceof` take as
  // having no special behavior.
  return Object.assign(func, { create, isInstance, fields: table && members(table) });
}

const MATH_FUNCTIONS = [
  ...[
    "abs",
    "acos",
    "acosh",
    "asin",
    "asinh",
    "atan",
    "atan2",
    "atanh",
    "cbrt",
    "ceil",
    "clz32",
    "cos",
    "cosh",
  ],
  ...[
    "exp",
    "expm1",
    "floor",
    "fround",
    "imul",
    "log",
    "log10",
    "log1p",
    "log2",
    "pow",
    "round",
    "sign",
    "sin",
  ],
  ...["sinh", "sqrt", "tan", "tanh", "trunc"],
] as const;
const MATH_NUMBERS = ["E", "LN10", "LN2", "LOG10E", "LOG2E", "PI", "SQRT1_2", "SQRT2"] as const;

/**
 * Passes two numbers every time. Functions with one parameter, such as `Math.sqrt`, ignore the
 * second, so only functions of one or two numbers belong in `MATH_FUNCTIONS`.
 */
function mathFunction(name: (typeof MATH_FUNCTIONS)[number]): Run {
  const work = Math[name] as (a: number, b: number) => number;
  return (args) => work(numberOf(args[0]), numberOf(args[1]));
}

/**
 * Creates a function such as `Math.max`, which combines all its arguments. The arguments are processed one by one,
 * because a long list of arguments wouldn't fit on the browser's stack.
 */
const reducing =
  (start: number, combineNumbers: (a: number, b: number) => number): Run =>
  (args) => {
    countStepsForLength(args.length);
    // Without arguments, the start value is the result, so `Math.min()` gives Infinity.
    // `Math.hypot(3, 4)` goes from 0 to 3 and then to 5.
    return args.reduce<number>((sum, one) => combineNumbers(sum, numberOf(one)), start);
  };

const MATH = shared({
  ...Object.fromEntries(MATH_NUMBERS.map((name) => [name, Math[name]])),
  ...Object.fromEntries(MATH_FUNCTIONS.map((name) => [name, mathFunction(name)])),
  max: reducing(-Infinity, Math.max),
  min: reducing(Infinity, Math.min),
  hypot: reducing(0, Math.hypot),
  // Looks up the world on each call, because `runWith` replaces it for every run while `Math`
  // stays the same object.
  random: () => running.world.random(),
});

/**
 * Tests the value without converting it: `Number.isFinite("5")` is false, while the global
 * `isFinite("5")` converts first and is true.
 */
const isNumber =
  (test: (value: unknown) => boolean): Run =>
  ([value]) =>
    test(value);
function digitsOf(value: Value): string {
  const text = textOf(value);
  // Charges for the whole text, even if parsing stops early as in "12px".
  countStepsForLength(text.length);
  return text;
}

const toFloat: Run = ([text]) => Number.parseFloat(digitsOf(text));
/**
 * A missing base stays undefined, so that `parseInt` chooses it from the text: "0xff" gives 255.
 */
const toWhole: Run = ([text, base]) =>
  Number.parseInt(digitsOf(text), base === undefined ? undefined : wholeOf(base));

/**
 * Counts the arguments, because `Number()` gives 0 while `Number(undefined)` must convert
 * undefined.
 */
const NUMBER = constructorFunction("Number", (args) => (args.length ? numberOf(args[0]) : 0), {
  members: {
    EPSILON: Number.EPSILON,
    MAX_SAFE_INTEGER: Number.MAX_SAFE_INTEGER,
    MAX_VALUE: Number.MAX_VALUE,
    MIN_SAFE_INTEGER: Number.MIN_SAFE_INTEGER,
    MIN_VALUE: Number.MIN_VALUE,
    NaN: Number.NaN,
    NEGATIVE_INFINITY: -Infinity,
    POSITIVE_INFINITY: Infinity,
    isFinite: isNumber(Number.isFinite),
    isInteger: isNumber(Number.isInteger),
    isNaN: isNumber(Number.isNaN),
    isSafeInteger: isNumber(Number.isSafeInteger),
    parseFloat: toFloat,
    parseInt: toWhole,
  },
});

const fromCodes =
  (letter: (code: number) => string): Run =>
  (args) => {
    // Codes are converted one at a time and not spread into one native call, which a long list
    // could overflow.
    countStepsForLength(args.length);
    return args.map((code) => letter(numberOf(code))).join("");
  };

function letterOf(code: number): string {
  // Checked first because `String.fromCodePoint` would throw the browser's own error. 0x10ffff is
  // the highest Unicode code point.
  if (!Number.isInteger(code) || code < 0 || code > 0x10ffff) fail("Mã ký tự không hợp lệ", "RangeError");
  return String.fromCodePoint(code);
}

const STRING = constructorFunction("String", (args) => (args.length ? textOf(args[0]) : ""), {
  members: {
    fromCharCode: fromCodes((code) => String.fromCharCode(code)),
    fromCodePoint: fromCodes(letterOf),
  },
});

const newList: Run = (args) => {
  const [length] = args;
  // Only a single number is a length. `Array(1, 2)` and `Array("3")` return their arguments as a
  // new list.
  if (args.length !== 1 || typeof length !== "number") return args.slice();
  if (length < 0 || !Number.isInteger(length)) return fail("Độ dài mảng không hợp lệ", "RangeError");
  // The limit must be checked before the list takes up memory.
  checkLength(length);
  countStepsForLength(length);
  // Filling leaves no holes, which native methods such as `map` would skip.
  return new Array<Value>(length).fill(undefined);
};

const listFrom: Run = ([source, change]) => {
  // The copy keeps the result separate from the source, so changing one leaves the other alone.
  const list = (listOf(source) ?? itemsOf(source)).slice();
  // Uses the script version of `map`, so the callback also gets the index: `Array.from({ length: 2
  // }, (_, i) => i)` gives [0, 1].
  return change === undefined ? list : (get(list, "map") as ScriptFunction).run([change], list);
};

const LIST = constructorFunction("Array", newList, {
  create: (args) => newList(args, undefined),
  isInstance: Array.isArray,
  members: { isArray: ([value]) => Array.isArray(value), from: listFrom, of: (args) => args.slice() },
});

const entries: Run = ([object]) => keysOf(object).map((key) => [key, get(object, key)]);

function fromEntries([pairs]: Value[]): Value {
  const object = new ScriptObject();
  // If a key occurs twice, the later pair wins.
  for (const pair of itemsOf(pairs)) set(object, get(pair, 0), get(pair, 1));
  return object;
}

function assign([target, ...sources]: Value[]): Value {
  // Changes the target itself. Later sources overwrite earlier ones, and only the top level is
  // copied, so nested objects stay shared.
  for (const source of sources) for (const key of keysOf(source)) set(target, key, get(source, key));
  return target;
}

const toObject = ([value]: Value[]): Value => (isObject(value) ? value : new ScriptObject());

const OBJECT = constructorFunction("Object", toObject, {
  create: toObject,
  isInstance: isObject,
  members: {
    assign,
    entries,
    fromEntries,
    keys: ([object]) => keysOf(object),
    values: ([object]) => keysOf(object).map((key) => get(object, key)),
  },
});

const newError = ([message]: Value[]): Value =>
  errorObject("Error", message === undefined ? "" : textOf(message));
const newPattern = ([source, flags]: Value[]): Value => {
  // An existing pattern passes on its source, and its flags unless others are given: `new
  // RegExp(/a/g)` keeps "g", `new RegExp(/a/g, "i")` has only "i".
  const known = source instanceof ScriptRegExp ? source : undefined;
  return patternOf(
    known?.source ?? textOf(source ?? ""),
    flags === undefined ? (known?.flags ?? "") : textOf(flags),
  );
};

/** The built-in objects, functions and constants of JavaScript that scripts may use, by name. */
export const STANDARD: ReadonlyMap<string, Value> = new Map<string, Value>([
  ["Math", MATH],
  ["Number", NUMBER],
  ["String", STRING],
  ["Boolean", constructorFunction("Boolean", ([value]) => truthOf(value))],
  ["Array", LIST],
  ["Object", OBJECT],
  [
    "JSON",
    shared({
      parse: ([text, change]) => parseJson(text, change),
      stringify: ([v, c, g]) => writeJson(v, c, g),
    }),
  ],
  ["parseInt", new ScriptFunction("parseInt", toWhole)],
  ["parseFloat", new ScriptFunction("parseFloat", toFloat)],
  ["isNaN", new ScriptFunction("isNaN", ([value]) => Number.isNaN(numberOf(value)))],
  ["isFinite", new ScriptFunction("isFinite", ([value]) => Number.isFinite(numberOf(value)))],
  ["NaN", Number.NaN],
  ["Infinity", Infinity],
  ["undefined", undefined],
  [
    "Error",
    constructorFunction("Error", newError, {
      create: newError,
      // Any script object whose `kind` isn't "Object" counts as an error, so a new kind for
      // another purpose would need a change here.
      isInstance: (value) => value instanceof ScriptObject && value.kind !== "Object",
    }),
  ],
  [
    "RegExp",
    constructorFunction("RegExp", newPattern, {
      create: newPattern,
      isInstance: (value) => value instanceof ScriptRegExp,
    }),
  ],
]);

/** Creates an object as `new` does. */
export function construct(maker: Value, args: Value[]): Value {
  if (!(maker instanceof ScriptFunction) || !(maker.create || maker.isFromScript))
    return failType("Giá trị không dùng được với new");
  if (maker.create) return maker.create(args);
  const object = new ScriptObject();
  // Set before the function runs, so that `this instanceof P` is already true inside the
  // constructor `P`.
  object.maker = maker;
  const result = maker.run(args, object);
  // An object returned by the constructor replaces the new one, while any other result is ignored.
  return isObject(result) ? result : object;
}
