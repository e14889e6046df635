import { expect, it } from "vitest";
import { reasonOf } from "./reasons";

function parseError(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    return error;
  }
}

it.each<[string, unknown, string]>([
  ["an English message", parseError("{ a"), "nội dung tệp bị hỏng"],
  ["an English message that quotes a document", parseError('{"tên":đỏ,"lớp":"nền"}'), "nội dung tệp bị hỏng"],
  ["the program's own message", new SyntaxError('Tệp "a.json" lạ'), 'Tệp "a.json" lạ'],
  ["one that begins with a name", new SyntaxError('"a" và "b" trùng tên'), '"a" và "b" trùng tên'],
])("gives the reason in Vietnamese: %s", (_what, error, reason) => {
  expect(reasonOf(error)).toBe(reason);
});
