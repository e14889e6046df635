import { App } from "../../../core/app";
import { minus, type Pair, plus } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import type { CharHandle, CharRigApi, PartName, SwapResult, SwapSource } from "../auto-rig-api";
import { finding } from "./find";
import { vocabulary } from "./parts";
import { chainScale, divideScales, heightNow, localScale, times } from "./scale";

const { PARTS, SWAP_GROUPS, SKELETONS } = vocabulary;

type SwapPart = SwapSource["layers"][number];

/** Sets the layer's scale. Keyframes are multiplied by the same factor, so the animation keeps its proportions. */
function setScale(layer: Layer, wanted: Pair): void {
  const factor = divideScales(wanted, localScale(layer));
  const [x, y] = layer.scale;
  layer.scale = [(x || 100) * factor[0], (y || 100) * factor[1]];
  for (const key of layer.keys["scale"] ?? []) key.v = times(key.v as Pair, factor);
}

function moveTo(layer: Layer, place: Pair): void {
  const movement = minus(place, layer.pos);
  layer.pos = place;
  for (const key of layer.keys["pos"] ?? []) key.v = plus(key.v as Pair, movement);
}

/** Returns the layer's anchor in the coordinate system of its children. */
const anchorForChildren = ({ anchor, childShift = [0, 0] }: Layer): Pair => minus(anchor, childShift);

/**
 * Called when a body part gets another picture. Removes the masks and puppet pins that were made for the old picture,
 * and adds the masks that belong to the new one.
 */
function replaceMasksAndPins(layer: Layer, { masks = [] }: SwapPart): void {
  for (const { id } of layer.masks ?? []) App.Masks?.remove(layer, id);
  App.Puppet?.removePins(layer, layer.puppet?.pins ?? []);
  if (masks.length) layer.masks = util.clone(masks);
}

function showPicture(layer: Layer, mediaId: string, from: SwapPart): void {
  Project._pauseLayer(layer);
  replaceMasksAndPins(layer, from);
  Object.assign(layer, { type: "image", data: { mediaId }, rt: {}, anchor: [...(from.anchor ?? [0, 0])] });
  layer.keys["anchor"] = [];
  delete layer.childShift;
  Project.ensureRt(layer);
}

/**
 * A layer that shows a body part, with its scale and anchor before and after the part gets the picture of another
 * character.
 */
interface PartState {
  layer: Layer;
  oldScale: Pair;
  oldAnchor: Pair;
  newScale: Pair;
  /** True as soon as the layer shows the new picture. */
  replaced: boolean;
}

/** Returns all clips of a body part. A part may have been cut into several clips. */
function clipsOf({ parts }: CharHandle, part: PartName): Layer[] {
  const layer = App.getLayer(parts[part]?.id);
  return layer ? piecesOf(layer) : [];
}

class Swap {
  readonly result: SwapResult = { swapped: [], skipped: [] };
  /**
   * The layers that show the character's body parts, by layer id: their scale, their anchor (the joint at which the
   * part is attached), and whether they have got their new picture.
   */
  private readonly partStates = new Map<string, PartState>();
  private readonly parts = new Map<PartName, SwapPart>();
  /** Size of the character divided by that of the other character, from which the new pictures come. */
  private readonly ratio: Pair;

  constructor(
    readonly source: SwapSource,
    character: CharHandle,
    readonly wanted: ReadonlySet<PartName>,
  ) {
    const { layers } = App.project;
    const own = heightNow(
      character.root.rig,
      layers.find(({ id }) => id === character.root.id),
      layers,
    );
    const theirs = heightNow(
      source.root.rig,
      source.layers.find(({ rig }) => rig?.root),
      source.layers,
    );
    this.ratio = own && theirs ? divideScales(own, theirs) : [1, 1];
    for (const layer of source.layers) if (layer.rig?.part) this.parts.set(layer.rig.part, layer);
    for (const layer of PARTS.flatMap((part) => clipsOf(character, part))) {
      const scale = chainScale(layer, layers);
      const partState = {
        layer,
        oldScale: scale,
        newScale: scale,
        oldAnchor: anchorForChildren(layer),
        replaced: false,
      };
      this.partStates.set(layer.id, partState);
    }
  }

  /**
   * Replaces the pictures of the character's body parts. Parents come first, because the position of their children
   * depends on them.
   */
  run(character: CharHandle): void {
    const { swapped, skipped } = this.result;
    for (const part of PARTS) {
      for (const { id } of clipsOf(character, part)) this.updatePart(part, this.partStates.get(id)!);
      const [one] = clipsOf(character, part);
      if (!one) continue;
      if (this.partStates.get(one.id)!.replaced) swapped.push(part);
      else if (this.wanted.has(part)) skipped.push(part);
    }
    this.carryAlong();
  }

  /**
   * Layers that aren't body parts can be attached to one, such as a hat to the head. If the body part has got a new
   * picture, moves and scales such layers so that they stay where they were on the part.
   */
  private carryAlong(): void {
    for (const layer of App.project.layers) {
      const parent = this.partStates.get(layer.parent ?? "");
      if (!parent?.replaced || this.partStates.has(layer.id)) continue;
      const change = divideScales(parent.oldScale, parent.newScale);
      moveTo(layer, this.positionOnParent(layer, parent, change));
      setScale(layer, times(localScale(layer), change));
    }
  }

  private updatePart(part: PartName, partState: PartState): void {
    const { layer } = partState;
    const parentLayer = App.getLayer(layer.parent);
    const parent = this.partStates.get(layer.parent ?? "");
    const now: Pair = parentLayer ? chainScale(parentLayer, App.project.layers) : [1, 1];
    const frame = { old: parent?.oldScale ?? now, new: parent?.newScale ?? now };
    const from = this.parts.get(part);
    const picture = this.wanted.has(part) && from ? this.source.image(part) : null;
    if (from && picture) {
      const scale = times(chainScale(from, this.source.layers), this.ratio);
      setScale(layer, divideScales(scale, frame.new));
      showPicture(layer, picture.mediaId, from);
      if (parent?.replaced) moveTo(layer, this.placeOf(from));
      Object.assign(partState, { newScale: scale, replaced: true });
      return;
    }
    const change = divideScales(frame.old, frame.new);
    if (parent?.replaced)
      moveTo(layer, from ? this.placeOf(from) : this.positionOnParent(layer, parent, change));
    setScale(layer, times(localScale(layer), change));
  }

  /** Returns the position of a body part of the saved character, in the coordinate system of the part's parent. */
  private placeOf({ pos, parent }: SwapPart): Pair {
    const carrier = this.source.layers.find(({ id }) => id === parent);
    return plus(pos, carrier?.childShift ?? [0, 0]);
  }

  /**
   * Returns the new position of a layer, such as a hat, that is attached to a body part whose picture was replaced.
   * `change` is the body part's old scale divided by its new one.
   */
  private positionOnParent(layer: Layer, parent: PartState, change: Pair): Pair {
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
