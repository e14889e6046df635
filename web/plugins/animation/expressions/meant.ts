/**
 * Expressions name layers and compositions by names and numbers, which may change or be given to others. So each
 * expression also stores the ids of what these meant when the user entered them. The text follows new names and
 * numbers.
 */

import { App, layerIn } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import type { LayerExpression } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { amplitudeCalled, compCalled, layerCalled } from "./environment/names";
import { callText, type NamingCall, namingCalls, type Said } from "./naming-calls";
import { Successors } from "./successors";

/** Returns the composition that contains the layer. `likely` is searched first. */
function homeOfLayer(id: string, likely: CompData | undefined): CompData | null {
  return likely && layerIn(likely.layers, id) ? likely : Project.getCompData(Project.compIdOf(id));
}

type Ids = Record<string, string>;

const isSame = (one: Ids = {}, other: Ids): boolean => {
  const keys = Object.keys(other);
  return keys.length === Object.keys(one).length && keys.every((key) => one[key] === other[key]);
};

/** Writes a name or number for a script, with the same quotation marks as `before`. */
function written(said: Said, before: string): string {
  if (typeof said !== "string") return String(said);
  const text = JSON.stringify(said);
  if (before.startsWith('"')) return text;
  return `'${text.slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")}'`;
}

/** Returns the layer that now has the name or number in a call. */
const layerSaid = ({ what, said }: Pick<NamingCall, "what" | "said">, layers: readonly Layer[]) =>
  what === "amplitude" ? amplitudeCalled(layers, said) : layerCalled(layers, said!);

/** What a call in an expression means. */
interface Meant {
  /** Undefined if there is no such layer or composition. */
  id?: string;
  /** Id of the deleted layer that this one replaces. */
  deleted?: string;
}

/** Returns the layer that replaces the deleted layer `id`. `call` has named this one among the layers `home`. */
type SuccessorOf = (id: string, call: NamingCall, home: readonly Layer[]) => Layer | undefined;

/** What the names and numbers in one expression mean. */
class Meaning {
  readonly #calls: readonly NamingCall[];
  readonly #meant: readonly Meant[];

  constructor(
    private readonly expression: LayerExpression,
    /** The composition that contains the layer with the expression. */
    private readonly own: CompData,
    private readonly successorOf?: SuccessorOf,
  ) {
    this.#calls = namingCalls(expression.text ?? "");
    this.#meant = this.#calls.map((call) =>
      call.what === "comp" ? { id: this.#compNamed(String(call.said))?.comp.id } : this.#layerMeant(call),
    );
  }

  #compNamed(name: string): CompData | undefined {
    const id = this.expression.comps?.[callText("comp", name)];
    return App.project.comps.get(id ?? "") ?? compCalled(name);
  }

  /** Returns the composition in which the script searches the layer. */
  #homeOf({ inComp }: NamingCall): CompData | undefined {
    return inComp === undefined ? this.own : this.#compNamed(inComp);
  }

  /** Finds the layer that the call means: the same one as before, or the one that has replaced it. */
  #layerMeant(call: NamingCall): Meant {
    const text = callText(call.what, call.said, call.inComp);
    const id = this.expression.layers?.[text];
    const deleted = this.expression.deleted?.[text];
    const home = this.#homeOf(call);
    if (deleted && homeOfLayer(deleted, home)) return { id: deleted };
    if (id === undefined) return { id: layerSaid(call, home?.layers ?? [])?.id };
    const next = homeOfLayer(id, home) ? undefined : this.successorOf?.(id, call, home?.layers ?? []);
    return next ? { id: next.id, deleted: id } : { id, deleted };
  }

  /** Returns the present name or number of the layer or composition that the call means. */
  #presentName(call: NamingCall, id: string | undefined): Said {
    const { what, said } = call;
    if (id === undefined || said === undefined) return said;
    if (typeof said === "number") {
      const layers = this.#homeOf(call)?.layers ?? [];
      return layers[said - 1]?.id === id ? said : layers.findIndex((layer) => layer.id === id) + 1 || said;
    }
    const layers = homeOfLayer(id, this.#homeOf(call))?.layers ?? [];
    const name = what === "comp" ? App.project.comps.get(id)?.comp.name : layerIn(layers, id)?.name;
    return name === undefined || isSameName(name, said) ? said : name;
  }

  /** Collects the ids for a text with these names; null if the text would then have one name for two layers. */
  #collect(names: readonly Said[]): { layers: Ids; comps: Ids; deleted: Ids } | null {
    const found = { layers: {} as Ids, comps: {} as Ids, deleted: {} as Ids };
    const compNames = new Map(this.#calls.map(({ what, said }, i) => [what === "comp" && said, names[i]]));
    for (const [i, call] of this.#calls.entries()) {
      const { id, deleted } = this.#meant[i]!;
      if (id === undefined) continue;
      const ids = call.what === "comp" ? found.comps : found.layers;
      const inComp = call.inComp === undefined ? undefined : String(compNames.get(call.inComp));
      const key = callText(call.what, names[i], inComp);
      if ((ids[key] ?? id) !== id) return null;
      ids[key] = id;
      if (deleted) found.deleted[key] = deleted;
    }
    return found;
  }

  #textWith(names: readonly Said[]): string {
    let text = this.expression.text ?? "";
    for (const [i, { said, start, end }] of [...this.#calls.entries()].reverse()) {
      if (names[i] !== said)
        text = text.slice(0, start) + written(names[i], text.slice(start, end)) + text.slice(end);
    }
    return text;
  }

  /** Stores the ids with the expression, and adapts its text to new names and numbers. */
  store(): void {
    const { expression } = this;
    const said = this.#calls.map((call) => call.said);
    const names = this.#calls.map((call, i) => this.#presentName(call, this.#meant[i]!.id));
    const followed = this.#collect(names);
    const found = followed ?? this.#collect(said)!;
    if (followed && names.some((name, i) => name !== said[i])) expression.text = this.#textWith(names);
    for (const field of ["layers", "comps", "deleted"] as const) {
      if (!Object.keys(found[field]).length) delete expression[field];
      else if (!isSame(expression[field], found[field])) expression[field] = found[field];
    }
  }

  /**
   * Whether the text alone, without the stored ids, leads to the same layers. Another program that gets only the text
   * then calculates the same.
   */
  isClear(): boolean {
    return this.#calls.every((call, i) => {
      const { what, said } = call;
      const { id } = this.#meant[i]!;
      if (what === "comp") return id === compCalled(String(said))?.comp.id;
      const byText = layerSaid(call, this.#homeOf(call)?.layers ?? []);
      return id === byText?.id && !byText?.pieceOf;
    });
  }
}

const namesSomething = ({ text, layers, comps }: LayerExpression): boolean =>
  Boolean(layers || comps || (text && namingCalls(text).length));

/**
 * Stores the ids that all expressions of the project mean, and adapts their texts to new names and numbers.
 * `namesBefore` contains the names of all layers before the edit, by their ids. Without it, nothing replaces deleted
 * layers.
 */
export function storeMeanings(namesBefore?: ReadonlyMap<string, string>): void {
  const successors = namesBefore && new Successors(namesBefore);
  const meanings: Meaning[] = [];
  for (const home of Project.allComps()) {
    for (const layer of home.layers) {
      const successorOf: SuccessorOf = (...deleted) => successors?.find(layer, ...deleted);
      for (const expression of Object.values(layer.expr ?? {}))
        if (namesSomething(expression)) meanings.push(new Meaning(expression, home, successorOf));
    }
  }
  // A layer that something follows already doesn't replace others. So all are found before the first one is stored.
  for (const meaning of meanings) meaning.store();
}

/** Whether the text of an expression leads to the right layers without the stored ids. */
export function isClear(expression: LayerExpression, home: CompData): boolean {
  return !namesSomething(expression) || new Meaning(expression, home).isClear();
}

/** Forgets deleted layers. Called when the user has entered a text: its names then mean the present layers. */
export function forgetDeleted(expression: LayerExpression): void {
  delete expression.deleted;
  const kept = Object.entries(expression.layers ?? {}).filter(([, id]) => App.findLayer(id));
  if (expression.layers) expression.layers = Object.fromEntries(kept);
}
