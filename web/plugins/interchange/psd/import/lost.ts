import type { LayerEffectsInfo, Layer as Node } from "ag-psd";
import { listOfLayers } from "../../../../core/text";

const has = (effects: LayerEffectsInfo | undefined): boolean => {
  const { disabled, scale: _, ...kinds } = effects ?? {};
  const all = Object.values(kinds).flat() as { enabled?: boolean }[];
  return !disabled && all.some((effect) => effect && effect.enabled !== false);
};
const isEmpty = ({ left = 0, top = 0, right = 0, bottom = 0 }: Node) => right <= left || bottom <= top;

/**
 * Whether a group, or a layer with clipped layers, is semitransparent as a whole. The import makes each layer
 * semitransparent instead, so lower layers shine through the upper ones.
 */
const fadesAsOne = ({ children = [], clipping, opacity = 1, fillOpacity = 1 }: Node, above?: Node) =>
  opacity * fillOpacity < 1 &&
  (children.filter(({ hidden }) => !hidden).length > 1 || (!clipping && above?.clipping && !above.hidden));

/**
 * PSD features that the import doesn't support, with their Vietnamese names. `above` is the layer or group directly
 * above `node`.
 */
const UNSUPPORTED: [what: string, usesFeature: (node: Node, above?: Node) => unknown][] = [
  ["lớp chỉnh màu", ({ adjustment }) => adjustment],
  [
    "lớp hình, chữ hay tô màu không có điểm ảnh",
    (node) =>
      !node.children &&
      !node.adjustment &&
      isEmpty(node) &&
      (node.vectorFill || node.vectorMask || node.text?.text),
  ],
  ["kiểu hòa trộn", ({ blendMode = "normal" }) => !["normal", "pass through"].includes(blendMode)],
  ["hiệu ứng lớp", ({ effects }) => has(effects)],
  ["độ mờ chung của nhiều lớp", fadesAsOne],
];

/**
 * After the import of a PSD file, a message tells which layers have lost a feature, such as layer effects. The
 * message names at most this many layers. If several features are lost, it names only one layer for each.
 */
const MAX_NAMED_LAYERS = 3;

/**
 * Returns all visible PSD layers and groups that use a certain feature. `usesFeature` tests this for one layer or
 * group; `above` is the layer or group directly above.
 */
const findVisible = (nodes: readonly Node[], usesFeature: (node: Node, above?: Node) => unknown): Node[] =>
  nodes.flatMap((node, i) => {
    if (node.hidden) return [];
    const inside = findVisible(node.children ?? [], usesFeature);
    return usesFeature(node, nodes[i + 1]) ? [node, ...inside] : inside;
  });

/** Returns a message about PSD features that get lost in the import, or null if nothing is lost. */
export function lossMessage(nodes: readonly Node[] = [], composite = true): string | null {
  const found = UNSUPPORTED.map(([what, usesFeature]) => [what, findVisible(nodes, usesFeature)] as const);
  const lost = found.filter(([, some]) => some.length);
  if (!lost.length) return null;
  const descriptions = lost.map(
    ([what, some]) => `${what} (${listOfLayers(some, lost.length > 1 ? 1 : MAX_NAMED_LAYERS)})`,
  );
  const advice = composite
    ? 'Muốn giống hệt tệp gốc: nhập lại, chọn "Chỉ ảnh gộp".'
    : 'Muốn giống hệt tệp gốc: lưu lại PSD với "Tương thích tối đa", rồi nhập "Chỉ ảnh gộp".';
  return `Không mang theo được: ${descriptions.join("; ")}. ${advice}`;
}
