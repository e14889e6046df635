import type { AnyNode, Pattern, Statement } from "acorn";

const isNode = (value: unknown): value is AnyNode =>
  typeof value === "object" && value !== null && "type" in value && typeof value.type === "string";

/** The nodes directly inside a node. */
export function inside(node: AnyNode): AnyNode[] {
  return Object.values(node).flat().filter(isNode);
}

export const isFunction = ({ type }: AnyNode): boolean =>
  type === "FunctionDeclaration" || type === "FunctionExpression" || type === "ArrowFunctionExpression";

export const holdsFunction = (node: AnyNode): boolean =>
  inside(node).some((one) => isFunction(one) || holdsFunction(one));

/** The names that a pattern binds. */
export function boundNames(pattern: Pattern | null): string[] {
  switch (pattern?.type) {
    case "Identifier":
      return [pattern.name];
    case "ArrayPattern":
      return pattern.elements.flatMap(boundNames);
    case "ObjectPattern":
      return pattern.properties.flatMap((one) =>
        boundNames(one.type === "RestElement" ? one.argument : one.value),
      );
    case "AssignmentPattern":
      return boundNames(pattern.left);
    case "RestElement":
      return boundNames(pattern.argument);
    default:
      return [];
  }
}

/** The names of all `var` in a function, however deep in its blocks. */
export function varNames(nodes: readonly AnyNode[]): string[] {
  return nodes.flatMap((node) => {
    if (isFunction(node)) return [];
    const own = node.type === "VariableDeclaration" && node.kind === "var" ? node.declarations : [];
    return [...own.flatMap(({ id }) => boundNames(id)), ...varNames(inside(node))];
  });
}

export interface BlockName {
  name: string;
  constant: boolean;
}

/** The names that a block has for itself: `let` and `const`. */
export function blockNames(body: readonly (Statement | AnyNode)[]): BlockName[] {
  return body.flatMap((node) => {
    if (node.type !== "VariableDeclaration" || node.kind === "var") return [];
    const constant = node.kind === "const";
    return node.declarations.flatMap(({ id }) => boundNames(id)).map((name) => ({ name, constant }));
  });
}
