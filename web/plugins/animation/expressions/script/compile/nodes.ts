import type { AnyNode, Expression, Pattern, Statement } from "acorn";
import { fail } from "../failure";
import type { Frame, Scope } from "../scope";
import type { Value } from "../things";

/** What an expression becomes. */
export type Code = (frame: Frame) => Value;

/** How a statement ends when not at its own end. */
export interface Jump {
  type: "break" | "continue" | "return";
  label?: string;
  value?: Value;
}

/** What a statement becomes. */
export type Action = (frame: Frame) => Jump | undefined;

/** Gives a value to what stands at the left of an assignment, or is declared. */
export type Assign = (frame: Frame, value: Value) => void;

type NodeOf<K> = Extract<AnyNode, { type: K }>;
type Makers<Made> = { [K in AnyNode["type"]]?: (node: NodeOf<K>, scope: Scope) => Made };

const codes = new Map<string, (node: never, scope: Scope) => Code>();
const actions = new Map<string, (node: never, scope: Scope) => Action>();

/** The kinds of nodes refer to one another, so each file adds those it knows. */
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
