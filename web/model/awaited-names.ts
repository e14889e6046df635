import { type Ordered, OrderedList } from "../core/ordered";
import { nameKey } from "../core/text";
import { commitWorks, History } from "./history/api";

/**
 * If an expression or a switch layer refers to a deleted layer, it uses the next new layer with the same name instead.
 * Each such feature returns the names of these deleted layers here.
 */
export interface AwaitedNames extends Ordered {
  names(): Iterable<string>;
}

export const awaitedNames = new OrderedList<AwaitedNames>("Tên đang chờ");

const collect = (): Set<string> =>
  new Set(awaitedNames.sorted().flatMap((one) => [...one.names()].map(nameKey)));

/**
 * Names of deleted layers, as `collect` returns them. Collected only once for each edit, because an edit may add
 * thousands of layers.
 */
let namesInEdit: Set<string> | undefined;

commitWorks.add({ id: "awaited-names", begin: () => void (namesInEdit = undefined) });

/**
 * Whether a new layer with this name would be used instead of a deleted one. The program must not choose such a name
 * for a layer, only the user may.
 */
export function isAwaited(name: string): boolean {
  if (!History.open) return collect().has(nameKey(name));
  namesInEdit ??= collect();
  return namesInEdit.has(nameKey(name));
}
