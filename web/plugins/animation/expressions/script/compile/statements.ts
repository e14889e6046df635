/*
 * Compiles statements into closures that return undefined to go on, or a jump that enclosing
 * statements pass outwards until one of them handles it. Script errors don't travel as jumps: they
 * are thrown and handled by `try`. Blocks, loops and catch clauses declare their names in a scope
 * before compiling what is inside, and get a matching frame at run time. Loading the module
 * registers the compilers, which then reach one another through `actionOf` and `codeOf`.
 */
import type { AnyNode, CatchClause, Program, Statement, VariableDeclaration } from "acorn";
import { countSteps, depth, restoreDepth } from "../budget";
import { itemsOf, truthOf } from "../convert";
import { Thrown } from "../failure";
import { keysOf } from "../members";
import { OPERATIONS } from "../operators";
import { stepsOf } from "../parse";
import { type Frame, type FreeNames, frameOf, Scope } from "../scope";
import type { Value } from "../things";
import { blockNames, boundNames, containsFunction } from "../walk";
import { hoisted } from "./functions";
import { type Action, type Assign, actionOf, addActions, codeOf, type Jump } from "./nodes";
import { targetOf } from "./targets";

/**
 * A script may only run a limited number of steps. Each error that it catches counts as this many steps, because
 * catching errors is slow in browsers.
 */
const CATCH_STEPS = 20;

const inOrder =
  (actions: readonly Action[]): Action =>
  (frame) => {
    for (const action of actions) {
      const jump = action(frame);
      if (jump) return jump;
    }
    return undefined;
  };

/** Returns a scope for the variables declared directly in these nodes. If there are none, returns the outer scope. */
function scopeOf(nodes: readonly AnyNode[], outer: Scope, functions = true): Scope {
  const scope = new Scope(outer, outer.free);
  for (const { name, constant } of blockNames(nodes)) scope.declare(name, constant);
  // With `functions` false, function names stay undeclared here, so their writer stores them as
  // free names. The whole script relies on this to make its functions global.
  for (const node of nodes)
    if (functions && node.type === "FunctionDeclaration") scope.declare(node.id!.name);
  // Callers compare the result with `outer` to decide whether a frame is needed, so a block
  // without variables costs no frame.
  return scope.size ? scope : outer;
}

/**
 * Runs the action with a new frame if the block declares variables. A frame contains the variables of a running
 * block.
 */
const inScope = (scope: Scope, outer: Scope, action: Action): Action =>
  scope === outer ? action : (frame) => action(frameOf(scope, frame));

function blockOf(body: readonly Statement[], outer: Scope, functions = true): Action {
  const scope = scopeOf(body, outer, functions);
  // Needs the scope with the function names already declared, because the writers look them up
  // now.
  const prepare = hoisted(body, scope);
  const run = inOrder(body.map((one) => actionOf(one, scope)));
  return inScope(scope, outer, (frame) => {
    prepare(frame);
    return run(frame);
  });
}

/**
 * Compiles the whole script. Its functions and `var` variables are global names, like variables assigned without a
 * declaration.
 */
export function programOf({ body }: Program, free: FreeNames): Action {
  const scope = new Scope(null, free);
  const run = blockOf(body as Statement[], scope, false);
  return () => run(frameOf(scope, null));
}

/** Whether a jump inside a loop's body ends the loop. Otherwise it only ends the current iteration. */
function endsLoop(jump: Jump | undefined, labels: readonly string[]): jump is Jump {
  // In a loop labelled `a`, `continue a` only ends the iteration. In a loop nested inside it, the
  // same jump ends the nested loop and travels on to `a`.
  return Boolean(
    jump && !(jump.type === "continue" && (jump.label === undefined || labels.includes(jump.label))),
  );
}

/** Returns the jump that the surrounding statements must execute. A `break` without a label only ends one loop. */
const outwards = (jump: Jump): Jump | undefined =>
  jump.type === "break" && jump.label === undefined ? undefined : jump;

/**
 * Labels that stand directly before a statement, by that statement's node. `LabeledStatement`
 * fills this in, and `loop` reads it while compiling.
 */
const labelsOf = new WeakMap<AnyNode, string[]>();

interface IterationResult {
  done: boolean;
  /**
   * Set if an outer statement must still act, for example on a `return`. A plain `break` gives
   * `done` without a jump.
   */
  jump?: Jump;
}

/**
 * Shared by all loops to avoid a new object for each iteration, so it must not be modified.
 */
const GOES_ON: IterationResult = { done: false };

/** Compiles a loop's body. The result runs one iteration and tells whether the loop has ended. */
function loop(node: AnyNode, body: Action): (frame: Frame) => IterationResult {
  const labels = labelsOf.get(node) ?? [];
  const steps = stepsOf(node);
  return (frame) => {
    countSteps(steps);
    const jump = body(frame);
    return endsLoop(jump, labels) ? { done: true, jump: outwards(jump) } : GOES_ON;
  };
}

function declarationOf({ declarations, kind }: VariableDeclaration, scope: Scope): Action {
  // `var a;` is dropped because it must keep the variable's current value. `let a;` stays and
  // writes undefined, since reading the variable fails until something is written.
  const parts = declarations
    .filter(({ init }) => init || kind !== "var")
    .map(({ id, init }) => ({
      put: targetOf(id, scope, true),
      value: init ? codeOf(init, scope) : () => undefined,
    }));
  return (frame) => {
    for (const { put, value } of parts) put(frame, value(frame));
    return undefined;
  };
}

interface EachNode {
  left: AnyNode;
  right: AnyNode;
  body: Statement;
}

/** Compiles `for … of` and `for … in`. Each iteration has its own variables. */
function eachOf(node: AnyNode & EachNode, outer: Scope, items: (value: Value) => readonly Value[]): Action {
  const { left } = node;
  const scope = scopeOf([left], outer);
  const target = left.type === "VariableDeclaration" ? left.declarations[0]!.id : left;
  const put: Assign = targetOf(target, scope, left.type === "VariableDeclaration");
  // Uses the outer scope because the source is evaluated once, before any iteration has a frame.
  const source = codeOf(node.right, outer);
  const runIteration = loop(node, actionOf(node.body, scope));
  return (frame) => {
    // For an array, `itemsOf` returns the array itself, so `for … of` also visits elements that
    // the body appends.
    for (const item of items(source(frame))) {
      const own = scope === outer ? frame : frameOf(scope, frame);
      put(own, item);
      const { done, jump } = runIteration(own);
      if (done) return jump;
    }
    return undefined;
  };
}

function handlerOf(
  { param, body }: CatchClause,
  outer: Scope,
): (frame: Frame, value: Value) => Jump | undefined {
  // This scope is used even without a parameter, so the handler must always create a frame for it,
  // as it does below.
  const scope = new Scope(outer, outer.free);
  for (const name of param ? boundNames(param) : []) scope.declare(name);
  const put = param && targetOf(param, scope, true);
  const run = actionOf(body, scope);
  return (frame, value) => {
    const own = frameOf(scope, frame);
    put?.(own, value);
    return run(own);
  };
}

addActions({
  EmptyStatement: () => () => undefined,
  DebuggerStatement: () => () => undefined,
  // Does nothing here, because `hoisted` has already created the function at the start of the
  // block.
  FunctionDeclaration: () => () => undefined,
  VariableDeclaration: declarationOf,
  BlockStatement: ({ body }, scope) => blockOf(body, scope),
  ExpressionStatement({ expression }, scope) {
    const code = codeOf(expression, scope);
    // `void` matters: a returned object would be mistaken for a jump and end the block.
    return (frame) => void code(frame);
  },
  ReturnStatement({ argument }, scope) {
    const code = argument ? codeOf(argument, scope) : () => undefined;
    return (frame) => ({ type: "return", value: code(frame) });
  },
  ThrowStatement({ argument }, scope) {
    const code = codeOf(argument, scope);
    return (frame) => {
      // The wrapper lets `try` tell a script's errors from all others.
      throw new Thrown(code(frame));
    };
  },
  BreakStatement({ label }) {
    const jump: Jump = { type: "break", label: label?.name };
    return () => jump;
  },
  ContinueStatement({ label }) {
    const jump: Jump = { type: "continue", label: label?.name };
    return () => jump;
  },
  LabeledStatement(node, scope) {
    const { name } = node.label;
    // Must come before the body is compiled, since `loop` reads the labels at that time. For `a:
    // b: while (…)`, the inner label adds to the outer one, giving `["a", "b"]`.
    labelsOf.set(node.body, [...(labelsOf.get(node) ?? []), name]);
    const run = actionOf(node.body, scope);
    return (frame) => {
      const jump = run(frame);
      // Also ends labelled statements that aren't loops, such as `a: { break a; }`.
      return jump?.type === "break" && jump.label === name ? undefined : jump;
    };
  },
  IfStatement({ test, consequent, alternate }, scope) {
    const condition = codeOf(test, scope);
    const yes = actionOf(consequent, scope);
    const no = alternate && actionOf(alternate, scope);
    return (frame) => (truthOf(condition(frame)) ? yes(frame) : no?.(frame));
  },
  WhileStatement(node, scope) {
    const test = codeOf(node.test, scope);
    const runIteration = loop(node, actionOf(node.body, scope));
    return (frame) => {
      while (truthOf(test(frame))) {
        const { done, jump } = runIteration(frame);
        if (done) return jump;
      }
      return undefined;
    };
  },
  DoWhileStatement(node, scope) {
    const test = codeOf(node.test, scope);
    const runIteration = loop(node, actionOf(node.body, scope));
    return (frame) => {
      do {
        const { done, jump } = runIteration(frame);
        // `continue` gives a result that isn't done, so the condition is still tested after it.
        if (done) return jump;
      } while (truthOf(test(frame)));
      return undefined;
    };
  },
  ForStatement(node, outer) {
    const { init } = node;
    const scope = scopeOf(init ? [init] : [], outer);
    const begin = init && (init.type === "VariableDeclaration" ? actionOf(init, scope) : codeOf(init, scope));
    const test = node.test && codeOf(node.test, scope);
    const update = node.update && codeOf(node.update, scope);
    const runIteration = loop(node, actionOf(node.body, scope));
    // Without functions inside the loop, nothing can keep an old frame, so one frame serves all
    // iterations and copying is avoided.
    const hasClosures = scope !== outer && containsFunction(node);
    return (around) => {
      let frame = scope === outer ? around : frameOf(scope, around);
      begin?.(frame);
      while (!test || truthOf(test(frame))) {
        const { done, jump } = runIteration(frame);
        if (done) return jump;
        // Functions created in this iteration keep its variables, so the next iteration gets copies.
        if (hasClosures) frame = { values: frame.values.slice(), outer: around };
        // Must follow the copy. With `let i = 0; i < 3; i++`, functions created in the body then
        // see 0, 1 and 2. Updating first would show them 1, 2 and 3.
        update?.(frame);
      }
      return undefined;
    };
  },
  ForOfStatement: (node, scope) => eachOf(node, scope, itemsOf),
  ForInStatement: (node, scope) => eachOf(node, scope, keysOf),
  SwitchStatement({ discriminant, cases }, outer) {
    const value = codeOf(discriminant, outer);
    // All cases share one scope, so a variable declared in one case is also known in the others.
    const scope = scopeOf(
      cases.flatMap(({ consequent }) => consequent),
      outer,
    );
    const tests = cases.map(({ test }) => test && codeOf(test, scope));
    const parts = cases.map(({ consequent }) => inOrder(consequent.map((one) => actionOf(one, scope))));
    const prepare = hoisted(
      cases.flatMap(({ consequent }) => consequent),
      scope,
    );
    // `default` is the case whose test is null. The index is -1 if there is none.
    const other = tests.indexOf(null);
    return inScope(scope, outer, (frame) => {
      prepare(frame);
      const sought = value(frame);
      const found = tests.findIndex((test) => test && OPERATIONS["==="](test(frame), sought));
      const from = found < 0 ? other : found;
      // Execution falls through into later cases until a jump. With the cases 1, `default`, 2 and
      // no match, `from` is 1, so `default` and then case 2 run.
      const jump = from < 0 ? undefined : inOrder(parts.slice(from))(frame);
      // A plain `break` stops here, while `continue` and `return` go on to the surrounding
      // statements.
      return jump && outwards(jump);
    });
  },
  TryStatement({ block, handler, finalizer }, scope) {
    const work = actionOf(block, scope);
    const rescue = handler && handlerOf(handler, scope);
    const last = finalizer && actionOf(finalizer, scope);
    const attempt: Action = (frame) => {
      const before = depth();
      try {
        return work(frame);
      } catch (error) {
        // Errors other than `Thrown` pass through, so a script can't catch them.
        if (!rescue || !(error instanceof Thrown)) throw error;
        // The calls that the error interrupted never reached `leave`, so the depth must be reset
        // to its value before the block.
        restoreDepth(before);
        countSteps(CATCH_STEPS);
        return rescue(frame, error.value);
      }
    };
    if (!last) return attempt;
    return (frame) => {
      let end: Jump | undefined;
      const before = depth();
      try {
        end = attempt(frame);
      } catch (error) {
        // For errors other than `Thrown`, the `finally` block doesn't run either.
        if (!(error instanceof Thrown)) throw error;
        restoreDepth(before);
        const instead = last(frame);
        if (instead) return instead;
        throw error;
      }
      // A jump from `finally` wins: `try { return 1 } finally { return 2 }` returns 2. Otherwise
      // the earlier result stands.
      return last(frame) ?? end;
    };
  },
});
