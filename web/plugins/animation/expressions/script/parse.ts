import { type AnyNode, type Program, parse } from "acorn";
import { childNodes, isFunction } from "./walk";

/** Maximum depth of a syntax tree. The browser's stack may be too small for deeper trees. */
const MAX_TREE_DEPTH = 250;

/** Language features that scripts can't use: for each type of syntax node, the name that the error message shows. */
const UNSUPPORTED: Partial<Record<AnyNode["type"], string>> = {
  AwaitExpression: "await",
  ClassDeclaration: "class",
  ClassExpression: "class",
  ImportExpression: "import",
  MetaProperty: "new.target",
  TaggedTemplateExpression: "chuỗi mẫu có hàm đứng trước",
  WithStatement: "with",
  YieldExpression: "yield",
};

/** Translates the parser's error messages into Vietnamese. */
const TRANSLATIONS: readonly [RegExp, string][] = [
  [/^Unexpected token/, "chỗ này chưa đúng hoặc thiếu dấu"],
  [/^Unterminated string constant/, "chuỗi chưa đóng dấu nháy"],
  [/^Unterminated template/, "chuỗi mẫu chưa đóng dấu `"],
  [/^Unterminated comment/, "chú thích chưa đóng"],
  [/^Unterminated regular expression/, "biểu thức chính quy chưa đóng"],
  [/^Invalid regular expression/, "biểu thức chính quy sai"],
  [/^(?:Unexpected keyword|The keyword) '(.+?)'/, 'từ khóa "$1" đặt sai chỗ'],
  [/^Identifier '(.+?)' has already been declared/, '"$1" được khai báo hai lần'],
  [/^Assigning to rvalue/, "vế trái không gán được"],
  [/^Unexpected character '(.+?)'/, 'ký tự "$1" không hợp lệ'],
  [/^Identifier directly after number/, "tên đứng ngay sau số"],
  [/^Unsyntactic (break|continue)/, "$1 đứng ngoài vòng lặp"],
  [/^(?:Invalid number|Expected number|Numeric separator)/, "số viết sai"],
  [/^Invalid (?:unicode )?escape/, "dấu \\ trong chuỗi đặt sai"],
  [/^Missing catch/, "try thiếu catch hoặc finally"],
  [/^Multiple default/, "switch có hai default"],
  [/^Logical expressions and coalesce/, "?? đi cùng && hoặc || phải có dấu ngoặc"],
  [/^Optional chaining cannot/, "?. đặt sai chỗ"],
];
const UNKNOWN = "câu này chưa đúng";
const TOO_DEEP = "biểu thức lồng nhau quá sâu";

/** Running this number of syntax nodes counts as one step of a script. */
const NODES_PER_STEP = 16;

/** Size of a syntax tree: its depth and its number of nodes. */
interface TreeSize {
  levels: number;
  nodes: number;
}

/**
 * Sizes of the syntax trees of functions and loops. The larger the tree, the more steps one run of the function or
 * loop counts towards the script's step limit.
 */
const treeSizes = new WeakMap<AnyNode, TreeSize>();

export const levelsOf = (node: AnyNode): number => treeSizes.get(node)?.levels ?? MAX_TREE_DEPTH;

/**
 * Returns how many steps one run of a function or loop body counts towards the script's step limit. Large syntax
 * trees count more, because a malicious file may contain an extremely long function.
 */
export const stepsOf = (node: AnyNode): number =>
  1 + Math.floor((treeSizes.get(node)?.nodes ?? 0) / NODES_PER_STEP);

function unsupportedFeatureOf(node: AnyNode): string | undefined {
  if (isFunction(node) && "async" in node && node.async) return "async";
  if (isFunction(node) && "generator" in node && node.generator) return "function*";
  if (node.type === "Property" && node.kind !== "init") return "get và set trong đối tượng";
  if (node.type === "Literal" && node.bigint) return "số BigInt";
  return UNSUPPORTED[node.type];
}

function check(node: AnyNode, depth: number): TreeSize {
  const unsupported = unsupportedFeatureOf(node);
  if (unsupported) throw new SyntaxError(`không dùng được ${unsupported} trong biểu thức`);
  if (depth > MAX_TREE_DEPTH) throw new SyntaxError(TOO_DEEP);
  const own: TreeSize = { levels: 1, nodes: 1 };
  for (const one of childNodes(node)) {
    const { levels, nodes } = check(one, depth + 1);
    own.levels = Math.max(own.levels, levels + 1);
    own.nodes += nodes;
  }
  if ("body" in node) treeSizes.set(node, own);
  return own;
}

function translated({ message }: Error): string {
  const [, said, line, column] = /^(.*?)(?: \((\d+):(\d+)\))?$/s.exec(message)!;
  const [pattern, words] = TRANSLATIONS.find(([one]) => one.test(said!)) ?? [];
  const text = pattern ? pattern.exec(said!)![0].replace(pattern, words!) : UNKNOWN;
  return line ? `${text} (dòng ${line}, cột ${Number(column) + 1})` : text;
}

function read(body: string): Program {
  try {
    return parse(body, { ecmaVersion: 2023, allowReturnOutsideFunction: true });
  } catch (error) {
    // The parser exceeds the browser's stack (a `RangeError`) if the script is nested too deeply.
    throw new SyntaxError(error instanceof RangeError ? TOO_DEEP : translated(error as Error));
  }
}

/**
 * Parses the script of an expression. Throws a `SyntaxError` with a message for the user if the script is invalid or
 * uses language features that expressions don't support.
 */
export function parseScript(body: string): Program {
  const program = read(body);
  check(program, 0);
  return program;
}
