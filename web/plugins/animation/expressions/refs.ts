import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { commitWorks } from "../../../model/history/api";
import { type RefVisitor, refs } from "../../../model/refs";
import { storeMeanings } from "./meant";
import { partsOfId, replacedId } from "./stored-ids";

/** Replaces the ids in `ids`. Returns undefined if none remains. */
function replaced(ids: unknown, ref: (id: string, call: string) => string | null) {
  // This code also runs on damaged files that haven't been repaired yet, so `ids` may be of any type.
  if (!util.isRecord(ids)) return undefined;
  const all = Object.entries(ids).map(([call, id]) => [call, ref(String(id), call)]);
  const kept = all.filter(([, id]) => id !== null);
  return kept.length ? Object.fromEntries(kept) : undefined;
}

/** Returns the new id for a layer, or for a deleted layer and the one that replaces it. */
function passedOn(stored: string, ref: (id: string) => string | null): string | null {
  const { deleted, present } = partsOfId(stored);
  const again = deleted ? ref(deleted) : null;
  if (again !== null && again !== deleted) return again;
  const next = present ? ref(present) : null;
  return again === null ? next : replacedId(again, next ?? "");
}

/** Whether the call contains the number of a layer. */
const hasNumber = (call: string): boolean => /\(\d[^"()]*\)$/.test(call);

function visit({ expr }: Layer, ref: RefVisitor): void {
  for (const expression of Object.values(util.isRecord(expr) ? (expr as NonNullable<typeof expr>) : {})) {
    if (!util.isRecord(expression)) continue;
    // If the layer isn't available any more, a name may lead to another one, for example in another project. A number
    // must not, so its id is replaced by an empty one.
    const layers = replaced(
      expression.layers,
      (stored, call) =>
        passedOn(stored, (id) => ref("layer", id, "namesake")) ?? (hasNumber(call) ? "" : null),
    );
    const comps = replaced(expression.comps, (id) => ref("comp", id));
    for (const [field, ids] of Object.entries({ layers, comps })) {
      if (ids) Object.assign(expression, { [field]: ids });
      else delete expression[field as "layers" | "comps"];
    }
  }
}

refs.add({ id: "expressions", visit });

/**
 * The ids are stored at the end of each edit, whoever wrote the text. `finish` runs before an edit begins, so that
 * texts of older files get their ids before the edit changes names and numbers.
 */
commitWorks.add({ id: "expressions", order: 98, finish: storeMeanings, run: storeMeanings });
