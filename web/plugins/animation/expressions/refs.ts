import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { commitWorks } from "../../../model/history/api";
import { type RefVisitor, refs } from "../../../model/refs";
import { storeMeanings } from "./meant";
import { hasNumber } from "./naming-calls";
import { noteLayers } from "./successors";

/**
 * For each call in an expression that names a layer or composition, `ids` contains the id that is meant. Returns these
 * ids after changing each with `newIdOf`, without those that became null; undefined if none remains.
 */
function withNewIds(ids: unknown, newIdOf: (id: string, call: string) => string | null) {
  // This code also runs on damaged files that haven't been repaired yet, so `ids` may be of any type.
  if (!util.isRecord(ids)) return undefined;
  const all = Object.entries(ids).map(([call, id]) => [call, newIdOf(String(id), call)]);
  const kept = all.filter(([, id]) => id !== null);
  return kept.length ? Object.fromEntries(kept) : undefined;
}

function visit({ expr }: Layer, ref: RefVisitor): void {
  for (const expression of Object.values(util.isRecord(expr) ? (expr as NonNullable<typeof expr>) : {})) {
    if (!util.isRecord(expression)) continue;
    // After the expression was copied to another project, the named layer may be missing. A name may then refer to
    // another layer with this name. But a number would refer to an arbitrary layer, so an empty id is stored, which
    // stands for no layer.
    const layers = withNewIds(
      expression.layers,
      (id, call) => (id && ref("layer", id, "namesake")) ?? (hasNumber(call) ? "" : null),
    );
    // These are the ids of deleted layers that other layers have replaced in the expression.
    const deleted = withNewIds(expression.deleted, (id) => ref("layer", id, "remembered"));
    const comps = withNewIds(expression.comps, (id) => ref("comp", id));
    for (const [field, ids] of Object.entries({ layers, deleted, comps })) {
      if (ids) Object.assign(expression, { [field]: ids });
      else delete expression[field as "layers" | "deleted" | "comps"];
    }
  }
}

refs.add({ id: "expressions", visit });

/**
 * Expressions store the ids of the layers and compositions that they name. `storeMeanings` updates these ids at the end
 * of each edit, because the program changes expressions too. It also runs before an edit (`finish`): expressions of
 * older files have no ids yet, and the edit may change the names and numbers in them.
 */
commitWorks.add({
  id: "expressions",
  order: 98,
  finish: () => storeMeanings(),
  begin: noteLayers,
  run: storeMeanings,
});
