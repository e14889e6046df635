/*
 * Compiles whatever can receive a value into a closure that stores it. Patterns call `targetOf`
 * again for their parts until they reach a variable or a member. `isDeclaration` is handed down
 * all the way, so that every variable in a declared pattern may receive its first value, even a
 * constant.
 */
import type { AnyNode, AssignmentProperty, Pattern, RestElement } from "acorn";
import { countStepsForLength } from "../budget";
import { itemsOf, textOf } from "../convert";
import { fail, failType } from "../failure";
import { get, keysOf, set } from "../members";
import type { Scope } from "../scope";
import { ScriptObject, type Value } from "../things";
import { writer } from "./names";
import { type Assign, type Code, codeOf } from "./nodes";

/** Compiles the name of a member, which is either written out (`a.name`) or computed (`a[name]`). */
export function keyCode(computed: boolean, key: AnyNode, scope: Scope): Code {
  if (computed) return codeOf(key, scope);
  // A fixed name becomes text once, at compile time: the key in `{ 1: a }` is "1".
  const name = key.type === "Identifier" ? key.name : textOf((key as { value: Value }).value);
  return () => name;
}

function toArrayPattern(elements: readonly (Pattern | null)[], scope: Scope, isDeclaration: boolean): Assign {
  const rest = elements.findIndex((one) => one?.type === "RestElement");
  // Gaps stay as null to keep positions aligned: `[, b] = [1, 2]` gives `b` the value 2.
  const targets = elements.map((one) => one && targetOf(one, scope, isDeclaration));
  return (frame, value) => {
    const items = itemsOf(value);
    // `slice` copies the elements, and `itemsOf` counts no steps for an array.
    if (rest >= 0) countStepsForLength(items.length);
    // Positions beyond the end give undefined, which triggers a default if there is one.
    for (const [i, assign] of targets.entries()) assign?.(frame, i === rest ? items.slice(i) : items[i]);
  };
}

function toObjectPattern(
  properties: readonly (AssignmentProperty | RestElement)[],
  scope: Scope,
  isDeclaration: boolean,
): Assign {
  const parts = properties.map((one) =>
    one.type === "RestElement"
      ? { assign: targetOf(one.argument, scope, isDeclaration) }
      : { key: keyCode(one.computed, one.key, scope), assign: targetOf(one.value, scope, isDeclaration) },
  );
  return (frame, value) => {
    // Checked up front, so even the empty pattern `{}` fails for these values.
    if (value === undefined || value === null) failType(`Không tách được ${value}`);
    const taken = new Set<string>();
    // Order matters, because the rest element takes the keys not yet in `taken`. For `{ a, ...r }
    // = { a: 1, b: 2 }`, `r` receives only `b`.
    for (const { key, assign } of parts) {
      const name = key && textOf(key(frame));
      if (name !== undefined) taken.add(name);
      const left = () => keysOf(value).filter((one) => !taken.has(one));
      assign(
        frame,
        name === undefined
          ? new ScriptObject(new Map(left().map((one) => [one, get(value, one)])))
          : get(value, name),
      );
    }
  };
}

/**
 * Compiles the left side of an assignment: a variable, a member such as `a.b`, or a destructuring pattern.
 * `isDeclaration` is true if the assignment also declares the variables, as in `let [a, b] = c`.
 */
export function targetOf(node: Pattern | AnyNode, scope: Scope, isDeclaration = false): Assign {
  switch (node.type) {
    case "Identifier":
      return writer(node.name, scope, isDeclaration);
    case "MemberExpression": {
      const of = codeOf(node.object, scope);
      const key = keyCode(node.computed, node.property, scope);
      return (frame, value) => set(of(frame), key(frame), value);
    }
    case "ArrayPattern":
      return toArrayPattern(node.elements, scope, isDeclaration);
    case "ObjectPattern":
      return toObjectPattern(node.properties, scope, isDeclaration);
    case "RestElement":
      // The enclosing pattern or parameter list has already collected the remaining values.
      return targetOf(node.argument, scope, isDeclaration);
    case "AssignmentPattern": {
      const assign = targetOf(node.left, scope, isDeclaration);
      const missing = codeOf(node.right, scope);
      // The default is evaluated only for undefined, so null is assigned as it is.
      return (frame, value) => assign(frame, value === undefined ? missing(frame) : value);
    }
    default:
      // Thrown while compiling, before any of the script runs.
      return fail("vế trái không gán được", "SyntaxError");
  }
}
