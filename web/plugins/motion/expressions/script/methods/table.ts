import { Func, type Run, type Value } from "../things";

/** Functions by name, as scripts find them on a kind of value. */
export type Methods = ReadonlyMap<string, Func>;

type Method<T> = (self: T, args: Value[]) => Value;

/** `self` is the value that the method was called on. */
export function methods<T extends Value>(
  table: Record<string, Method<T>> & {
    toString?: Method<T>;
    toLocaleString?: Method<T>;
    valueOf?: Method<T>;
  },
  before: (self: T) => void = () => {},
): Methods {
  const run =
    (method: Method<T>): Run =>
    (args, self) => {
      before(self as T);
      return method(self as T, args);
    };
  return new Map(Object.entries(table).map(([name, method]) => [name, new Func(name, run(method), 1)]));
}
