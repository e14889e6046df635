import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { commitWorks } from "../../../model/history/api";
import { type RefVisitor, refs } from "../../../model/refs";
import { storeMeanings } from "./meant";
import { hasNumber } from "./naming-calls";
import { noteLayers } from "./successors";

/**
 * `ids` contains the id of the layer or composition that each call in an expression names. Replaces the ids by those
 * that `newIdOf` returns. Returns undefined if none remains.
 */
function replaced(ids: unknown, newIdOf: (id: string, call: string) => string | null) {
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
    const layers = replaced(
      expression.layers,
      (id, call) => (id && ref("layer", id, "namesake")) ?? (hasNumber(call) ? "" : null),
    );
    // These are the ids of deleted layers that other layers have replaced in the expression.
    const deleted = replaced(expression.deleted, (id) => ref("layer", id, "remembered"));
    const comps = replaced(expression.comps, (id) => ref("comp", id));
    for (const [field, ids] of Object.entries({ layers, deleted, comps })) {
      if (ids) Object.assign(expression, { [field]: ids });
      else delete expression[field as "layers" | "deleted" | "comps"];
    }
  }
}

refs.add({ id: "expressions", visit });

/**
 * Expressions store the ids of the layers and compositions that they name. The ids are updated at the end of each edit,
 * because not only the user can change the texts. `finish` runs before an edit begins, so that texts of older files get
 * their ids before the edit changes names and numbers.
 */
commitWorks.add({
  id: "expressions",
  order: 98,
  finish: () => storeMeanings(),
  begin: noteLayers,
  run: storeMeanings,
});
