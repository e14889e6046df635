import type { LayerEffectsInfo, Layer as Node } from "ag-psd";

const has = (effects: LayerEffectsInfo | undefined): boolean => {
  const { disabled, scale: _, ...kinds } = effects ?? {};
  const all = Object.values(kinds).flat() as { enabled?: boolean }[];
  return !disabled && all.some((effect) => effect && effect.enabled !== false);
};
const isEmpty = ({ left = 0, top = 0, right = 0, bottom = 0 }: Node) => right <= left || bottom <= top;

/** What the program has no counterpart for, and how it is told. */
const KINDS: [what: string, isSo: (node: Node) => unknown][] = [
  ["lớp chỉnh màu", ({ adjustment }) => adjustment],
  [
    "lớp hình hoặc lớp tô màu không có điểm ảnh",
    (node) => !node.children && !node.adjustment && isEmpty(node) && (node.vectorFill || node.vectorMask),
  ],
  ["kiểu hòa trộn", ({ blendMode = "normal" }) => !["normal", "pass through"].includes(blendMode)],
  ["hiệu ứng lớp", ({ effects }) => has(effects)],
];

const MOST_NAMES = 3;

const all = (nodes: readonly Node[]): Node[] =>
  nodes.flatMap((node) => [node, ...(node.children ? all(node.children) : [])]);

function listOf(nodes: readonly Node[]): string {
  const names = nodes.slice(0, MOST_NAMES).map(({ name }) => `"${name || "Lớp"}"`);
  const more = nodes.length - names.length;
  return names.join(", ") + (more > 0 ? ` và ${more} lớp khác` : "");
}

/** Tells what of the document can't come along; null when all of it can. */
export function lossesOf(nodes: readonly Node[] = []): string | null {
  const found = KINDS.map(([what, isSo]) => [what, all(nodes).filter(isSo)] as const);
  const told = found.filter(([, lost]) => lost.length).map(([what, lost]) => `${what} (${listOf(lost)})`);
  if (!told.length) return null;
  return `Không mang theo được: ${told.join("; ")}. Cần giống hệt tệp gốc: nhập lại với cách "Chỉ ảnh gộp".`;
}
