import type { Layer } from "../../../core/records";

/** Damaged files may hold layers that carry each other. */
const LONGEST = 50;

/** The layer and all that it hangs on, one after the other. */
export function chainOf<T extends Pick<Layer, "id" | "parent">>(layer: T, layers: readonly T[]): T[] {
  const chain: T[] = [];
  let at: T | undefined = layer;
  while (at && chain.length < LONGEST) {
    chain.push(at);
    const { parent }: T = at;
    at = parent ? layers.find(({ id }) => id === parent) : undefined;
  }
  return chain;
}
