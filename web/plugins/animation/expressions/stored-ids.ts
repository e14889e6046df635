import type { LayerExpression } from "../../../model/anim/api";
import { callText } from "./naming-calls";

/**
 * Follows the stored id of a deleted layer that another layer with the same name or number may replace. The id of the
 * layer that does so comes after it, for example "L5?L9".
 */
const REPLACED_BY = "?";

/** The two parts of a stored id: the deleted layer, if there is one, and the layer that is meant now. */
export function partsOfId(stored: string): { deleted: string; present: string } {
  const end = stored.indexOf(REPLACED_BY);
  return { deleted: stored.slice(0, Math.max(0, end)), present: stored.slice(end + 1) };
}

/** Returns the stored id for a deleted layer that is replaced by the layer `present`, or by none yet. */
export const replacedId = (deleted: string, present = ""): string => deleted + REPLACED_BY + present;

/** Returns the id of the layer that a call in the expression means. Undefined if the expression doesn't store it. */
export function layerIdFor(
  expression: LayerExpression | undefined,
  ...call: Parameters<typeof callText>
): string | undefined {
  const stored = expression?.layers?.[callText(...call)];
  return stored === undefined ? undefined : partsOfId(stored).present;
}
