import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { type AttributeGroup, attributes } from "../../../model/attributes";
import type { PasteJob } from "./job";
import { EXPRESSIONS } from "./own";

/** Pastes expressions, but only for properties that were pasted too. */
function putExpressions(job: PasteJob, pasted: readonly AttributeGroup[]): boolean {
  const { layer, clip } = job;
  let anyPasted = false;
  for (const [prop, expression] of Object.entries(clip.expr ?? {})) {
    // The name of a mask's property contains the id of the mask, which is new after pasting.
    const to = job.renamed(prop) ?? (pasted.some((group) => group.drives?.(prop)) && prop);
    if (!to) continue;
    layer.expr ??= {};
    const { layers: _, deleted: __, comps: ___, ...plain } = expression;
    // Ids of layers are only valid in the same project. In another one, the expression finds its layers by the names in
    // its text.
    layer.expr[to] = util.clone(clip.mark === App.project.mark ? expression : plain);
    anyPasted = true;
  }
  return anyPasted;
}

/**
 * Pastes all suitable attributes onto one clip. `done` tells whether any attribute was pasted. `skipped` contains the
 * names of attributes that could not be pasted, for a message to the user.
 */
export function putAttributes(job: PasteJob): { done: boolean; skipped: string[] } {
  const pasted: AttributeGroup[] = [];
  const skipped = new Set<string>();
  attributes.each((group) => {
    const result = job.wants(group.id) && group.put(job);
    if (result === true) pasted.push(group);
    else if (result) skipped.add(result);
  });
  const expressions = job.wants(EXPRESSIONS) && putExpressions(job, pasted);
  return { done: pasted.length > 0 || expressions, skipped: [...skipped] };
}
