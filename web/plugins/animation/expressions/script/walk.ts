import type { AnyNode, Pattern, Statement } from "acorn";

const isNode = (value: unknown): value is AnyNode =>
  typeof value === "object" && value !== null && "type" in value && typeof value.type === "string";

/** Returns the direct child nodes of a syntax node. */
export function childNodes(node: AnyNode): AnyNode[] {
  return Object.values(node).flat().filter(isNode);
}

export const isFunction = ({ type }: AnyNode): boolean =>
  type === "FunctionDeclaration" || type === "FunctionExpression" || type === "ArrowFunctionExpression";

export const containsFunction = (node: AnyNode): boolean =>
  childNodes(node).some((one) => isFunction(one) || containsFunction(one));

/** Returns the names that a pattern declares. */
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

/** Returns the names of all `var` variables in a function, including those in nested blocks. */
export function varNames(nodes: readonly AnyNode[]): string[] {
  return nodes.flatMap((node) => {
    if (isFunction(node)) return [];
    const own = node.type === "VariableDeclaration" && node.kind === "var" ? node.declarations : [];
    return [...own.flatMap(({ id }) => boundNames(id)), ...varNames(childNodes(node))];
  });
}

export interface BlockName {
  name: string;
  constant: boolean;
}

/** Returns the `let` and `const` variables of a block. */
export function blockNames(body: readonly (Statement | AnyNode)[]): BlockName[] {
  return body.flatMap((node) => {
    if (node.type !== "VariableDeclaration" || node.kind === "var") return [];
    const constant = node.kind === "const";
    return node.declarations.flatMap(({ id }) => boundNames(id)).map((name) => ({ name, constant }));
  });
}
