/*
 * Feeds `textsIn` an export built in memory, so neither `reg.exe` nor a real registry is needed.
 */
import { expect, it } from "vitest";
import { textsIn } from "./registry";

it("reads texts out of an exported key, plain ones and those with variables", () => {
  const bytes = [...Buffer.from("%USERPROFILE%\\Tải về\0", "utf16le")].map((byte) =>
    byte.toString(16).padStart(2, "0"),
  );
  // The hex value breaks after 20 bytes with a backslash, so it must be rejoined before decoding.
  // The `dword` entry isn't text and is left out.
  const list = [
    "Windows Registry Editor Version 5.00",
    "",
    "[HKEY_CURRENT_USER\\Software]",
    '"Personal"="D:\\\\Tài liệu"',
    `"{374DE290}"=hex(2):${bytes.slice(0, 20).join(",")},\\`,
    `  ${bytes.slice(20).join(",")}`,
    '"Số"=dword:00000001',
    "",
  ].join("\r\n");
  expect(Object.fromEntries(textsIn(list, { USERPROFILE: "C:\\Users\\Hà" }))).toEqual({
    Personal: "D:\\Tài liệu",
    "{374DE290}": "C:\\Users\\Hà\\Tải về",
  });
});
