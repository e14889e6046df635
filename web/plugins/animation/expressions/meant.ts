/**
 * Expressions refer to layers and compositions by names and numbers, which may change or be given to others. So each
 * expression also stores the ids of the layers and compositions to which its text referred when the user entered it. If
 * they get new names or numbers, the text is adapted.
 */

import { App, layerIn } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import type { LayerExpression } from "../../../model/anim/api";
import { awaitedNames } from "../../../model/awaited-names";
import { isCounterpart, isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { amplitudeByNameOrNumber, compByName, layerByNameOrNumber } from "./environment/names";
import { callText, type NameOrNumber, type NamingCall, namingCalls } from "./naming-calls";
import {
  type LostCall,
  type NamesBefore,
  noteLostCalls,
  type Reference,
  replaceDeletedLayers,
} from "./successors";

/** Returns the composition that contains the layer, unless it is a hidden copy. `likely` is searched first. */
function homeOfLayer(id: string, likely: CompData | undefined): CompData | null {
  if (likely && layerIn(likely.layers, id)) return likely;
  const home = Project.getCompData(Project.compIdOf(id));
  return home?.comp.hidden ? null : home;
}

type Ids = Record<string, string>;

const isSame = (one: Ids = {}, other: Ids): boolean => {
  const keys = Object.keys(other);
  return keys.length === Object.keys(one).length && keys.every((key) => one[key] === other[key]);
};

/** Writes a name or number for a script, with the same quotation marks as `before`. */
function writeArgument(nameOrNumber: NameOrNumber, before: string): string {
  if (typeof nameOrNumber !== "string") return String(nameOrNumber);
  const text = JSON.stringify(nameOrNumber);
  if (before.startsWith('"')) return text;
  return `'${text.slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")}'`;
}

/** Returns the layer to which a call in an expression leads now, by its name or number. */
const layerInCall = (
  { kind, nameOrNumber }: Pick<NamingCall, "kind" | "nameOrNumber">,
  layers: readonly Layer[],
) =>
  kind === "amplitude"
    ? amplitudeByNameOrNumber(layers, nameOrNumber)
    : layerByNameOrNumber(layers, nameOrNumber!);

/** The meaning of one expression: the layers and compositions to which its names and numbers refer. */
class ExpressionMeaning {
  readonly #calls: readonly NamingCall[];
  readonly references: readonly Reference[];

  constructor(
    private readonly expression: LayerExpression,
    /** The composition that contains the layer with the expression. */
    private readonly ownComp: CompData,
    follower: Layer,
  ) {
    this.#calls = namingCalls(expression.text ?? "");
    this.references = this.#calls.map((call) => ({
      follower,
      ...(call.kind === "comp"
        ? { id: this.#compNamed(String(call.nameOrNumber))?.comp.id }
        : this.#referenceOf(call)),
    }));
  }

  #compNamed(name: string): CompData | undefined {
    const id = this.expression.comps?.[callText("comp", name)];
    return App.project.comps.get(id ?? "") ?? compByName(name);
  }

  /** Returns the composition in which the call looks for its layer. */
  #searchedComp({ inComp }: NamingCall): CompData | undefined {
    return inComp === undefined ? this.ownComp : this.#compNamed(inComp);
  }

  /**
   * If a scene was cut, each part has its own copies of the layers. A layer that only one part had may have returned to
   * the other one, in which the call searches. Returns the copy there.
   */
  #copyIn(home: CompData | undefined, id: string): Layer | undefined {
    const layer = home && !layerIn(home.layers, id) ? App.findLayer(id) : null;
    return layer ? home?.layers.find((one) => isCounterpart(one, layer) && !isPiece(one, layer)) : undefined;
  }

  /**
   * Finds the layer to which the call refers. This is the layer whose id is stored with the expression. But if that
   * layer has replaced a deleted one, and the user brings the deleted one back, the call refers to the original layer
   * again.
   */
  #referenceOf(call: NamingCall): Omit<Reference, "follower"> {
    const text = callText(call.kind, call.nameOrNumber, call.inComp);
    const id = this.expression.layers?.[text];
    const deleted = this.expression.deleted?.[text];
    const home = this.#searchedComp(call);
    if (deleted && homeOfLayer(deleted, home)) return { id: deleted };
    if (id === undefined) return { id: layerInCall(call, home?.layers ?? [])?.id };
    return { id: this.#copyIn(home, id)?.id ?? id, deleted };
  }

  /** Returns the calls that name a deleted layer. */
  lostCalls(): LostCall[] {
    const { ownComp } = this;
    return this.#calls.flatMap((call, i) => {
      const { id } = this.references[i]!;
      const home = this.#searchedComp(call);
      if (call.kind === "comp" || id === undefined || homeOfLayer(id, home)) return [];
      const reference = this.references[i] as LostCall["reference"];
      return [{ call, reference, ownComp, searchedLayers: home?.layers ?? [] }];
    });
  }

  /** Returns the present name or number of the layer or composition to which the call refers. */
  #presentName(call: NamingCall, id: string | undefined): NameOrNumber {
    const { kind, nameOrNumber } = call;
    if (id === undefined || nameOrNumber === undefined) return nameOrNumber;
    if (typeof nameOrNumber === "number") {
      const layers = this.#searchedComp(call)?.layers ?? [];
      return layers[nameOrNumber - 1]?.id === id
        ? nameOrNumber
        : layers.findIndex((layer) => layer.id === id) + 1 || nameOrNumber;
    }
    const layers = homeOfLayer(id, this.#searchedComp(call))?.layers ?? [];
    const name = kind === "comp" ? App.project.comps.get(id)?.comp.name : layerIn(layers, id)?.name;
    return name === undefined || isSameName(name, nameOrNumber) ? nameOrNumber : name;
  }

  /**
   * Returns the ids to store with the expression if its text contains these names. `names` has one name or number for
   * each call. Returns null if one of them would stand for two different layers.
   */
  #collect(names: readonly NameOrNumber[]): { layers: Ids; comps: Ids; deleted: Ids } | null {
    const found = { layers: {} as Ids, comps: {} as Ids, deleted: {} as Ids };
    const compNames = new Map(
      this.#calls.map(({ kind, nameOrNumber }, i) => [kind === "comp" && nameOrNumber, names[i]]),
    );
    for (const [i, call] of this.#calls.entries()) {
      const { id, deleted } = this.references[i]!;
      if (id === undefined) continue;
      const ids = call.kind === "comp" ? found.comps : found.layers;
      const inComp = call.inComp === undefined ? undefined : String(compNames.get(call.inComp));
      const key = callText(call.kind, names[i], inComp);
      if ((ids[key] ?? id) !== id) return null;
      ids[key] = id;
      if (deleted) found.deleted[key] = deleted;
    }
    return found;
  }

  #textWith(names: readonly NameOrNumber[]): string {
    let text = this.expression.text ?? "";
    for (const [i, { nameOrNumber, start, end }] of [...this.#calls.entries()].reverse()) {
      if (names[i] !== nameOrNumber)
        text = text.slice(0, start) + writeArgument(names[i], text.slice(start, end)) + text.slice(end);
    }
    return text;
  }

  /**
   * Stores the ids of the layers and compositions that the expression names. If these were renamed or renumbered,
   * updates the expression's text.
   */
  store(): void {
    const { expression } = this;
    const oldNames = this.#calls.map((call) => call.nameOrNumber);
    const names = this.#calls.map((call, i) => this.#presentName(call, this.references[i]!.id));
    const idsForNewNames = this.#collect(names);
    const found = idsForNewNames ?? this.#collect(oldNames)!;
    if (idsForNewNames && names.some((name, i) => name !== oldNames[i]))
      expression.text = this.#textWith(names);
    for (const field of ["layers", "comps", "deleted"] as const) {
      if (!Object.keys(found[field]).length) delete expression[field];
      else if (!isSame(expression[field], found[field])) expression[field] = found[field];
    }
  }

  /**
   * Whether the names and numbers in the text lead to the same layers and compositions as the stored ids. If so,
   * another program, which gets only the text, calculates the same values.
   */
  isClear(): boolean {
    return this.#calls.every((call, i) => {
      const { kind, nameOrNumber } = call;
      const { id } = this.references[i]!;
      if (kind === "comp") return id === compByName(String(nameOrNumber))?.comp.id;
      const byText = layerInCall(call, this.#searchedComp(call)?.layers ?? []);
      return id === byText?.id && !byText?.pieceOf;
    });
  }
}

const namesSomething = ({ text, layers, comps }: LayerExpression): boolean =>
  Boolean(layers || comps || (text && namingCalls(text).length));

/** Returns the meanings of all expressions that name layers or compositions. */
const allMeanings = (): ExpressionMeaning[] =>
  Project.allComps().flatMap((home) =>
    home.layers.flatMap((layer) =>
      Object.values(layer.expr ?? {})
        .filter(namesSomething)
        .map((expression) => new ExpressionMeaning(expression, home, layer)),
    ),
  );

awaitedNames.add({
  id: "expressions",
  names: () =>
    allMeanings()
      .flatMap((meaning) => meaning.lostCalls())
      .flatMap(({ call: { nameOrNumber } }) => (typeof nameOrNumber === "string" ? nameOrNumber : [])),
});

/**
 * Stores with each expression the ids of the layers and compositions that it names. If these were renamed or
 * renumbered, updates the expression's text.
 *
 * `before`: the names of all layers before an edit. If the edit has deleted layers that expressions name, other layers may
 * replace them there. Without `before`, nothing was edited and no layer is replaced.
 */
export function storeMeanings(before?: NamesBefore): void {
  const meanings = allMeanings();
  const lostCalls = meanings.flatMap((meaning) => meaning.lostCalls());
  const references = lostCalls.length ? meanings.flatMap((meaning) => meaning.references) : [];
  if (before) replaceDeletedLayers(lostCalls, references, before);
  else noteLostCalls(lostCalls, references);
  for (const meaning of meanings) meaning.store();
}

/** Whether other programs, which get only the text of an expression and not the stored ids, find the right layers. */
export function isClear(expression: LayerExpression, home: CompData, layer: Layer): boolean {
  return !namesSomething(expression) || new ExpressionMeaning(expression, home, layer).isClear();
}

/**
 * Removes the ids of deleted layers. Called when the user has entered the text of the expression, because the names in
 * it then refer to present layers.
 */
export function forgetDeleted(expression: LayerExpression): void {
  delete expression.deleted;
  const kept = Object.entries(expression.layers ?? {}).filter(([, id]) => App.findLayer(id));
  if (expression.layers) expression.layers = Object.fromEntries(kept);
}
