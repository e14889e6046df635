import { type Run, ScriptFunction, type Value } from "../things";

/** The methods that scripts can call on one type of value, such as strings, by name. */
export type Methods = ReadonlyMap<string, ScriptFunction>;

type Method<T> = (self: T, args: Value[]) => Value;

/**
 * Creates the methods that scripts can call on one type of value, such as strings. `convertSelf` converts the value
 * on which a method is called to this type.
 */
export function methods<T extends Value>(
  table: Record<string, Method<T>> & {
    toString?: Method<T>;
    toLocaleString?: Method<T>;
    valueOf?: Method<T>;
  },
  convertSelf: (self: Value) => T,
): Methods {
  const run =
    (method: Method<T>): Run =>
    (args, self) =>
      method(convertSelf(self), args);
  return new Map(
    Object.entries(table).map(([name, method]) => [name, new ScriptFunction(name, run(method), 1)]),
  );
}
