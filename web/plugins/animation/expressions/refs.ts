import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { commitWorks } from "../../../model/history/api";
import { type RefVisitor, refs } from "../../../model/refs";
import { storeMeanings } from "./meant";
import { hasNumber } from "./naming-calls";
import { noteNames } from "./successors";

/**
 * An expression stores an id for each of its calls that name a layer or composition. Returns a copy of these `ids` in
 * which each id is replaced by the result of `newIdOf`. Ids for which `newIdOf` returns null are left out. Returns
 * undefined if no id remains.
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
    // After the expression was copied to another project, the named layer may be missing. The expression then uses
    // another layer with the same name ("namesake"). But a number would refer to an arbitrary layer, so an empty id is
    // stored, which stands for no layer.
    const layers = withNewIds(
      expression.layers,
      (id, call) => (id && ref("layer", id, "namesake")) ?? (hasNumber(call) ? "" : null),
    );
    // The expression also remembers deleted layers that other layers have replaced, to use them again if they return.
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
 * of each edit, because the edit may have changed expressions. It also runs before each edit (`finish`), because
 * expressions of older files have no ids yet, and the edit may change the names and numbers of layers.
 */
commitWorks.add({
  id: "expressions",
  order: 98,
  finish: () => storeMeanings(),
  begin: noteNames,
  run: storeMeanings,
});
