/*
 * Turns a script's function syntax into code that builds callable objects. At compile time, names
 * are declared in a scope before the parameters and body are compiled, because name lookups happen
 * then. Each call creates a frame for that scope, fills it, runs the body and unwraps the returned
 * jump.
 */
import type { AnyNode, ArrowFunctionExpression, FunctionDeclaration, FunctionExpression } from "acorn";
import { countStepsForLength, enter, leave } from "../budget";
import { levelsOf, stepsOf } from "../parse";
import { type Frame, frameOf, Scope } from "../scope";
import { ScriptFunction, type Value } from "../things";
import { boundNames, varNames } from "../walk";
import { writer } from "./names";
import { type Action, actionOf, addCodes, codeOf } from "./nodes";
import { targetOf } from "./targets";

type FunctionNode = ArrowFunctionExpression | FunctionDeclaration | FunctionExpression;

function bodyOf(body: AnyNode, scope: Scope): Action {
  if (body.type === "BlockStatement") return actionOf(body, scope);
  const code = codeOf(body, scope);
  return (frame) => ({ type: "return", value: code(frame) });
}

/**
 * Compiles a function that a script defines. Each time the script executes the definition, the compiled code creates
 * a new function object.
 */
export function functionOf(node: FunctionNode, outer: Scope): (frame: Frame) => ScriptFunction {
  const scope = new Scope(outer, outer.free);
  const bindsThis = node.type !== "ArrowFunctionExpression";
  const own = bindsThis ? [scope.declare("this"), scope.declare("arguments")] : [];
  for (const name of node.params.flatMap(boundNames)) scope.declare(name);
  // The name of a function expression is visible only inside the function, and a parameter with the same name hides
  // it.
  const ownName = node.type === "FunctionExpression" ? node.id?.name : undefined;
  const self = ownName && !scope.has(ownName) ? scope.declare(ownName) : -1;
  const vars = varNames(node.body.type === "BlockStatement" ? node.body.body : []);
  // A `var` named like a parameter shares its slot and isn't reset, so `function f(a) { var a;
  // return a }` returns 1 for `f(1)`.
  const newVars = vars.filter((name) => !scope.has(name)).map((name) => scope.declare(name));
  const params = node.params.map((one) => ({
    rest: one.type === "RestElement",
    put: targetOf(one, scope, true),
  }));
  const body = bodyOf(node.body, scope);
  const [levels, steps] = [levelsOf(node), stepsOf(node)];
  // Counts the parameters before the first default or rest: `(a, b = 1, c)` gives 1. Without
  // either, -1 selects the full count below.
  const length = node.params.findIndex(({ type }) => type === "RestElement" || type === "AssignmentPattern");

  return (outerFrame) => {
    const run = (args: Value[], receiver: Value): Value => {
      enter(levels, steps);
      const frame = frameOf(scope, outerFrame);
      // An arrow function declares neither name, so looking them up continues in the outer scope.
      if (bindsThis) [frame.values[own[0]!], frame.values[own[1]!]] = [receiver, args];
      if (self >= 0) frame.values[self] = func;
      for (const index of newVars) frame.values[index] = undefined;
      // Runs from left to right, so a default can read earlier parameters. Calling `(a, ...b)`
      // with 1, 2, 3 puts `[2, 3]` in `b`.
      for (let i = 0; i < params.length; i++) {
        const { put, rest } = params[i]!;
        if (rest) countStepsForLength(args.length);
        put(frame, rest ? args.slice(i) : args[i]);
      }
      const end = body(frame);
      // Skipped when the body throws. The `try` statement that catches the error restores the
      // depth instead.
      leave(levels);
      return end?.value;
    };
    const func = new ScriptFunction(node.id?.name ?? "", run, length < 0 ? node.params.length : length);
    func.isFromScript = true;
    return func;
  };
}

/** Compiles the function declarations of a block, which can be called from the block's beginning. */
export function hoisted(body: readonly AnyNode[], scope: Scope): (frame: Frame) => void {
  const found = body
    .filter((node): node is FunctionDeclaration => node.type === "FunctionDeclaration")
    .map((node) => ({ put: writer(node.id.name, scope, true), make: functionOf(node, scope) }));
  // Must run before the block's statements. The functions receive the block's own frame, so they
  // share its variables.
  return (frame) => {
    for (const { put, make } of found) put(frame, make(frame));
  };
}

addCodes({ ArrowFunctionExpression: functionOf, FunctionExpression: functionOf });
