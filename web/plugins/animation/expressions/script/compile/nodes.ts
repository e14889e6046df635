import type { AnyNode, Expression, Pattern, Statement } from "acorn";
import { fail } from "../failure";
import type { Frame, Scope } from "../scope";
import type { Value } from "../things";

/** A compiled expression. `frame` contains the variables of the script function that is running. */
export type Code = (frame: Frame) => Value;

/** Tells that a statement ended early, and how. */
export interface Jump {
  type: "break" | "continue" | "return";
  label?: string;
  value?: Value;
}

/** A compiled statement. */
export type Action = (frame: Frame) => Jump | undefined;

/** Assigns a value to the left side of an assignment, or to a declared variable. */
export type Assign = (frame: Frame, value: Value) => void;

type NodeOf<K> = Extract<AnyNode, { type: K }>;
type Makers<Made> = { [K in AnyNode["type"]]?: (node: NodeOf<K>, scope: Scope) => Made };

const codes = new Map<string, (node: never, scope: Scope) => Code>();
const actions = new Map<string, (node: never, scope: Scope) => Action>();

/**
 * `addCodes` registers functions that compile expressions, and `addActions` functions that compile statements, each for
 * one kind of syntax node. A registry is needed because these functions call one another across files.
 */
export const addCodes = (makers: Makers<Code>): void => {
  for (const [type, make] of Object.entries(makers)) codes.set(type, make as never);
};

export const addActions = (makers: Makers<Action>): void => {
  for (const [type, make] of Object.entries(makers)) actions.set(type, make as never);
};

const refuse = ({ type }: AnyNode): never => fail(`không dùng được ${type} trong biểu thức`, "SyntaxError");

export function codeOf(node: Expression | Pattern | AnyNode, scope: Scope): Code {
  return codes.get(node.type)?.(node as never, scope) ?? refuse(node);
}

export function actionOf(node: Statement | AnyNode, scope: Scope): Action {
  return actions.get(node.type)?.(node as never, scope) ?? refuse(node);
}
