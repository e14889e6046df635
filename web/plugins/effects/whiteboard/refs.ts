import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { frameFollowers } from "../../../layers/drawing/api";
import { isPiece } from "../../../model/pieces";
import { companionKinds } from "../../../model/project/api";
import { type NestedLayers, refs } from "../../../model/refs";
import { Whiteboard } from "../whiteboard-api";
import { isOn } from "./settings";

frameFollowers.add({ id: "whiteboard", order: 80, needsTightBitmap: isOn });

/**
 * A layer can appear as if a hand drew it. `wb` contains the settings of this effect. If another layer provides the
 * picture of the hand (`wb.hl`), returns this other layer, otherwise undefined.
 */
function handOf({ wb }: Layer, all: readonly Layer[]): Layer | undefined {
  return wb?.hand === "layer" ? all.find(({ id }) => id === wb.hl?.id) : undefined;
}

/**
 * A layer can provide the picture of a hand that seems to draw other layers. When all these layers move into a nested
 * composition, the hand's layer moves too, unless it is also shown at its own position (`hide` is false).
 */
companionKinds.add({
  id: "drawing-hand",
  of(movedLayers, all) {
    const canMove = (hand: Layer) => {
      if (all.some((layer) => movedLayers.has(layer) && isPiece(layer, hand))) return true;
      const drawn = all.filter((layer) => isOn(layer) && handOf(layer, all) === hand);
      return (
        drawn.every((layer) => movedLayers.has(layer) && layer.wb?.hl?.hide !== false) && drawn.length > 0
      );
    };
    const hands = new Set(all.map((layer) => handOf(layer, all)));
    const going = [...hands].filter((hand) => hand !== undefined && canMove(hand));
    return all.filter((layer) => going.some((hand) => isPiece(layer, hand!)));
  },
});

/**
 * The layer `hand` provides the picture of a hand that seems to draw `layer`. Called after `hand` has moved into a new
 * nested composition. From now on, the layer that shows this composition (`host`) provides the picture. The settings
 * are adapted, so that the hand looks as large as before, and the tip of its pen stays in the same place.
 */
function useCompositionAsHand(layer: Layer, hand: Layer, { inner, host }: NestedLayers): void {
  const { comp, layers } = inner;
  const [u, v] = layer.wb?.hl?.tip ?? [0.5, 0.5];
  const { x, y, size } = Renderer.within({ cur: { comp, layers } }, () => {
    const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(hand, 0);
    const [a, b, c, d] = Renderer.worldMatrix(hand, 0);
    const scale = Math.sqrt(Math.abs(a * d - b * c));
    const tip = Renderer.toComp(hand, 0, (u - 0.5) * w + cx, (v - 0.5) * h + cy);
    return { ...tip, size: comp.height / (h * scale || comp.height) };
  });
  const { handSize } = Whiteboard.cfg(layer);
  layer.wb = {
    ...layer.wb,
    handSize: util.clamp(Math.round(handSize * size), 5, 200),
    hl: { ...layer.wb?.hl, id: host.id, tip: [x / comp.width, y / comp.height] },
  };
}

refs.add({
  id: "whiteboard",
  aside: true,
  visit({ wb }, ref) {
    if (wb?.hl?.id) wb.hl.id = ref("layer", wb.hl.id) ?? undefined;
    if (wb?.ch?.media) wb.ch.media = ref("media", wb.ch.media) ?? undefined;
  },
  nest(move) {
    const inside = new Set(move.moved);
    const copies = new Map<Layer, Layer>();
    for (const layer of move.before) {
      const hand = handOf(layer, move.before);
      if (!hand || inside.has(hand) === inside.has(layer)) continue;
      if (inside.has(hand)) {
        useCompositionAsHand(layer, hand, move);
        continue;
      }
      const copy = copies.get(hand) ?? move.copy(hand, "inside");
      copies.set(hand, copy);
      copy.visible = false;
      layer.wb = { ...layer.wb, hl: { ...layer.wb?.hl, id: copy.id } };
    }
  },
});
