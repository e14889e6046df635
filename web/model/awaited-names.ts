import { type Ordered, OrderedList } from "../core/ordered";
import { nameKey } from "../core/text";
import { commitWorks, History } from "./history/api";

/**
 * If an expression or a switch layer refers to a deleted layer, it uses the next new layer with the same name instead.
 * Features that work like this add an object whose function `names` returns the names of these deleted layers.
 */
export interface AwaitedNames extends Ordered {
  names(): Iterable<string>;
}

export const awaitedNames = new OrderedList<AwaitedNames>("Tên đang chờ");

const collectNames = (): Set<string> =>
  new Set(awaitedNames.sorted().flatMap((one) => [...one.names()].map(nameKey)));

/**
 * Names of deleted layers that new layers with the same name would replace. Collected only once for each edit, because
 * an edit may add thousands of layers.
 */
let namesInEdit: Set<string> | undefined;

commitWorks.add({ id: "awaited-names", begin: () => void (namesInEdit = undefined) });

/**
 * Whether expressions or switch layers would use a new layer with this name instead of a deleted one. The program must
 * not choose such a name for a layer, only the user may.
 */
export function isAwaited(name: string): boolean {
  if (!History.open) return collectNames().has(nameKey(name));
  namesInEdit ??= collectNames();
  return namesInEdit.has(nameKey(name));
}
