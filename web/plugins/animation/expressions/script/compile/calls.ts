import type { AnyNode } from "acorn";
import { countSteps } from "../budget";
import { failType } from "../failure";
import { get } from "../members";
import type { Frame, Scope } from "../scope";
import { construct } from "../standard";
import { ScriptFunction, type Value } from "../things";
import { listCode } from "./expressions";
import { addCodes, type Code, codeOf } from "./nodes";
import { keyCode } from "./targets";

/** Marks that the rest of an optional chain (`?.`) must be skipped. */
const SKIP = Symbol("skip") as unknown as undefined;

const skips = (value: Value, optional: boolean) =>
  value === SKIP || (optional && (value === undefined || value === null));

/** Returns the name of a called function for error messages. */
function nameOf(node: AnyNode): string {
  if (node.type === "Identifier") return node.name;
  if (node.type !== "MemberExpression" || node.computed) return "Giá trị";
  return nameOf(node.property);
}

type Callee = (frame: Frame) => [func: Value, self: Value];

function calleeOf(node: AnyNode, scope: Scope): Callee {
  if (node.type !== "MemberExpression") {
    const code = codeOf(node, scope);
    return (frame) => [code(frame), undefined];
  }
  const of = codeOf(node.object, scope);
  const key = keyCode(node.computed, node.property, scope);
  return (frame) => {
    const self = of(frame);
    return skips(self, node.optional) ? [SKIP, undefined] : [get(self, key(frame)), self];
  };
}

addCodes({
  MemberExpression({ object, property, computed, optional }, scope) {
    const of = codeOf(object, scope);
    const key = keyCode(computed, property, scope);
    return (frame) => {
      const value = of(frame);
      return skips(value, optional) ? SKIP : get(value, key(frame));
    };
  },
  ChainExpression({ expression }, scope) {
    const chain = codeOf(expression, scope);
    return (frame) => {
      const value = chain(frame);
      return value === SKIP ? undefined : value;
    };
  },
  CallExpression({ callee, arguments: given, optional }, scope): Code {
    const called = calleeOf(callee, scope);
    const args = listCode(given, scope);
    const name = nameOf(callee);
    return (frame) => {
      const [func, self] = called(frame);
      if (skips(func, optional)) return SKIP;
      if (!(func instanceof ScriptFunction)) return failType(`"${name}" không phải là hàm`);
      countSteps(1);
      return func.run(args(frame), self);
    };
  },
  NewExpression({ callee, arguments: given }, scope) {
    const maker = codeOf(callee, scope);
    const args = listCode(given, scope);
    return (frame) => {
      countSteps(1);
      return construct(maker(frame), args(frame));
    };
  },
});
