import { fail } from "./failure";
import type { Value } from "./things";

/** The variables of a running function or block. */
export interface Frame {
  values: Value[];
  outer: Frame | null;
}

/** Marks a variable that has been declared but has no value yet. */
export const EMPTY = Symbol("empty") as unknown as undefined;

/** What a script can access outside itself. */
export interface World {
  /**
   * Returns the value of a variable or function that the program provides for scripts, such as `time`. Returns
   * undefined if there is none with this name.
   */
  read(name: string): Value;
  /** Implements the function `Math.random` of scripts: returns a random number from 0 to 1. */
  random(): number;
}

/** The global names of a script, which are declared in no function or block. */
export class FreeNames {
  readonly names: string[] = [];

  indexOf(name: string): number {
    const known = this.names.indexOf(name);
    return known >= 0 ? known : this.names.push(name) - 1;
  }
}

interface VariablePlace {
  index: number;
  constant: boolean;
}

/** Determines at compile time where each variable will be found. */
export class Scope {
  readonly #places = new Map<string, VariablePlace>();

  constructor(
    readonly outer: Scope | null,
    readonly free: FreeNames,
  ) {}

  get size(): number {
    return this.#places.size;
  }

  has(name: string): boolean {
    return this.#places.has(name);
  }

  declare(name: string, constant = false): number {
    const index = this.#places.get(name)?.index ?? this.#places.size;
    this.#places.set(name, { index, constant });
    return index;
  }

  /**
   * Finds a variable in this scope or in the scopes around it. `hops` tells how many scopes further out the variable
   * was declared. 0 means this scope.
   */
  find(name: string): (VariablePlace & { hops: number }) | null {
    let hops = 0;
    for (let scope: Scope | null = this; scope; scope = scope.outer, hops++) {
      const place = scope.#places.get(name);
      if (place) return { ...place, hops };
    }
    return null;
  }
}

export const frameOf = (scope: Scope, outer: Frame | null): Frame => ({
  values: new Array<Value>(scope.size).fill(EMPTY),
  outer,
});

export function frameAt(frame: Frame, hops: number): Frame {
  let found = frame;
  for (let i = 0; i < hops; i++) found = found.outer!;
  return found;
}

/** The running script: its global variables (`own`), and what it can access outside itself (`world`). */
export const running: { own: Value[]; world: World } = {
  own: [],
  world: { read: () => undefined, random: () => 0 },
};

export function runWith<T>(own: Value[], world: World, work: () => T): T {
  const outerRun = { ...running };
  Object.assign(running, { own, world });
  try {
    return work();
  } finally {
    Object.assign(running, outerRun);
  }
}

export const unknownName = (name: string): never =>
  fail(`"${name}" không tồn tại trong biểu thức`, "ReferenceError");
