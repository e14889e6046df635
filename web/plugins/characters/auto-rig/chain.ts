import type { Layer } from "../../../core/records";

/** Maximum length of a chain of parents. In damaged files, layers may be parents of each other. */
const MAX_CHAIN_LENGTH = 50;

/** Returns the layer, its parent, the parent's parent, and so on. */
export function chainOf<T extends Pick<Layer, "id" | "parent">>(layer: T, layers: readonly T[]): T[] {
  const chain: T[] = [];
  let at: T | undefined = layer;
  while (at && chain.length < MAX_CHAIN_LENGTH) {
    chain.push(at);
    const { parent }: T = at;
    at = parent ? layers.find(({ id }) => id === parent) : undefined;
  }
  return chain;
}
