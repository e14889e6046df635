import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import "../switch-layer";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { UI } from "../../../ui/api";
import { LipSync } from "../lip-sync-api";
import { Switch } from "../switch-layer-api";

const { History, Media, Project } = App;
UI.toast = vi.fn();

const RATE = 16_000;

/** Creates a 16-bit recording. Each letter lasts 0.1 s: "o" is a low tone, "e" is a hiss. */
function recording(text: string): File {
  const step = RATE / 10;
  const samples = Int16Array.from({ length: text.length * step }, (_, i) => {
    const sound = text[Math.floor(i / step)];
    if (sound === "o") return 12_000 * Math.sin((2 * Math.PI * 300 * i) / RATE);
    return sound === "e" ? 12_000 * Math.sin((2 * Math.PI * 5000 * i) / RATE) : 0;
  });
  const head = new DataView(new ArrayBuffer(44));
  const text4 = (at: number, four: string) =>
    [...four].forEach((one, i) => void head.setUint8(at + i, one.charCodeAt(0)));
  text4(0, "RIFF");
  head.setUint32(4, 36 + samples.byteLength, true);
  text4(8, "WAVEfmt ");
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, RATE, true);
  head.setUint32(28, RATE * 2, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  text4(36, "data");
  head.setUint32(40, samples.byteLength, true);
  return new File([head.buffer, samples.buffer], "nói.wav", { type: "audio/wav" });
}

let voice: Layer;
let mouth: Layer;

beforeEach(async () => {
  Project.newProject();
  const [item] = (await Media.importFiles([recording("   ooo      eeeooo    ")])) as MediaItem[];
  voice = Project.addLayer("audio", { mediaId: item!.id, start: 0 });
  const items = ["Nghỉ", "E", "O"].map((name) => ({ name }));
  mouth = Project.addLayer("switch", { start: 0, dur: 5, data: { w: 9, h: 9, index: 0, items } });
  History.clear();
});

const keys = (from = mouth) =>
  (App.getLayer(from.id)?.keys[Switch.PROP] ?? []).map(({ t, v }) => [Math.round(t * 10), v]);
const SPOKEN = [
  [0, 0],
  [3, 2],
  [6, 0],
  [12, 1],
  [15, 2],
  [18, 0],
];

test("the mouth follows the speech in one step, with a key only where the picture changes", async () => {
  const { keys: count, segments } = await LipSync.run(voice, mouth);
  expect([keys(), count, segments.length]).toEqual([SPOKEN, 6, 6]);
  expect(mouth.keys[Switch.PROP]!.every(({ interp }) => interp === "hold")).toBe(true);
  expect(History.undoStack.map(({ label }) => label)).toEqual(["Tự khớp khẩu hình"]);
});

test("the sound is measured where it is heard, at any speed and place in the file", async () => {
  Object.assign(voice, { speed: 0.5, srcOffset: 0.3, dur: 4, start: 1 });
  await LipSync.run(voice, mouth);
  // Sound at 0.6 s of the file is heard at 1 + (0.6 − 0.3) / 0.5 = 1.6 s, which is frame 16.
  // The recording begins in the middle of a word. Before it, the mouth is closed.
  expect(keys()).toEqual([
    [0, 0],
    [10, 2],
    [16, 0],
    [28, 1],
    [34, 2],
    [40, 0],
  ]);
});

test("cut recordings and mouths are followed as a whole; a removed pause is silent, and the mouth closes", async () => {
  const later = App.edit("Cắt", () => Project.split(voice, 0.4))!;
  App.edit("Dời", () => void Object.assign(later, { start: 1, srcOffset: 1.2, dur: 0.4 }));
  const mouthLater = App.edit("Cắt", () => Project.split(mouth, 1.2))!;
  LipSync.dialog();
  const lists = [...document.querySelectorAll<HTMLSelectElement>(".lip-form select")].slice(0, 2);
  expect(lists.map(({ options }) => options.length)).toEqual([1, 1]);
  press("Hủy");
  await LipSync.run(later, mouthLater);
  expect(keys().at(-1)).toEqual([14, 0]);
  expect(keys()).toEqual(keys(mouthLater));
  expect(keys().map(([, v]) => v)).toEqual([0, 2, 0, 1, 2, 0]);
});

test.each([
  [
    "closes between two recordings",
    2,
    [
      [0, 0],
      [3, 2],
      [4, 0],
      [20, 2],
      [23, 0],
    ],
  ],
  [
    "stays open if one recording follows the other in the middle of a word",
    0.4,
    [
      [0, 0],
      [3, 2],
      [4, 2],
      [7, 0],
    ],
  ],
])("the mouth %s, whichever was matched first", async (_, start, expected) => {
  const early = Project.addLayer("audio", { mediaId: voice.data.mediaId, start: 0, dur: 0.4 });
  Object.assign(voice, { start, srcOffset: 0.3, dur: 0.3 });
  for (const one of [voice, early, voice]) await LipSync.run(one, mouth);
  expect(keys()).toEqual(expected);
  await LipSync.run(early, mouth);
  expect(keys()).toEqual(expected);
});

test("old keyframes go only where new ones come", async () => {
  App.edit("Cũ", () => {
    for (const t of [0.5, 1, 1.4, 2.9, 3.2]) Switch.setKeyAt(mouth, t, 1);
  });
  await LipSync.run(voice, mouth, { from: 0.8, to: 1.4 });
  expect(keys()).toEqual([
    [5, 1],
    [8, 0],
    [12, 1],
    [14, 1],
    [29, 1],
    [32, 1],
  ]);
});

test("what was undone or moved while the sound was read still gets its keyframes, what is gone gets none", async () => {
  App.edit("Mờ", () => void (mouth.opacity = 50));
  const running = LipSync.run(voice, mouth);
  History.undo();
  App.edit("Dời", () => void (App.getLayer(voice.id)!.start = 1));
  await running;
  expect(keys()).toEqual(SPOKEN.map(([t, v]) => [t! + 10, v]));
  const late = LipSync.run(App.getLayer(voice.id), App.getLayer(mouth.id));
  App.edit("Xóa", () => Project.removeLayers([mouth.id]));
  const steps = History.undoStack.length;
  await expect(late).rejects.toThrow("không còn");
  expect(History.undoStack.length).toBe(steps);
  History.undo();
  const elsewhere = LipSync.run(App.getLayer(voice.id), App.getLayer(mouth.id));
  // A copy of the project contains the same layer ids.
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  await expect(elsewhere).rejects.toThrow("không còn");
});

test.each([
  ["Chọn lớp âm thanh", () => LipSync.run(mouth, mouth)],
  ["Chọn lớp đổi hình", () => LipSync.run(voice, voice)],
  ["không trùng thời gian", () => LipSync.run(voice, Object.assign(mouth, { start: 100 }))],
  ["Thiếu tệp âm thanh", () => LipSync.run(Object.assign(voice, { data: { mediaId: "m99" } }), mouth)],
])("says %s", async (text, run) => {
  await expect(run()).rejects.toThrow(text);
  expect(keys()).toEqual([]);
});

const press = (text: string) =>
  [...document.querySelectorAll<HTMLElement>(".dlg .btn")].find((el) => el.textContent === text)!.click();

test("who takes the same picture for all shapes is told before anything is made", () => {
  LipSync.dialog();
  const warning = document.querySelector<HTMLElement>(".lip-still")!;
  expect(warning.hidden).toBe(true);
  for (const list of document.querySelectorAll<HTMLSelectElement>(".lip-shapes select")) {
    list.value = "1";
    list.dispatchEvent(new Event("change"));
  }
  expect([warning.hidden, keys()]).toEqual([false, []]);
  press("Hủy");
});

test("who has brought the speech to the mouth is told that it is heard twice, until one is muted", async () => {
  const done = () =>
    vi.waitFor(() => expect(vi.mocked(UI.toast).mock.calls.flat().join()).toContain("keyframe khẩu hình"));
  const twice = () => vi.mocked(UI.toast).mock.calls.some(([text]) => text.includes("hai lần"));
  const host = Project.precompose([mouth], "Bé")!;
  Project.openComp(host.data.compId!);
  const copy = Project.addLayer("audio", { mediaId: voice.data.mediaId, start: 0 });
  for (const muted of [false, true]) {
    vi.mocked(UI.toast).mockClear();
    copy.muted = muted;
    LipSync.dialog();
    press("Phân tích & tạo keyframe");
    await done();
    expect(twice()).toBe(!muted);
  }
});

test("who has the speech outside and the mouth inside of a character is told how to bring them together", () => {
  const told = () => vi.mocked(UI.toast).mock.lastCall![0];
  const host = Project.precompose([mouth], "Bé")!;
  LipSync.dialog();
  expect(told()).toMatch(/^Miệng nằm bên trong “Bé”.*Ctrl\+C.*Ctrl\+V/);
  Project.openComp(host.data.compId!);
  LipSync.dialog();
  expect(told()).toMatch(/^Lời nói nằm ở “.+”.*Ctrl\+C.*Ctrl\+V/);
  expect(document.querySelector(".dlg")).toBeNull();
});
