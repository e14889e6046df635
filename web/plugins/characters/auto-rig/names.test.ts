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
});

test("every part is found by its own name and comes after its parent", () => {
  const { PARTS, PARENT } = vocabulary;
  expect(PARTS.map(naming.partKey)).toEqual(PARTS);
  expect(PARTS.every((part, i) => PARTS.indexOf(PARENT[part]!) < i)).toBe(true);
});
