import { App } from "../../../core/app";
import { minus, type Pair, plus } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import type { CharHandle, CharRigApi, PartName, SwapResult, SwapSource } from "../rig-api";
import { finding } from "./find";
import { vocabulary } from "./parts";

const { PARTS, SWAP_GROUPS, SKELETONS } = vocabulary;
const MAX_CHAIN = 50;

type Scaled = Pick<Layer, "id" | "parent" | "scale">;

const times = (a: Pair, b: Pair): Pair => [a[0] * b[0], a[1] * b[1]];
/** What is squeezed to nothing has no size to compare with. */
const over = (a: Pair, b: Pair): Pair => [a[0] / (b[0] || 1), a[1] / (b[1] || 1)];
const localScale = ({ scale = [100, 100] }: Partial<Pick<Layer, "scale">>): Pair => [
  scale[0] / 100,
  scale[1] / 100,
];

/** The layer's scale with that of all it hangs on. */
function chainScale(layer: Scaled, layers: readonly Scaled[]): Pair {
  let scale: Pair = [1, 1];
  let at: Scaled | undefined = layer;
  for (let step = 0; at && step < MAX_CHAIN; step++) {
    scale = times(scale, localScale(at));
    const { parent }: Scaled = at;
    at = parent ? layers.find(({ id }) => id === parent) : undefined;
  }
  return scale;
}

/** Animation keeps its proportions. */
function setScale(layer: Layer, wanted: Pair): void {
  const factor = over(wanted, localScale(layer));
  const [x, y] = layer.scale;
  layer.scale = [(x || 100) * factor[0], (y || 100) * factor[1]];
  for (const key of layer.keys["scale"] ?? []) key.v = times(key.v as Pair, factor);
}

function moveTo(layer: Layer, place: Pair): void {
  const by = minus(place, layer.pos);
  layer.pos = place;
  for (const key of layer.keys["pos"] ?? []) key.v = plus(key.v as Pair, by);
}

/** The layer's anchor as its children see it. */
const anchorOf = ({ anchor, childShift = [0, 0] }: Layer): Pair => minus(anchor, childShift);

function showPicture(layer: Layer, mediaId: string, anchor: Pair): void {
  Project._pauseLayer(layer);
  Object.assign(layer, { type: "image", data: { mediaId }, rt: {}, anchor: [...anchor] });
  layer.keys["anchor"] = [];
  delete layer.childShift;
  Project.ensureRt(layer);
}

/** What a part was before anything changed, and what it becomes. */
interface Joint {
  layer: Layer;
  oldScale: Pair;
  oldAnchor: Pair;
  newScale: Pair;
  replaced: boolean;
}

class Swap {
  readonly result: SwapResult = { swapped: [], skipped: [] };
  private readonly joints = new Map<string, Joint>();
  private readonly parts = new Map<PartName, SwapSource["layers"][number]>();
  private readonly ratio: number;

  constructor(
    readonly source: SwapSource,
    character: CharHandle,
    readonly wanted: ReadonlySet<PartName>,
  ) {
    const heights = [character.root, source.root].map(({ rig }) => rig?.height || 0) as Pair;
    this.ratio = heights[0] && heights[1] ? heights[0] / heights[1] : 1;
    for (const layer of source.layers) if (layer.rig?.part) this.parts.set(layer.rig.part, layer);
    const { layers } = App.project;
    for (const part of PARTS) {
      const layer = App.getLayer(character.parts[part]?.id);
      if (!layer) continue;
      const scale = chainScale(layer, layers);
      const joint = { layer, oldScale: scale, newScale: scale, oldAnchor: anchorOf(layer), replaced: false };
      this.joints.set(layer.id, joint);
    }
  }

  /** Parents come first, as their children follow them. */
  run(character: CharHandle): void {
    for (const part of PARTS) {
      const joint = this.joints.get(character.parts[part]?.id ?? "");
      if (joint) this.visit(part, joint);
    }
  }

  private visit(part: PartName, joint: Joint): void {
    const { layer } = joint;
    const parentLayer = App.getLayer(layer.parent);
    const parent = this.joints.get(layer.parent ?? "");
    const now: Pair = parentLayer ? chainScale(parentLayer, App.project.layers) : [1, 1];
    const frame = { old: parent?.oldScale ?? now, new: parent?.newScale ?? now };
    const from = this.parts.get(part);
    const picture = this.wanted.has(part) && from ? this.source.image(part) : null;
    if (from && picture) {
      const scale = times(chainScale(from, this.source.layers), [this.ratio, this.ratio]);
      setScale(layer, over(scale, frame.new));
      showPicture(layer, picture.mediaId, from.anchor ?? [0, 0]);
      if (parent?.replaced) moveTo(layer, this.placeOf(from));
      Object.assign(joint, { newScale: scale, replaced: true });
      this.result.swapped.push(part);
      return;
    }
    if (this.wanted.has(part)) this.result.skipped.push(part);
    const change = over(frame.old, frame.new);
    if (parent?.replaced) moveTo(layer, from ? this.placeOf(from) : this.follow(layer, parent, change));
    setScale(layer, times(localScale(layer), change));
  }

  /** Where the source's part stands in the picture of the one that it hangs on. */
  private placeOf({ pos, parent }: SwapSource["layers"][number]): Pair {
    const carrier = this.source.layers.find(({ id }) => id === parent);
    return plus(pos, carrier?.childShift ?? [0, 0]);
  }

  /** Where a part of which the source knows nothing stands on its new parent. */
  private follow(layer: Layer, parent: Joint, change: Pair): Pair {
    return plus(parent.layer.anchor, times(minus(layer.pos, parent.oldAnchor), change));
  }
}

export const swapping = {
  swapParts(character, source, groups) {
    if (!character || !source) return null;
    if ((source.skeleton ?? "real") !== character.skeleton) {
      const kind = SKELETONS[character.skeleton];
      UI.toast(`Chỉ đổi được giữa nhân vật CÙNG kiểu khung xương (${kind})`, "error");
      return null;
    }
    const wanted = new Set(SWAP_GROUPS.flatMap(([id, , parts]) => (groups.includes(id) ? parts : [])));
    const result = App.edit("Đổi bộ phận nhân vật", () =>
      finding.withComp(character.compId, () => {
        const swap = new Swap(source, character, wanted);
        swap.run(character);
        return swap.result;
      }),
    );
    Renderer.request();
    return result;
  },
} satisfies Partial<CharRigApi>;
