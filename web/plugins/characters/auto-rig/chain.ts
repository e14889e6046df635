import type { Layer } from "../../../core/records";

/** Maximum length of a chain of parents. In damaged files, layers may be parents of each other. */
const MAX_CHAIN_LENGTH = 50;

/** Returns the layer, its parent, the parent's parent, and so on. */
export function chainOf<T extends Pick<Layer, "id" | "parent">>(layer: T, layers: readonly T[]): T[] {
  const chain: T[] = [];
  let current: T | undefined = layer;
  while (current && chain.length < MAX_CHAIN_LENGTH) {
    chain.push(current);
    const { parent }: T = current;
    current = parent ? layers.find(({ id }) => id === parent) : undefined;
  }
  return chain;
}
