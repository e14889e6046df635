import { type Ordered, OrderedList } from "../core/ordered";
import { nameKey } from "../core/text";
import { commitWorks, History } from "./history/api";

/** Something that waits for new layers with the names of deleted ones, to use them instead. */
export interface AwaitedNames extends Ordered {
  names(): Iterable<string>;
}

export const awaitedNames = new OrderedList<AwaitedNames>("Tên đang chờ");

const collect = (): Set<string> =>
  new Set(awaitedNames.sorted().flatMap((one) => [...one.names()].map(nameKey)));

/** Collected only once for each edit, because an edit may add thousands of layers. */
let ofThisEdit: Set<string> | undefined;

commitWorks.add({ id: "awaited-names", begin: () => void (ofThisEdit = undefined) });

/** Whether something waits for a layer with this name. Only the user may then give the name to a layer. */
export function isAwaited(name: string): boolean {
  if (!History.open) return collect().has(nameKey(name));
  ofThisEdit ??= collect();
  return ofThisEdit.has(nameKey(name));
}
