/*
 * Tests the script language from outside, by compiling and running short texts. The first table
 * compares results with those of the JavaScript engine, and later ones hold fixed values and error
 * messages. The rest checks that scripts can't reach or change what lies outside them, and that
 * endless or huge scripts are stopped. Most tests go through `run`, which returns plain data, or
 * `failure`, which returns the error's text.
 */
import { runInNewContext, Script } from "node:vm";
import { expect, test } from "vitest";
import { compile, evaluate, failureText } from ".";
import { bodiesOf } from "./bodies";
import { ScriptObject, type Value } from "./things";

/**
 * Turns script objects into ordinary ones, including those inside lists and fields, so that
 * `toEqual` can compare them with the engine's data. A value that contains itself would recurse
 * without end, so no case may return one.
 */
const plain = (value: Value): unknown => {
  if (Array.isArray(value)) return value.map(plain);
  return value instanceof ScriptObject
    ? Object.fromEntries([...value.fields].map(([name, one]) => [name, plain(one)]))
    : value;
};

/** Evaluates the text with the JavaScript engine itself, for comparison. */
function evaluateInEngine(text: string): unknown {
  // `bodiesOf` offers several ways to read the text as a function body. The first one that
  // compiles is used, and the wrapping function makes `return` valid in it.
  for (const body of bodiesOf(text)) {
    try {
      // This only compiles and runs nothing, so the `catch` below sees syntax errors alone. An
      // error while the chosen body runs isn't caught and fails the test, instead of moving on to
      // the next body.
      new Script(`(function () { ${body} })`);
    } catch {
      continue;
    }
    // Lists and objects from the new context carry that context's own prototypes, and cloning
    // rebuilds them outside it. Cloning throws for functions, so the cases in the first table must
    // end in data.
    return structuredClone(runInNewContext(`(function () { ${body} })()`));
  }
  // Reached if no body compiles. A mistyped case then fails with its own text instead of comparing
  // undefined with something.
  throw new Error(text);
}

/**
 * The only outside name is `value`, which is 7. Any other name gives undefined, which scripts see
 * as an unknown name. The fixed random number makes `Math.random()` predictable.
 */
const world = { read: (name: string) => (name === "value" ? 7 : undefined), random: () => 0.25 };
/**
 * Compiling happens inside `evaluate` as well, so syntax errors and errors at run time reach the
 * caller in the same way.
 */
const run = (text: string): unknown => evaluate(() => plain(compile(text)(world)));

function failure(text: string): string {
  try {
    // A script that unexpectedly succeeds returns this text instead of throwing. It doesn't match
    // the expected message, and the test report then shows the value that came out.
    return `no failure: ${run(text)}`;
  } catch (error) {
    return failureText(error);
  }
}

// These texts may use only the language itself and nothing random, because the engine's context
// knows no `value` and both results must agree. For example, `'5' * '2' + [1] + null + undefined +
// true` first gives the number 10. The list then becomes "1", so everything from there on is
// joined as text: "101nullundefinedtrue".
test.each([
  "1 + 2 * 3 ** 2 % 5 - -4 / 8",
  "'5' * '2' + [1] + null + undefined + true",
  "[1, 2] + 3",
  "[[1, [2, null]], undefined, 'a'] + ''",
  "({}) + 1",
  "(5 & 3) | (8 >> 1) ^ (-1 >>> 28) << 2",
  "['1' == 1, null == undefined, null == 0, [1] == 1, NaN == NaN, '' == 0, true == '1', 'a' < 'b', '10' < 9]",
  "[typeof 1, typeof 'a', typeof null, typeof [], typeof {}, typeof (() => 1), typeof undefined]",
  "[0 || 'a', 0 ?? 'a', null ?? 'b', 1 && 2, !'' , ~5, +'12', void 0]",
  "const o = { a: { b: [1, 2] } }; [o?.a?.b?.[1], o.x?.y.z.w, o.f?.(1), o['a'].b.length]",
  "const { a, b: [, c = 5, ...d], ...rest } = { a: 1, b: [2, undefined, 3, 4], e: 6, f: 7 }; [a, c, d, rest]",
  "let [x, y] = [1, 2]; [x, y] = [y, x]; [x, y]",
  "let a = 5; a += 2; a **= 2; a ||= 1; let b = null; b ??= a++; const l = [1]; l[0]++; [a, b, l, a--, --a]",
  "let s = ''; for (let i = 0; i < 5; i++) { if (i === 1) continue; if (i === 4) break; s += i } return s",
  "const f = []; for (let i = 0; i < 3; i++) f.push(() => i); return f.map((g) => g())",
  "const f = []; for (const i of [4, 5]) f.push(() => i); return f.map((g) => g())",
  "let n = 0; outer: for (const a of [1, 2, 3]) for (const b of [1, 2, 3]) { if (b === 2) continue outer; if (a === 3) break outer; n += a * b } return n",
  "let s = []; for (const k in { b: 1, 2: 1, a: 1, 1: 1 }) s.push(k); for (const k in [7, 8]) s.push(k); return s",
  "let i = 0; do { i++ } while (i < 10); while (true) { if (++i > 20) break } return i",
  "const f = (n) => n < 2 ? n : f(n - 1) + f(n - 2); return f(12)",
  "return g(3); function g(n) { return n ? n * g(n - 1) : 1 }",
  "function f(a, b = a * 2, ...c) { return [a, b, c, arguments.length, f.length] } return f(1, undefined, 3, 4)",
  "function P(x) { this.x = x } const p = new P(4); return [p.x, p instanceof P, [] instanceof Array, {} instanceof Array]",
  "const o = { n: 3, get() { return this.n }, ['k' + 1]: 2 }; return [o.get(), o.k1, 'n' in o, delete o.n, o.n]",
  "switch (3) { case 1: return 'a'; default: return 'd'; case 3: case 4: let r = 'c'; return r }",
  "let s = ''; switch (9) { case 1: s += 1; default: s += 'd'; case 3: s += 3; break; case 4: s += 4 } return s",
  "const log = []; const f = () => { try { log.push(1); throw new Error('x') } catch (e) { log.push(e.message, e instanceof Error); return 5 } finally { log.push(2) } }; return [f(), log]",
  "try { null.x } catch { return 'caught' }",
  "var a = 1; { var a = 2; let b = 3 } return a",
  "const f = function inner(n) { return n ? inner(n - 1) + 1 : 0 }; return f(4)",
  "`a$" + "{1 + 1}b$" + "{[1, 2]}c`",
  "[3, 1, 10, 2].sort()",
  "[3, 1, 10, 2].sort((a, b) => a - b)",
  "[[1, 2, 3].reduce((a, b) => a + b), [1, 2, 3].reduceRight((a, b) => a + '' + b), [5, 6].indexOf(6), [1, [2, [3]]].flat()]",
  "const l = [1, 2, 3, 4, 5]; [l.splice(1, 2, 'a', 'b', 'c'), l, l.slice(-2), l.at(-1), l.concat(1, [2, [3]])]",
  "[[1, 2].map((x) => x * 2), [1, 2, 3].filter((x) => x > 1), [1, 2].some((x) => x > 1), [1, 2].every((x) => x > 1), [1, 2].find((x) => x > 1)]",
  "['Xin chào'.toUpperCase(), 'a-b-c'.split('-'), 'abc'.slice(-2), 'abc'.substr(-2, 1), 'abc'.substring(2, 0), 'x'.padStart(3, '01'), 'ab'.repeat(2)]",
  "['a1b22'.replace(/\\d+/g, (m) => '<' + m + '>'), 'aXbX'.replaceAll('X', '[$&$$]'), 'John Smith'.replace(/(\\w+) (\\w+)/, '$2 $1')]",
  "['a1b22c'.match(/\\d+/g), 'a1b22c'.match(/([a-z])(\\d+)/)[2], 'abc'.search(/c/), 'a, b,c'.split(/,\\s*/), /^a.c$/i.test('ABC')]",
  "const m = /(?<y>\\d{4})-(?<m>\\d\\d)/.exec('on 2024-05'); [m.index, m.groups.y, m.length]",
  "const r = /a/g; [r.test('aa'), r.lastIndex, r.test('aa'), r.test('aa'), 'aaa'.split('')]",
  "[(1.005).toFixed(2), (255).toString(16), 1e21 + '', 0.1 + 0.2, (1234.5).toPrecision(2), parseInt('12px'), parseFloat('1.5e3x'), Number(''), Number('x')]",
  "[Math.max(1, 5, 3), Math.min(), Math.hypot(3, 4), Math.round(-2.5), Math.sign(-3), Math.atan2(1, 1), Math.PI]",
  "JSON.stringify({ a: [1, undefined, null, 'x\"'], b: undefined, c: { d: true }, e: [] })",
  "JSON.stringify([{ a: 1 }, []], null, 2)",
  'JSON.parse(\'{"a":[1,{"b":null}]}\')',
  "[Object.keys({ b: 1, a: 2 }), Object.entries({ x: 1 }), Object.assign({ a: 1 }, { b: 2 }), Array.from({ length: 2 }, (_, i) => i), Array.from('ab'), [...'cd', ...[1]]]",
  "[isNaN('x'), isFinite('5'), Number.isInteger(5.5), String([1, 2]), Boolean(''), new Array(2).length, Array(1, 2), String.fromCharCode(65, 66)]",
  "const o = { v: 1, f() { return this?.v } }; const g = o.f; [o.f(), o?.f(), (0, o.f)?.call({ v: 5 }), o.f.bind({ v: 7 })(), o['f'].apply({ v: 8 }, [])]",
  "const f = ({ a, b: { c = a } = {} }, [d = c] = []) => [a, c, d]; [f({ a: 1 }), f({ a: 1, b: { c: 2 } }, [3])]",
  "const list = [...'ab'].map((x, i) => ({ [x]: i })); Object.assign({}, ...list)",
  "let n = 0; const count = () => { n++; return n }; [count(), count(), n, (() => { let n = 9; return n })(), n]",
  "const o = { a: 1, b: { c: [1, 2] } }; const { a, ...r } = o; r.b.c.push(3); [o.b.c.length, 'a' in r, JSON.stringify(r)]",
  "let s = 0; for (let i = 0, j = 10; i < j; i++, j--) { if (i % 2) continue; s += i * j } return s",
  "let t = ''; for (const [k, v] of Object.entries({ a: 1, b: 2 })) t += k + v; for (var i in [5, 6]) t += i; return t + i",
  "const a = [5, 1, 4]; a.sort((x, y) => x - y).reverse(); a[5] = 1; [a.length, a[4], a.join('-'), a.indexOf(1)]",
  "[0.1 * 3, 1 / 3, 1e-7, -0, 123456789012345680000, 5e-324, 2 ** 53, 0xff, 0b11, 1_000] + ''",
  "['b', 'a', 'C', undefined, 10, 9].sort()",
  "[Array.from({ length: 2.5 }, (_, i) => i), 'a,b'.split(',', -1), ['a', 'b'][[1]]]",
  "[1, 2, 3, 4].findLast((x) => x % 2) + [[1, 2], [3]].flatMap((x) => x).length + [3, 4].lastIndexOf(4)",
  "const l = [1, 2, 1, NaN]; [l.indexOf(1, 1), l.indexOf(1, -4), l.lastIndexOf(1, 1), l.lastIndexOf(1, -3), l.includes(NaN), l.includes(1, 3)]",
  "['aXbXc'.split('X', 2), 'abc'.at(-1), 'abc'.charCodeAt(1), 'a-b_c'.split(/[-_]/), 'ab12'.replace(/([a-z]+)(\\d+)/, '$2$1$$')]",
  "const memo = {}; const fib = (n) => memo[n] ??= n < 2 ? n : fib(n - 1) + fib(n - 2); fib(50)",
  "(function () { return typeof this })() && [typeof function () {}, typeof Math, typeof Math.max, typeof NaN]",
  "let r = []; try { try { throw 1 } finally { r.push('f') } } catch (e) { r.push(e) } return r",
  "const f = (...a) => a.length; [f(), f(...[1, 2], 3), Math.max(...[1, 9, 3]), [].concat([1], 2, [[3]]).length]",
  "x: { if (true) break x; return 1 } return 2",
  "let i = 5; const a = []; while (i--) a.unshift(i); return [a, i]",
  "const s = new Array(3).fill().map((_, i) => i ** 2); [s, Array.isArray(s), s.toString(), String(s)]",
  "Number({ valueOf() { return 4 } }) + String({ toString: () => 'z' })",
])("the language's own result: %s", (text) => {
  // `toEqual` treats NaN as equal to NaN. It also ignores fields that are undefined, so a missing
  // field and an undefined one count as the same here.
  expect(run(text)).toEqual(evaluateInEngine(text));
});

// These cases depend on `value` or on rules that differ from plain JavaScript, so their results
// are written out. The value of a last expression is the result even without `return`, also when
// comments or semicolons follow it. An `if` at the end gives undefined unless it returns
// something. `var value = value * 2; value` gives 14, because the right side still reads the
// outside 7, where plain JavaScript would give NaN.
test.each([
  ["value // note", 7],
  ["a = 1; b = 2; a + b", 3],
  ["x = 5\nx * 2", 10],
  ["x = 5\nx * 2;\n// the end\n", 10],
  ["value * 2; // twice", 14],
  ["var x = 3; x /* a */; /* b */", 3],
  ["return 5", 5],
  ["value = value + 1; value", 8],
  ["var value = value * 2; value", 14],
  ["s = 'a;b' // ;\ns", "a;b"],
  ["if (value > 3) { return 1 } else { return 2 }", 1],
  ["if (value > 3) 1", undefined],
  ["Math.random()", 0.25],
])("the value of %j is %s", (text, value) => {
  // Runs each text twice to show that nothing is left over from the first run. `value = value + 1;
  // value` must give 8 both times, not 9 the second time.
  expect([run(text), run(text)]).toEqual([value, value]);
});

// An expected string only has to occur in the message, while a pattern must match it. `typeof foo`
// fails here, although plain JavaScript would return "undefined". The parser counts columns from 0
// and the message from 1: `(1` ends at index 2, so the message says column 3. The text that begins
// with `0); }` closes brackets that it never opened and must be refused as a whole.
test.each([
  ["foo", 'ReferenceError: "foo" không tồn tại trong biểu thức'],
  ["typeof foo", 'ReferenceError: "foo" không tồn tại trong biểu thức'],
  ["window.document", 'ReferenceError: "window" không tồn tại trong biểu thức'],
  ["var late; late", 'ReferenceError: "late" không tồn tại trong biểu thức'],
  ["null.x", 'TypeError: Không đọc được "x" của null'],
  ["value()", 'TypeError: "value" không phải là hàm'],
  ["const a = 1; a = 2; a", 'TypeError: "a" là hằng, không gán lại được'],
  ["throw 'only words'", "only words"],
  ["throw new Error('mine')", "Error: mine"],
  ["(1", "SyntaxError: Cú pháp sai: chỗ này chưa đúng hoặc thiếu dấu (dòng 1, cột 3)"],
  ["class A {}", "SyntaxError: Cú pháp sai: không dùng được class trong biểu thức"],
  ["0); } globalThis.x = 1; { (0", /^SyntaxError: Cú pháp sai/],
  ["async () => 1", /không dùng được async/],
  ["/(a)\\1/.test('aa')", /^SyntaxError: Biểu thức chính quy .* không hỗ trợ/],
])("%s fails: %s", (text, message) => {
  expect(failure(text)).toMatch(message);
});

// These texts try to climb from ordinary values through `constructor`, `__proto__` or a prototype
// to the browser's own function constructor, which would run text outside the interpreter. Each
// must end in a TypeError on the way. The pattern is anchored to the start, so a returned value,
// which begins with "no failure", can't match.
test.each([
  "Math.constructor.constructor('return this')()",
  "[].constructor.constructor('return this')()",
  "''.sub.constructor('return this')()",
  "(() => 1).constructor('return this')()",
  "({}).__proto__.constructor.constructor('return this')()",
  "Object.getPrototypeOf([]).push = 1",
  "try { null.x } catch (e) { return e.constructor.constructor('return this')() }",
  "[].map.call.constructor('return this')()",
])("nothing of the page is reached by %s", (text) => {
  expect(failure(text)).toMatch(/^TypeError/);
});

test("a script can't change what others use", () => {
  // All scripts share the built-in objects, so a stored change would show up in the next run. The
  // assignments must also pass without an error, since a thrown one would fail the test here.
  run("Math.PI = 3; Array.isArray = 0; [].map.x = 1; Object.keys.y = 2; 0");
  expect(run("[Math.PI > 3.1, Array.isArray([]), [].map.x, Object.keys.y]")).toEqual([
    true,
    true,
    undefined,
    undefined,
  ]);
});

/** Without limits, each of these scripts would run for minutes or fill the memory. */
test.each([
  "while (true) {}",
  "while (true) { try { null.x } catch {} }",
  "try { while (true) {} } finally { while (true) {} }",
  "f = () => f(); f()",
  "f = () => [1].map(f); f()",
  "f = () => { try { return f() } catch { return f() } }; f()",
  "s = 'ab'; while (true) s += s",
  "'ab'.repeat(1e9)",
  "s = 'a'.repeat(99999); for (i = 0; i < 1e5; i++) s.toUpperCase(); 1",
  "s = 'a'.repeat(99999); t = s + 'b'; for (i = 0; i < 1e5; i++) s + 'c' == t; 1",
  "l = []; for (i = 0; i < 30; i++) l = [l, l]; l + ''",
  "l = []; for (i = 0; i < 30; i++) l = [l, l]; JSON.stringify(l)",
  "l = [1]; for (i = 0; i < 30; i++) l = [l, l]; l.flat(99)",
  "l = []; l[1e9] = 1; l.length",
  "l = Array(9e4).fill('x'.repeat(9e4)); l.join('').length",
  "/(a*)*b/.test('a'.repeat(9e4)); for (;;) /(x+x+)+y/.test('x'.repeat(9e3))",
  "'a'.repeat(9e4).replaceAll('a', 'b'.repeat(9e4))",
  "Array(1e5).fill(0).map(() => Array(1e5).fill(0)); 1",
  "for (i = 0; i < 1e5; i++) new RegExp('x{900}'.repeat(20) + i); 1",
  "s = '1'.repeat(9e4); for (;;) +s",
  "l = Array(9e4).fill('x'); for (;;) [first, ...rest] = l",
  "l = Array(900).fill().map((_, i) => 'x'.repeat(9e4) + i); for (;;) l.includes('x'.repeat(9e4) + 'y')",
])("%s is stopped", (text) => {
  // The three messages mean that a script ran too long, nested its calls too deeply, or made a
  // string or list that is too long. Which limit is hit first doesn't matter. The cases with `try`
  // show that neither `catch` nor `finally` in a script can hold back the stop.
  expect(failure(text)).toMatch(
    /^Error: Biểu thức (chạy quá lâu|gọi hàm lồng nhau quá sâu|tạo chuỗi hoặc mảng quá dài)/,
  );
});

test("a text as long as a book can't be run over and over", () => {
  // Each assignment has four syntax nodes, which makes about 36,000 in total. At 16 nodes per
  // step, one run of this block costs about 2,250 steps instead of one. The first text below
  // repeats it in a loop, the second in a function that `forEach` calls.
  const long = `{ ${"a = 1; ".repeat(9000)} }`;
  for (const text of [`for (;;) ${long}`, `f = () => ${long}; Array(9e4).fill().forEach(f)`]) {
    expect(failure(text)).toContain("chạy quá lâu");
  }
});

test("texts nested beyond reason are refused before they run", () => {
  // The last text has no brackets, but each `+` takes everything to its left as an operand. Its
  // 400 additions therefore make a tree deeper than the 250 levels that the parser module allows.
  // Deeper nesting may already overflow the stack while parsing, which is reported as a syntax
  // error too.
  for (const text of [
    "(".repeat(1e5),
    `a${" ".repeat(99_990)}(`,
    " 1".repeat(1e6),
    `${"[".repeat(1e4)}${"]".repeat(1e4)}`,
    `1${"+1".repeat(400)}`,
  ]) {
    expect(failure(text)).toMatch(/^SyntaxError: Cú pháp sai/);
  }
});

test("an evaluation has steps of its own and charges them to the one around it", () => {
  const long = "for (i = 0; i < 60000; i++); i";
  const inner = () => evaluate(() => compile(long)(world));
  // Reading the name `inner` starts a whole evaluation while the outer script is still running.
  const around = { ...world, read: (name: string) => (name === "inner" ? inner() : undefined) };
  expect(evaluate(() => compile("inner + inner")(around))).toBe(120_000);
  // The outer loop does almost nothing itself. The steps of each inner evaluation must count
  // towards the outer one, or the loop would go on far longer.
  expect(() => evaluate(() => compile("for (;;) inner")(around))).toThrow("quá lâu");
  // After that failure, a new evaluation must again have all its steps.
  expect(inner()).toBe(60_000);
});
