import { expect, test } from "vitest";
import { naming } from "./names";
import { vocabulary } from "./parts";

test.each([
  ["Nhóm/Tay trên trái", "tay_tren_L"],
  ["forearm-R", "tay_duoi_R"],
  ["handl", "ban_tay_L"],
  ["Đầu (2)", "dau"],
  ["ĐÙI.phải (12)", "dui_R"],
  ["Bàn  chân - left", "ban_chan_L"],
  ["Front Hair", "toc_truoc"],
  ["Cánh tay trái", "tay_tren_L"],
  ["Cẳng tay phải", "tay_duoi_R"],
  ["Cẳng chân trái", "ong_chan_L"],
  ["chan_tren_phai", "dui_R"],
  ["Tóc", "toc_truoc"],
  ["Bắp tay phải (2)", "tay_tren_R"],
  ["Giày_R", "ban_chan_R"],
  ["giay trai", "ban_chan_L"],
  ["Giấy trái", null],
  ["Tốc", null],
  ["Tay trái", null],
  ["chan_phai", null],
  ["Chăn phải", null],
  ["Đâu", "dau"],
  ["Kẹp tóc", null],
  ["Tay áo trái", null],
  ["Cổ tay trái", null],
  ["Nhóm/Đầu.png", "dau"],
  ["tay_duoi_L (2).JPG", "tay_duoi_L"],
  ["handR.webp (3)", "ban_tay_R"],
  ["constructor", null],
  ["ear_r", null],
  ["L", null],
  ["", null],
])("a layer named %j is the part %s", (name, part) => {
  expect(naming.parseName(name)).toEqual({ part, guide: false });
  expect(naming.partKey(name)).toBe(part);
});

test("hidden layers named after a part mark where it turns, and are no parts themselves", () => {
  expect(naming.parseName("Pivot - thigh_left")).toEqual({ part: "dui_L", guide: true });
  expect(naming.parseName("PSD/pivot:tay_tren_L (2)")).toEqual({ part: "tay_tren_L", guide: true });
  expect(naming.parseName("pivot_tai")).toEqual({ part: null, guide: true });
  expect(naming.partKey("pivot:dau")).toBe(null);
  expect(naming.parseName("pivot:dau.png")).toEqual({ part: "dau", guide: true });
});

test("every part is found by its own name and its label, and comes after its parent", () => {
  const { PARTS, PARENT, LABEL } = vocabulary;
  expect(PARTS.map(naming.partKey)).toEqual(PARTS);
  expect(PARTS.map((part) => naming.partKey(LABEL[part]))).toEqual(PARTS);
  expect(PARTS.every((part, i) => PARTS.indexOf(PARENT[part]!) < i)).toBe(true);
});
