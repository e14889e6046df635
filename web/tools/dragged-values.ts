import { App } from "../core/app";
import type { Layer, PropValue } from "../core/records";
import { Anim } from "../model/anim/api";
import { isShown } from "../model/moment";

/**
 * The values of one property that a drag changes on several layers. Each layer gets its new value at the playhead.
 *
 * Some of the layers may not be visible there. If such a layer has its own animation, with keyframes at other times than
 * the visible layers, it stays as it is: the user wouldn't see how a further keyframe changes the animation. If it has
 * only one keyframe, this keyframe gets the new value.
 */
export class DraggedValues {
  /** The layers that the drag changes. */
  readonly layers: readonly Layer[];
  /** The time at which each of these layers gets its new value. */
  readonly #times: ReadonlyMap<Layer, number>;

  constructor(
    dragged: readonly Layer[],
    readonly prop: string,
  ) {
    const { time } = App.state;
    const keyTimes = (layer: Layer) => Anim.sorted(layer, prop).map(({ t }) => t);
    const shown = dragged.filter((layer) => isShown(layer, time));
    const timesOfShown = new Set(shown.map((layer) => keyTimes(layer).join()));
    const times = dragged.map((layer): [Layer, number | undefined] => {
      const [first = time, ...others] = keyTimes(layer);
      if (shown.includes(layer) || timesOfShown.has([first, ...others].join())) return [layer, time];
      return [layer, others.length ? undefined : first];
    });
    this.#times = new Map(times.flatMap(([layer, t]) => (t === undefined ? [] : [[layer, t]])));
    this.layers = [...this.#times.keys()];
  }

  set(layer: Layer, value: PropValue): void {
    Anim.setValue(layer, this.prop, value, this.#times.get(layer)!);
  }
}
