import type { AnyNode, AssignmentOperator, BinaryOperator, ObjectExpression, SpreadElement } from "acorn";
import { checkLength, countStepsForLength } from "../budget";
import { itemsOf, numberOf, textOf, truthOf, typeOf } from "../convert";
import { get, keysOf, remove, set } from "../members";
import { patternOf } from "../methods/find";
import { OPERATIONS } from "../operators";
import type { Frame, Scope } from "../scope";
import { ScriptObject, type Value } from "../things";
import { reader } from "./names";
import { type Assign, addCodes, type Code, codeOf } from "./nodes";
import { keyCode, targetOf } from "./targets";

/** Compiles a list of values, which may contain spread elements. */
export function listCode(
  nodes: readonly (AnyNode | SpreadElement | null)[],
  scope: Scope,
): (frame: Frame) => Value[] {
  const parts = nodes.map((node) => {
    const spread = node?.type === "SpreadElement";
    return { spread, code: node ? codeOf(spread ? node.argument : node, scope) : () => undefined };
  });
  if (!parts.some(({ spread }) => spread)) return (frame) => parts.map(({ code }) => code(frame));
  return (frame) => {
    const list: Value[] = [];
    for (const { spread, code } of parts) {
      const value = code(frame);
      if (!spread) list.push(value);
      else for (const item of itemsOf(value)) list.push(item);
      countStepsForLength(list.length);
      checkLength(list.length);
    }
    return list;
  };
}

function objectCode({ properties }: ObjectExpression, scope: Scope): Code {
  const parts = properties.map((one) =>
    one.type === "SpreadElement"
      ? { value: codeOf(one.argument, scope) }
      : { key: keyCode(one.computed, one.key, scope), value: codeOf(one.value, scope) },
  );
  return (frame) => {
    const object = new ScriptObject();
    for (const part of parts) {
      const key = part.key?.(frame);
      const value = part.value(frame);
      if (part.key) set(object, key, value);
      else for (const name of keysOf(value)) set(object, name, get(value, name));
    }
    return object;
  };
}

/** For `||=`, `&&=` and `??=`: whether the old value is kept, so that the new one isn't evaluated. */
const KEEPS_OLD_VALUE: Partial<Record<string, (old: Value) => boolean>> = {
  "||": truthOf,
  "&&": (old) => !truthOf(old),
  "??": (old) => old !== undefined && old !== null,
};

interface ReadWriteTarget {
  read: Code;
  write: Assign;
}

/**
 * Compiles an expression that reads and then writes the same variable or member, such as `a.b += 1`. The object and
 * the key are evaluated only once.
 */
function readAndWrite(node: AnyNode, scope: Scope, work: (place: ReadWriteTarget) => Code): Code {
  if (node.type !== "MemberExpression") {
    return work({ read: codeOf(node, scope), write: targetOf(node, scope) });
  }
  const of = codeOf(node.object, scope);
  const key = keyCode(node.computed, node.property, scope);
  return (frame) => {
    const [object, name] = [of(frame), key(frame)];
    return work({ read: () => get(object, name), write: (_, value) => set(object, name, value) })(frame);
  };
}

function assignCode(operator: AssignmentOperator, left: AnyNode, right: Code, scope: Scope): Code {
  if (operator === "=") {
    const assign = targetOf(left, scope);
    return (frame) => {
      const value = right(frame);
      assign(frame, value);
      return value;
    };
  }
  const sign = operator.slice(0, -1);
  const keeps = KEEPS_OLD_VALUE[sign];
  const operation = OPERATIONS[sign as BinaryOperator];
  return readAndWrite(left, scope, ({ read, write }) => (frame) => {
    const old = read(frame);
    if (keeps?.(old)) return old;
    const value = keeps ? right(frame) : operation(old, right(frame));
    write(frame, value);
    return value;
  });
}

addCodes({
  Literal({ regex, value }) {
    return regex ? () => patternOf(regex.pattern, regex.flags) : () => value as Value;
  },
  Identifier: ({ name }, scope) => reader(name, scope),
  ThisExpression: (_, scope) => (scope.find("this") ? reader("this", scope) : () => undefined),
  ArrayExpression: ({ elements }, scope) => listCode(elements, scope),
  ObjectExpression: objectCode,
  TemplateLiteral({ quasis, expressions }, scope) {
    const parts = expressions.map((one) => codeOf(one, scope));
    const texts = quasis.map(({ value }) => value.cooked ?? "");
    return (frame) => {
      let text = texts[0]!;
      for (const [i, part] of parts.entries()) {
        text += textOf(part(frame)) + texts[i + 1];
        countStepsForLength(text.length);
        checkLength(text.length);
      }
      return text;
    };
  },
  SequenceExpression({ expressions }, scope) {
    const parts = expressions.map((one) => codeOf(one, scope));
    return (frame) => {
      let last: Value;
      for (const part of parts) last = part(frame);
      return last;
    };
  },
  ConditionalExpression({ test, consequent, alternate }, scope) {
    const [condition, yes, no] = [test, consequent, alternate].map((one) => codeOf(one, scope));
    return (frame) => (truthOf(condition!(frame)) ? yes!(frame) : no!(frame));
  },
  LogicalExpression({ operator, left, right }, scope) {
    const [a, b] = [codeOf(left, scope), codeOf(right, scope)];
    const keeps = KEEPS_OLD_VALUE[operator]!;
    return (frame) => {
      const value = a(frame);
      return keeps(value) ? value : b(frame);
    };
  },
  BinaryExpression({ operator, left, right }, scope) {
    const [a, b] = [codeOf(left, scope), codeOf(right, scope)];
    const operation = OPERATIONS[operator];
    return (frame) => operation(a(frame), b(frame));
  },
  UnaryExpression({ operator, argument }, scope) {
    if (operator === "delete") {
      if (argument.type !== "MemberExpression") return () => false;
      const of = codeOf(argument.object, scope);
      const key = keyCode(argument.computed, argument.property, scope);
      return (frame) => remove(of(frame), key(frame));
    }
    const of = codeOf(argument, scope);
    const work: Record<typeof operator, (value: Value) => Value> = {
      "-": (value) => -numberOf(value),
      "+": numberOf,
      "~": (value) => ~numberOf(value),
      "!": (value) => !truthOf(value),
      typeof: typeOf,
      void: () => undefined,
    };
    const operation = work[operator];
    return (frame) => operation(of(frame));
  },
  UpdateExpression({ operator, prefix, argument }, scope) {
    const by = operator === "++" ? 1 : -1;
    return readAndWrite(argument, scope, ({ read, write }) => (frame) => {
      const old = numberOf(read(frame));
      write(frame, old + by);
      return prefix ? old + by : old;
    });
  },
  AssignmentExpression: ({ operator, left, right }, scope) =>
    assignCode(operator, left, codeOf(right, scope), scope),
});
