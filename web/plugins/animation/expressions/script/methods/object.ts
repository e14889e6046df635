import { payFor } from "../budget";
import { textOf } from "../convert";
import { failType } from "../failure";
import { Func, Pattern, type Value } from "../things";
import { exec } from "./find";
import { methods } from "./table";

const itself = (self: Value) => self;

/** What every object answers. */
export const OBJECT = methods<Value>({ toString: (self) => textOf(self), valueOf: itself }, itself);

const runOf = (self: Value) => (self instanceof Func ? self.run : failType("Chỉ hàm mới gọi được"));

export const FUNC = methods<Value>(
  {
    apply(self, [to, args]) {
      const given = Array.isArray(args) ? args.slice() : [];
      payFor(given.length);
      return runOf(self)(given, to);
    },
    bind(self, [to, ...first]) {
      const run = runOf(self);
      return new Func("bound", (args) => run([...first, ...args], to));
    },
    call: (self, [to, ...args]) => runOf(self)(args, to),
    toString: (self) => textOf(self),
    valueOf: itself,
  },
  itself,
);

export const PATTERN = methods<Pattern>(
  {
    exec: (pattern, [text]) => exec(pattern, textOf(text)),
    test: (pattern, [text]) => exec(pattern, textOf(text)) !== null,
    toString: (pattern) => textOf(pattern),
    valueOf: (pattern) => pattern,
  },
  (self) => (self instanceof Pattern ? self : failType("Giá trị không phải là biểu thức chính quy")),
);
