import type { Layer as Node, Psd } from "ag-psd";
import { reasonOf } from "../../../../core/reasons";
import { psdLibrary } from "../library";

/** Hides parts of a PSD layer: either a mask, or the layers below to which the PSD layer is clipped. */
export type Cut = { mask: Node } | { shapes: readonly MaskedLayer[] };

/** A PSD layer with pixels. `cuts`: masks and clipping that hide parts of the layer. */
export interface MaskedLayer {
  node: Node;
  cuts: readonly Cut[];
  /** Factor from 0 to 1 by which the alpha of all pixels is multiplied when the PSD layer is decoded. */
  strength: number;
}

/** A PSD layer with pixels. Its name includes the names of its groups. The pixels are decoded later. */
export interface Picture extends MaskedLayer {
  name: string;
  left: number;
  top: number;
  hidden: boolean;
  opacity: number;
}

/** Translates the PSD reader's English errors into Vietnamese messages that tell the user what to do. */
const READER_ERRORS: [RegExp, string][] = [
  [/color mode/i, "chế độ màu này chưa đọc được, hãy chuyển tệp sang RGB rồi lưu lại"],
  [/larger than 4GB|memory limit/i, "tệp quá lớn, hãy chia nhỏ hoặc giảm kích thước"],
  [/invalid|past end|exceeds|unsupported/i, "tệp bị hỏng hoặc không phải PSD"],
];

export async function readDocument(file: File): Promise<Psd> {
  const { readPsd } = await psdLibrary();
  const bytes = await file.arrayBuffer();
  try {
    return readPsd(bytes, { skipThumbnail: true, skipLinkedFilesData: true, useRawData: true });
  } catch (error) {
    const message = reasonOf(error);
    throw new Error(READER_ERRORS.find(([pattern]) => pattern.test(message))?.[1] ?? message, {
      cause: error,
    });
  }
}

/** Properties of the surrounding groups that also apply to a PSD layer. */
interface Inherited {
  /** Names of the PSD groups that contain the layer, each followed by a slash. */
  prefix: string;
  hidden: boolean;
  opacity: number;
  /** Masks and clipping that hide parts of the PSD groups, and so also parts of the layers inside. */
  cuts: readonly Cut[];
}

const NOTHING_INHERITED: Inherited = { prefix: "", hidden: false, opacity: 1, cuts: [] };

const length = (from = 0, to = 0): number => to - from;

const masksOf = (node: Node): Cut[] => (node.mask && !node.mask.disabled ? [{ mask: node }] : []);

function picturesOf(node: Node, inherited: Inherited): Picture[] {
  const name = inherited.prefix + (node.name || "Lớp");
  const hidden = inherited.hidden || Boolean(node.hidden);
  const opacity = inherited.opacity * (node.opacity ?? 1);
  const cuts = [...inherited.cuts, ...masksOf(node)];
  if (node.children) return picturesIn(node.children, { prefix: `${name}/`, hidden, opacity, cuts });
  const { left = 0, top = 0, right, bottom } = node;
  if (length(left, right) <= 0 || length(top, bottom) <= 0) return [];
  return [{ name, left, top, hidden, opacity, node, cuts, strength: node.fillOpacity ?? 1 }];
}

/**
 * PSD layers can be clipped to the layer below them (`base`). This function is for a `base` without pixels: the clipped
 * layers are then only visible if `base` is a fill or adjustment layer, and only inside its mask. Returns the
 * visibility and masks for the clipped layers.
 */
function clipToEmptyLayer(base: Node, inherited: Inherited): Inherited {
  const covers = base.adjustment || base.vectorFill;
  const hidden = inherited.hidden || Boolean(base.hidden) || !covers;
  return { ...inherited, hidden, cuts: [...inherited.cuts, ...masksOf(base)] };
}

/**
 * PSD layers can be clipped to the layer or group below them (`base`), so that they are visible only where it has
 * pixels. Returns the visibility and masks for the clipped layers. `basePictures`: the layers with pixels in `base`.
 */
function clipTo(base: Node, basePictures: readonly Picture[], inherited: Inherited): Inherited {
  if (!basePictures.length) return clipToEmptyLayer(base, inherited);
  const visibleBelow = basePictures.filter(({ hidden }) => !hidden);
  const shapes = (visibleBelow.length ? visibleBelow : basePictures).map(
    ({ node, cuts, opacity, strength }) => ({
      node,
      // `cuts` begins with the masks of the groups that contain the picture (`inherited.cuts`). These are left out
      // here, because the layers that are clipped to the picture lie in the same groups and already have them.
      cuts: cuts.slice(inherited.cuts.length),
      strength: inherited.opacity && (strength * opacity) / inherited.opacity,
    }),
  );
  return { ...inherited, hidden: !visibleBelow.length, cuts: [...inherited.cuts, { shapes }] };
}

/**
 * Returns all PSD layers with pixels, the lowest first. Hidden or semitransparent groups pass their visibility and
 * opacity on to their layers.
 */
export function picturesIn(nodes: readonly Node[] = [], inherited = NOTHING_INHERITED): Picture[] {
  let clipped = inherited;
  return nodes.flatMap((node) => {
    if (node.clipping) return picturesOf(node, clipped);
    const pictures = picturesOf(node, inherited);
    clipped = clipTo(node, pictures, inherited);
    return pictures;
  });
}

export const groupsIn = (nodes: readonly Node[] = []): number =>
  nodes.reduce((count, { children }) => count + (children ? 1 + groupsIn(children) : 0), 0);

/** Makes names unique by appending " (2)", " (3)" and so on. */
export function uniqueNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => {
    let own = name;
    for (let n = 2; taken.has(own); n++) own = `${name} (${n})`;
    taken.add(own);
    return own;
  });
}

/**
 * Whether the PSD document contains a picture of all layers together. Files saved without "maximum compatibility"
 * contain only a white picture.
 */
export const hasComposite = ({ width, rawCompositeData, imageResources }: Psd): boolean =>
  width > 0 && Boolean(rawCompositeData) && imageResources?.versionInfo?.hasRealMergedData !== false;
