/*
 * Drives the properties panel in a browser with pointer, keyboard and app events, and checks
 * layers, undo steps and section titles. The panel is created once for all tests, so its own
 * state, such as the linked scale, outlives a test, while composition, selection, history and
 * folds are reset before each. A typical test adds a layer, selects it so that the panel shows it,
 * finds a field by its label and then drags it or types into it. A rebuild replaces the elements,
 * so fields must be looked up again afterwards.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import "../../ui";
import "../../engine";
import "../../model";
import "../../layers";
import { defaultComp } from "../../model/comp";
import { applyTyped } from "../../ui/focus-now";
import ".";

const body = document.body.appendChild(document.createElement("div"));
App.UI.revealPanel = () => {};
// A composition must be open before `create`, which ends by building the panel and reads
// `App.project.comp` for the summary.
openComp();
App.reg.panels.get("properties")!.create(body, App, null);

function openComp(): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
}

beforeEach(() => {
  localStorage.clear();
  App.UI.collapse.reset();
  App.History.clear();
  App.state.time = 0;
  App.state.selection = [];
  openComp();
  // The selection was emptied directly in the state, so the event is sent by hand. It follows
  // `openComp`, because the rebuild reads the new composition.
  App.emit("selection:changed", { ids: [] });
});

function add(type: string, fields: Partial<Layer> = {}): Layer {
  return Object.assign(App.Project.addLayer(type), fields);
}

/**
 * `add` writes its fields without an event. Clearing the selection first makes the panel read them
 * even if the layer was already selected.
 */
const select = (...layers: Layer[]) => {
  App.setSelection([]);
  App.setSelection(layers.map((layer) => layer.id));
};

/** Returns the number field behind a label. `index` selects one of several fields in the row. */
function scrub(label: string, index = 0): HTMLElement {
  const row = [...body.querySelectorAll(".prop-row")].find(
    (one) => one.querySelector(".prop-label")?.textContent === label,
  );
  return row!.querySelectorAll<HTMLElement>(".scrub")[index]!;
}

/**
 * A synthetic event has no active pointer, for which the real `setPointerCapture` would throw, so
 * it is replaced by an empty function.
 */
function press(on: HTMLElement, type: string, clientX: number): void {
  on.setPointerCapture = () => {};
  on.dispatchEvent(new PointerEvent(type, { clientX }));
}

/**
 * The values `xs` are positions measured from the start at 0, not steps: 4, 20, 10 ends 10 pixels
 * from the start.
 */
function drag(on: HTMLElement, ...xs: number[]): void {
  press(on, "pointerdown", 0);
  for (const x of xs) press(on, "pointermove", x);
  press(on, "pointerup", xs.at(-1)!);
}

/**
 * Pressing and releasing without a move opens the text input. The text is left uncommitted, so
 * that a test can decide how the field is left.
 */
function startTyping(on: HTMLElement, text: string): HTMLInputElement {
  const box = on.parentElement!;
  press(on, "pointerdown", 0);
  press(on, "pointerup", 0);
  const input = box.querySelector("input")!;
  input.value = text;
  return input;
}

function type(on: HTMLElement, text: string): void {
  startTyping(on, text).dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
}

const titles = () => [...body.querySelectorAll(".psec-head")].map((head) => head.textContent);

test("several layers: a drag adds its distance to each, as one step; a typed number is for all", () => {
  const [a, b] = [add("solid", { pos: [100, 1] }), add("solid", { pos: [300, 2] })];
  select(a, b);
  // The distance counts from the values at the start of the drag: 100 + 10 and 300 + 10,
  // regardless of the detour to 20.
  drag(scrub("Vị trí"), 4, 20, 10);
  expect([a.pos, b.pos]).toEqual([
    [110, 1],
    [310, 2],
  ]);
  expect(App.History.undoStack.map((step) => step.label)).toEqual(["Sửa Vị trí (2 lớp)"]);
  // A typed number isn't a distance, so both layers get x = 50; y keeps its own value in each.
  type(scrub("Vị trí"), "50");
  expect([a.pos, b.pos]).toEqual([
    [50, 1],
    [50, 2],
  ]);
});

test("a drag over several layers keeps each within the limits, and the way back restores them", () => {
  const [a, b] = [add("solid", { opacity: 40 }), add("solid", { opacity: 90 })];
  select(a, b);
  const field = scrub("Độ mờ");
  press(field, "pointerdown", 0);
  press(field, "pointermove", 60);
  // 60 pixels add 30 here: 40 becomes 70, while 90 would become 120 and is cut to 100.
  expect([a.opacity, b.opacity]).toEqual([70, 100]);
  // Going back to 10 pixels adds 5 to the stored start values, giving 45 and 95. Counting from the
  // cut value 100 would lose the original 90.
  press(field, "pointermove", 10);
  expect([a.opacity, b.opacity]).toEqual([45, 95]);
  press(field, "pointerup", 10);
});

test.each([
  { scale: [50, 25], linked: true, result: [100, 50] },
  { scale: [0, 30], linked: true, result: [100, 100] },
  { scale: [50, 25], linked: false, result: [100, 25] },
])("scale $scale, linked: $linked, becomes $result by typing 100", ({ scale, linked, result }) => {
  const layer = add("solid", { scale: scale as [number, number] });
  select(layer);
  const link = body.querySelector<HTMLElement>(".linkbtn")!;
  if (link.classList.contains("on") !== linked) link.click();
  // Linked, the height becomes 100 × 25 / 50 = 50. A width of 0 has no proportion to keep, so the
  // factor is 1 and both become 100.
  type(scrub("Tỉ lệ"), "100");
  expect(layer.scale).toEqual(result);
  // Links the scale again, because the panel and its setting are shared with the tests that
  // follow.
  if (!linked) body.querySelector<HTMLElement>(".linkbtn")!.click();
});

test("dragging a linked scale through zero keeps its proportions", () => {
  const layer = add("solid", { scale: [50, 25] });
  select(layer);
  // The proportion comes from the start value [50, 25], so it survives a width of zero on the way:
  // 100 × 25 / 50 = 50.
  drag(scrub("Tỉ lệ"), -100, 100);
  expect(layer.scale).toEqual([100, 50]);
});

test("the anchor counts from the top left corner", () => {
  const layer = add("solid");
  select(layer);
  expect([scrub("Điểm neo").textContent, scrub("Điểm neo", 1).textContent]).toEqual(["960.0", "540.0"]);
  // The field adds the offset 960 to the stored 0 for display and subtracts it when setting, so
  // typing 0 stores -960.
  type(scrub("Điểm neo"), "0");
  expect(layer.anchor).toEqual([-960, 0]);
});

// The clip lies at 2 to 6 s with a key at 3 s. A new start moves the key along (start 0, key 1),
// can't be negative and snaps to a frame; a decimal comma is accepted. A new end at 3 leaves 1 s.
// The duration is limited to the 12 - 2 = 10 s of sound that remain and to no less than 2 / 30 s,
// and the fade to the clip's 4 s.
test.each([
  ["Bắt đầu", "-3", { start: 0, dur: 4, key: 1 }],
  ["Bắt đầu", "5,01", { start: 5, dur: 4, key: 6 }],
  ["Kết thúc", "3", { start: 2, dur: 1, key: 3 }],
  ["Thời lượng", "100", { start: 2, dur: 10, key: 3 }],
  ["Thời lượng", "0", { start: 2, dur: 2 / 30, key: 3 }],
  ["Mờ dần vào", "9", { start: 2, dur: 4, key: 3, fadeIn: 4 }],
])("%s %s on a clip with 12 s of sound of which 2 s are cut away", (label, text, result) => {
  App.Media.items.set("m1", { id: "m1", name: "s.mp3", kind: "audio", duration: 12 } as MediaItem);
  const layer = App.Project.addLayer("audio", { mediaId: "m1" });
  Object.assign(layer, { start: 2, dur: 4, srcOffset: 2 });
  App.Anim.setKey(layer, "volume", 3, 50);
  select(layer);
  type(scrub(label), text);
  const { start, dur, fadeIn } = layer;
  // `fadeIn` is expected to be 0 unless the row names another value, as only the last one does.
  expect({ start, dur, fadeIn, key: layer.keys.volume![0]!.t }).toEqual({ fadeIn: 0, ...result });
});

test("sections of other modules follow by order where they apply; folds count for all layers", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const section = (id: string, order: number, applies = true) =>
    App.registerPropertySection({ id, title: id, order, appliesTo: () => applies, build() {} });
  section("sáu", 6);
  section("năm", 5);
  section("không", 1, false);
  App.registerPropertySection({
    id: "hỏng",
    order: 2,
    // The error must not stop the sections after this one, and the header must still appear.
    build() {
      throw new Error("Mục này hỏng");
    },
  });
  const [text, solid] = [add("text"), add("solid")];
  select(text);
  // The broken section has no title, so its id is shown. The others follow by order 2, 5, 6, and
  // the one that doesn't apply is left out despite its order 1.
  expect(titles()).toEqual(["Biến đổi (Transform)", "Thời gian", "Văn bản", "hỏng", "năm", "sáu"]);
  body.querySelectorAll<HTMLElement>(".psec-head")[1]!.click();
  select(solid);
  expect(body.querySelectorAll<HTMLElement>(".psec-body")[1]!.hidden).toBe(true);
  expect(JSON.parse(localStorage["svl.collapse.v1"])).toEqual({ "sec:Thời gian": true });
  log.mockRestore();
  for (const id of ["sáu", "năm", "không", "hỏng"]) App.reg.sections.remove(id);
});

test("a folded section shows the present values of its layer when it is opened, also if a part of it fails", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  App.registerPropertySection({
    id: "muộn",
    order: 3,
    collapsed: true,
    build(container, _, port) {
      port.numberRow(container, "opacity", "Muộn");
      throw new Error("Phần còn lại hỏng");
    },
  });
  const layer = add("solid", { opacity: 40 });
  select(layer);
  // The value changes while the section is still folded, so opening it must show 70, not 40.
  App.edit("", () => void (layer.opacity = 70), { change: { source: "prop" } });
  const head = [...body.querySelectorAll<HTMLElement>(".psec-head")].at(-1)!;
  // Three clicks open, close and reopen the section. One row and one logged error prove that it is
  // built only once.
  for (let i = 0; i < 3; i++) head.click();
  expect(head.nextElementSibling!.querySelectorAll(".prop-row")).toHaveLength(1);
  expect(scrub("Muộn").textContent).toBe("70");
  // The row was registered before the error, so it still follows later edits.
  App.edit("", () => void (layer.opacity = 30), { change: { source: "prop" } });
  expect(scrub("Muộn").textContent).toBe("30");
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
  App.reg.sections.remove("muộn");
});

test("sound is for what is heard: no frozen pictures", () => {
  const layer = add("comp");
  select(layer);
  expect(titles()).toContain("Âm thanh");
  layer.data.freeze = true;
  // `freeze` was set without an edit, so the event is sent by hand; `structure` makes the panel
  // choose its sections anew.
  App.emit("project:changed", { structure: true });
  expect(titles()).not.toContain("Âm thanh");
});

test("a field in use keeps text and focus while the project changes, and its number goes to its own layers", async () => {
  const [a, b, c] = [add("solid"), add("solid"), add("solid")];
  select(a, b);
  const input = startTyping(scrub("Xoay"), "45");
  a.rotation = 9;
  App.emit("project:changed", { source: "prop" });
  // This would normally rebuild the panel and remove the input. While the user is typing, the
  // rebuild is only noted.
  App.emit("project:changed", { structure: true });
  expect([document.activeElement, input.isConnected, input.value]).toEqual([input, true, "45"]);
  input.blur();
  // Leaving the field commits 45 to both selected layers; the noted rebuild runs in a microtask,
  // which this line lets finish.
  await Promise.resolve();
  expect([a.rotation, b.rotation, scrub("Xoay").textContent]).toEqual([45, 45, "45.0°"]);

  startTyping(scrub("Xoay"), "7");
  // The selection changes while 7 is still uncommitted. The panel leaves the field before it
  // switches layers, so the number goes to `a` and not to `c`.
  App.setSelection([c.id]);
  expect([a.rotation, c.rotation, scrub("Xoay").textContent]).toEqual([7, 0, "0.0°"]);
});

test("a name that the panel depends on can be saved while it is typed", async () => {
  const remove = App.reg.sections.add({
    id: "named",
    title: "Tên",
    order: 1,
    build(container, _, port) {
      const box = App.util.h("input", { id: "named" });
      box.onchange = () => port.restructure("Đổi tên", (layer) => void (layer.name = box.value));
      container.append(box);
    },
  });
  const layer = add("solid");
  select(layer);
  const box = body.querySelector<HTMLInputElement>("#named")!;
  box.focus();
  await userEvent.keyboard("b");
  // Saves the text without leaving the input. The rebuild asked for by `restructure` must
  // therefore wait, or the focused box would be replaced.
  applyTyped(box);
  await Promise.resolve();
  expect([App.getLayer(layer.id)!.name, document.activeElement]).toEqual(["b", box]);
  remove();
});

test("only animated layers follow the time", () => {
  const [still, moving] = [add("solid"), add("solid")];
  App.Anim.setKey(moving, "rotation", 0, 0);
  App.Anim.setKey(moving, "rotation", 2, 90);
  App.Anim.setInterp(moving.keys.rotation![0]!, "linear");
  const at = (time: number) => {
    App.state.time = time;
    App.emit("time:changed", { t: time, playing: true });
    return scrub("Xoay").textContent;
  };
  select(moving);
  // Linear between 0° at 0 s and 90° at 2 s gives 45° at 1 s.
  expect([at(1), at(2)]).toEqual(["45.0°", "90.0°"]);
  select(still);
  // Set without an event, so the old text 0.0° proves that the time event didn't refresh a layer
  // without keys.
  still.rotation = 5;
  expect(at(1)).toBe("0.0°");
});

test("a new text is ready to be typed, also where its section was folded", async () => {
  const layer = add("text");
  // The key consists of `sec:` and the section's id `type:text`, so the section of text options
  // starts folded.
  App.UI.collapse.set("sec:type:text", true);
  select(layer);
  App.emit("ui:focus-text", {});
  const area = body.querySelector("textarea")!;
  await vi.waitFor(() =>
    expect([document.activeElement, area.selectionEnd]).toEqual([area, "Nhập văn bản".length]),
  );
  area.blur();
});

test("without a layer the composition is summed up; an undo that takes the layer away leads there", async () => {
  expect(body.textContent).toContain("1920 × 1080");
  App.edit("Thêm", () => add("solid"));
  // The layer is added inside an open edit, so the panel postpones its rebuild to a microtask.
  await Promise.resolve();
  expect(titles()).toContain("Màu nền");
  App.History.undo();
  expect(titles()).toEqual(["Bố cục"]);
});
