import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import { Project } from "../model/project/api";
import { clip } from "../model/test-kit";
import "./text-names";

beforeEach(() => Project.newProject());

test("a text layer is named by its text until the user names it", () => {
  const layer = clip({ type: "text", name: "Văn bản", data: { text: "Nhập văn bản" } });
  const type = (text: string) => App.edit("Gõ", () => (layer.data.text = text));
  const rename = (name: string) => App.edit("Đổi tên", () => (layer.name = name));
  type("Xin chào\ncác bạn");
  expect(layer.name).toBe("Xin chào");
  rename("Tiêu đề");
  for (const text of ["Tiêu", "Tiêu đề", "Tiêu đề phim"]) type(text);
  expect(layer.name).toBe("Tiêu đề");
  rename("Văn bản");
  type("Hết");
  expect(layer.name).toBe("Hết");
});
