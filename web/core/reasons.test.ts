/*
 * Feeds errors to `reasonOf` and `whyUnreadable` and compares the Vietnamese texts they return,
 * covering recognition by name, by part of the message, and messages that must pass through
 * unchanged.
 */
import { expect, it } from "vitest";
import { reasonOf, whyUnreadable } from "./reasons";

/**
 * Lets the engine fail for real, so the message has its own wording and quoting. Text that parses
 * would give undefined.
 */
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
  [
    "a part of the program that is gone",
    new TypeError("Failed to fetch dynamically imported module: http://a/b.js"),
    "chưa tải được một phần của chương trình: hãy lưu rồi tải lại trang",
  ],
  [
    "a database that a newer version has converted",
    new DOMException("The requested version (1) is less than the existing version (2).", "VersionError"),
    "dữ liệu đã được chuyển sang bản Kivrel mới hơn, hãy mở bản mới nhất",
  ],
  ["the program's own message", new SyntaxError('Tệp "a.json" lạ'), 'Tệp "a.json" lạ'],
  ["one that begins with a name", new SyntaxError('"a" và "b" trùng tên'), '"a" và "b" trùng tên'],
])("gives the reason in Vietnamese: %s", (_what, error, reason) => {
  // In `"a" và "b" trùng tên`, everything from the first to the last quote is ignored. The accents
  // in `trùng tên` still mark it as the program's own, so `SyntaxError` doesn't replace it.
  expect(reasonOf(error)).toBe(reason);
});

it("doesn't repeat that a file can't be read, and speaks of reading where that is forbidden", () => {
  // The message is empty, so only the name can match.
  const why = (name: string) => whyUnreadable(new DOMException("", name));
  expect([why("NotReadableError"), why("NotAllowedError"), why("NotFoundError")]).toEqual([
    "tệp đã bị đổi hoặc bị khoá",
    "không có quyền đọc tệp",
    "tệp hoặc thư mục đã bị xoá / di chuyển",
  ]);
});
