import { fail } from "../failure";
import { EMPTY, frameAt, running, type Scope, unknownName } from "../scope";
import { STANDARD } from "../standard";
import type { Assign, Code } from "./nodes";

/**
 * Reads a name that the script hasn't assigned: from the expression's environment, otherwise from the built-in names.
 */
function readGlobal(name: string) {
  const value = running.world.read(name);
  if (value !== undefined) return value;
  return STANDARD.has(name) ? STANDARD.get(name) : unknownName(name);
}

export function reader(name: string, scope: Scope): Code {
  const place = scope.find(name);
  if (!place) {
    const globalIndex = scope.free.indexOf(name);
    return () => {
      const value = running.own[globalIndex];
      return value === EMPTY ? readGlobal(name) : value;
    };
  }
  const { hops, index } = place;
  return (frame) => {
    const value = (hops ? frameAt(frame, hops) : frame).values[index];
    return value === EMPTY ? fail(`"${name}" được dùng trước khi khai báo`, "ReferenceError") : value;
  };
}

/**
 * Compiles an assignment to a variable. `isDeclaration` is true for the value in the variable's declaration, as in
 * `const a = 1`. All later assignments to a constant are errors.
 */
export function writer(name: string, scope: Scope, isDeclaration = false): Assign {
  const place = scope.find(name);
  if (!place) {
    const globalIndex = scope.free.indexOf(name);
    return (_, value) => {
      running.own[globalIndex] = value;
    };
  }
  const { hops, index, constant } = place;
  return (frame, value) => {
    const { values } = hops ? frameAt(frame, hops) : frame;
    if (!isDeclaration && values[index] === EMPTY)
      fail(`"${name}" được dùng trước khi khai báo`, "ReferenceError");
    if (!isDeclaration && constant) fail(`"${name}" là hằng, không gán lại được`, "TypeError");
    values[index] = value;
  };
}
