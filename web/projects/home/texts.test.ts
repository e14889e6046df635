/*
 * Compares the texts of the home screen with exact expected strings, using fixed dates and sizes.
 */
import { expect, test } from "vitest";
import "../../core/util";
import { cardText, dateText, durationText, nearlyFull, storageText } from "./texts";

/**
 * Months count from 0, so 4 is May. The time is local, as in the printed texts, so the results
 * don't depend on the time zone.
 */
const at = (day: number, hour: number) => new Date(2026, 4, day, hour, 5).getTime();

test("dates, lengths and storage as the cards and the foot show them", () => {
  const now = at(10, 9);
  expect([at(10, 0), at(9, 23), at(8, 23)].map((time) => dateText(time, now))).toEqual([
    "Hôm nay 00:05",
    "Hôm qua 23:05",
    "8/5/2026 23:05",
  ]);
  // 59.6 is rounded to 60 before it is split into minutes and seconds, which gives 1:00 and not
  // 0:60.
  expect([65, 3725, 59.6, 600].map(durationText)).toEqual(["1:05", "1:02:05", "1:00", "10:00"]);
  expect(cardText({ modified: at(1, 1), size: 0 } as never)).toBe("1/5/2026 01:05");
  // 81 of 100 MB is above the limit of 0.8, exactly 80 is not, and a quota of 0 gives no warning.
  const full = { usage: 81 << 20, quota: 100 << 20, persisted: true };
  expect([
    nearlyFull(full),
    nearlyFull({ ...full, usage: 80 << 20 }),
    nearlyFull({ ...full, quota: 0 }),
  ]).toEqual([true, false, false]);
  expect(storageText(full, false)).toBe(
    "Bộ nhớ trình duyệt: đã dùng 81.0 MB / 100.0 MB • lưu bền ✓ • Mọi thay đổi được TỰ LƯU.",
  );
  // Once `free` is known, it alone decides about the warning, and the quota disappears from the
  // text.
  const disk = { ...full, free: 2000 << 20 };
  expect([nearlyFull(disk), nearlyFull({ ...disk, free: 1000 << 20 })]).toEqual([false, true]);
  expect(storageText(disk, false)).toContain("đã dùng 81.0 MB • ổ đĩa còn 2000.0 MB • lưu bền ✓");
  expect(storageText({ ...full, quota: 0, persisted: false }, true)).toContain(
    'đã dùng 81.0 MB • chưa lưu bền (trình duyệt có thể dọn khi đầy máy; trên iPad hãy dùng bản "Thêm vào MH chính") •',
  );
});
