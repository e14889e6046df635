import { ScriptObject, type Value } from "./things";

/**
 * Carries a value thrown by a script. This isn't an `Error` of the browser, because an `Error` records the call
 * stack, which takes time.
 */
export class Thrown {
  constructor(readonly value: Value) {}
}

export const errorObject = (kind: string, message: string): ScriptObject =>
  new ScriptObject(new Map([["message", message]]), kind);

/** Throws an error that the script can catch. */
export function fail(message: string, kind = "Error"): never {
  throw new Thrown(errorObject(kind, message));
}

export const failType = (message: string): never => fail(message, "TypeError");
