import { Thing, type Value } from "./things";

/** Carries what a script throws. No error of the browser's, which would write down its stack each time. */
export class Thrown {
  constructor(readonly value: Value) {}
}

export const errorThing = (kind: string, message: string): Thing =>
  new Thing(new Map([["message", message]]), kind);

/** Throws an error that the script may catch. */
export function fail(message: string, kind = "Error"): never {
  throw new Thrown(errorThing(kind, message));
}

export const failType = (message: string): never => fail(message, "TypeError");
