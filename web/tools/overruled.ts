import type { LayerState } from "../core/defs";
import type { Layer, PropValue } from "../core/records";
import { stateModifiers } from "../core/registry";
import { Renderer } from "../engine/renderer/api";
import { Anim } from "../model/anim/api";
import { UI } from "../ui/api";

type Prop = "pos" | "rotation" | "scale";

/**
 * For each property: its field in `LayerState`, which contains the values with which a layer is drawn, and its name in
 * messages.
 */
const STATE_FIELDS: Record<Prop, [drawn: keyof LayerState, name: string]> = {
  pos: ["pos", "vị trí"],
  rotation: ["rot", "góc xoay"],
  scale: ["scale", "tỉ lệ"],
};

/**
 * A drag changes a layer's own values, but an expression, for example, can keep the layer in place. The layer counts as
 * kept in place if the visible change is smaller than this fraction of the change of its own values. A small change may
 * remain: an arm with inverse kinematics turns when its shoulder moves.
 */
const MIN_VISIBLE_SHARE = 0.2;
const MIN_CHANGE = 1e-6;

/** Value of a property from the layer's own keyframes (`own`), and the value with which the layer is drawn (`drawn`). */
interface Values {
  own: PropValue;
  drawn: PropValue;
}

/** Returns by how much a value has changed, summed over all times. */
const changeOf = (kind: keyof Values, before: readonly Values[], after: readonly Values[]): number =>
  before.reduce((sum, old, i) => {
    const now = [after[i]![kind]].flat();
    return sum + Math.hypot(...[old[kind]].flat().map((value, axis) => Number(now[axis]) - Number(value)));
  }, 0);

/**
 * Returns the name of what changes the drawn value of a property in spite of its keyframes, such as an expression. Used
 * in a message.
 */
function causeOfValue(layer: Layer, prop: Prop): string {
  const [drawn] = STATE_FIELDS[prop];
  const cause = stateModifiers.first(
    ({ changes, label }) => changes?.(layer).includes(drawn) && label?.(drawn),
  );
  return cause ? `“${cause}”` : "biểu thức";
}

/**
 * Call this before layers are changed, and the returned function afterwards. It tells the user if a layer looks as before,
 * because something else determines the changed property: an expression, for example.
 *
 * `times`: times at which the layers are compared. `unmoved`: the part of the message that tells what didn't happen to
 * the layer, as in "không dời theo tay kéo".
 */
export function watchOverruled(
  layers: readonly Layer[],
  props: readonly Prop[],
  times: readonly number[],
  unmoved: string,
): () => void {
  const valuesOf = (layer: Layer, prop: Prop): Values[] =>
    times.map((t) => ({
      own: Anim._copy(Anim.valueRaw(layer, prop, t) as PropValue),
      drawn: Anim._copy(Renderer.layerState(layer, t)[STATE_FIELDS[prop][0]] as PropValue),
    }));
  const watched = layers.flatMap((layer) =>
    props.map((prop) => ({ layer, prop, before: valuesOf(layer, prop) })),
  );
  return () => {
    const found = watched.find(({ layer, prop, before }) => {
      const after = valuesOf(layer, prop);
      const change = changeOf("own", before, after);
      return change > MIN_CHANGE && changeOf("drawn", before, after) < MIN_VISIBLE_SHARE * change;
    });
    if (!found) return;
    const { layer, prop } = found;
    const cause = `${STATE_FIELDS[prop][1]} của lớp do ${causeOfValue(layer, prop)} quyết định`;
    UI.toast(`“${layer.name}” ${unmoved}: ${cause}`, "warn");
  };
}
