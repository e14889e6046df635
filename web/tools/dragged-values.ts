import { App } from "../core/app";
import type { Layer, PropValue } from "../core/records";
import { Anim } from "../model/anim/api";
import { withoutAutoKey } from "../model/anim/auto-key";
import { isShown } from "../model/moment";
import { isPiece } from "../model/pieces";

const keyframesOf = ({ keys }: Layer, prop: string): string =>
  JSON.stringify((keys[prop] ?? []).map(({ t, v }) => [t, v]));

/** Whether both layers are clips of one row, or pieces of a cut clip, and `layer` has no keyframes of its own. */
const movesWith = (layer: Layer, other: Layer, prop: string): boolean =>
  (layer.row === other.row || isPiece(layer, other)) &&
  (!Anim.hasKeys(layer, prop) || keyframesOf(layer, prop) === keyframesOf(other, prop));

/**
 * The values of one property that a drag changes on several layers. Clips that are visible at the playhead get
 * keyframes there. Clips that aren't visible get no keyframes: they stay unchanged if they are animated, and otherwise
 * get the new value for their whole duration.
 *
 * Clips of one row may be an animation that is drawn or photographed frame by frame, and has to move as one thing. So if
 * one of them is visible, those without keyframes of their own count as visible too.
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
    const isSeen = (layer: Layer) => shown.some((other) => layer === other || movesWith(layer, other, prop));
    this.#withoutKeys = new Set(dragged.filter((layer) => !isSeen(layer)));
    this.layers = dragged.filter((layer) => !this.#withoutKeys.has(layer) || !Anim.hasKeys(layer, prop));
  }

  set(layer: Layer, value: PropValue): void {
    const set = () => Anim.setValue(layer, this.prop, value, App.state.time);
    if (this.#withoutKeys.has(layer)) withoutAutoKey(set);
    else set();
  }
}
