import { Func, type Run, type Value } from "../things";

/** Functions by name, as scripts find them on a kind of value. */
export type Methods = ReadonlyMap<string, Func>;

type Method<T> = (self: T, args: Value[]) => Value;

/** `own` makes what a method needs of whatever it was called on, and charges for its size. */
export function methods<T extends Value>(
  table: Record<string, Method<T>> & {
    toString?: Method<T>;
    toLocaleString?: Method<T>;
    valueOf?: Method<T>;
  },
  own: (self: Value) => T,
): Methods {
  const run =
    (method: Method<T>): Run =>
    (args, self) =>
      method(own(self), args);
  return new Map(Object.entries(table).map(([name, method]) => [name, new Func(name, run(method), 1)]));
}
