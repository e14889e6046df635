import { App } from "../core/app";
import type { Layer, PropValue } from "../core/records";
import { Anim } from "../model/anim/api";
import { withoutAutoKey } from "../model/anim/auto-key";
import { isShown } from "../model/moment";
import { isPiece } from "../model/pieces";

const keyframesOf = ({ keys }: Layer, prop: string): string =>
  JSON.stringify((keys[prop] ?? []).map(({ t, v }) => [t, v]));

/**
 * The values of one property that a drag changes on several layers. Clips that are visible at the playhead get
 * keyframes there. Clips that aren't visible get no keyframes: they stay unchanged if they are animated, and otherwise
 * get the new value for their whole duration.
 *
 * The drawings of one row are an animation that is drawn frame by frame. So if one of the dragged drawings is visible,
 * the others in its row count as visible too. The same applies to the pieces of a cut clip that have the same
 * keyframes.
 */
export class DraggedValues {
  /** The layers that the drag changes. */
  readonly layers: readonly Layer[];
  readonly #withoutKeys: ReadonlySet<Layer>;

  constructor(
    dragged: readonly Layer[],
    readonly prop: string,
  ) {
    const shown = dragged.filter((layer) => isShown(layer, App.state.time));
    const areDrawingsOfRow = (layer: Layer, other: Layer) =>
      layer.type === "drawing" && other.type === "drawing" && layer.row === other.row;
    const areAlikePieces = (layer: Layer, other: Layer) =>
      isPiece(layer, other) && keyframesOf(layer, prop) === keyframesOf(other, prop);
    const isSeen = (layer: Layer) =>
      shown.some((other) => areDrawingsOfRow(layer, other) || areAlikePieces(layer, other));
    this.#withoutKeys = new Set(dragged.filter((layer) => !isSeen(layer)));
    this.layers = dragged.filter((layer) => !this.#withoutKeys.has(layer) || !Anim.hasKeys(layer, prop));
  }

  set(layer: Layer, value: PropValue): void {
    const set = () => Anim.setValue(layer, this.prop, value, App.state.time);
    if (this.#withoutKeys.has(layer)) withoutAutoKey(set);
    else set();
  }
}
