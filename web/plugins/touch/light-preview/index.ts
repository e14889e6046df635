/** Reduces the preview's resolution during playback and scrubbing, and watches the memory on touch devices. */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { TouchPerf } from "../light-preview-api";
import { levels, noteSeek, sharpen } from "./level";
import { memory } from "./memory";

// This must come before the loop below, because `TouchPerf` is empty until then and has no
// `LEVELS`.
Object.assign(TouchPerf, levels, memory);
Engine.proxyScale = () => TouchPerf.proxyScale();

for (const [i, { value, label }] of TouchPerf.LEVELS.entries()) {
  // The ids contain no dot from the number: "0.25" becomes `view.proxy.p25`, while "auto" stays as
  // it is.
  commands.add({
    id: `view.proxy.${value.replace("0.", "p")}`,
    label: `Xem trước nhẹ: ${label}`,
    category: "Xem",
    menu: i ? ["view", 70 + i] : ["view", 70, "line"],
    checked: () => TouchPerf.level() === value,
    run: () => TouchPerf.setLevel(value),
  });
}

/** Creates the list below the viewer in which the user chooses the preview's resolution. */
function selector(): HTMLSelectElement {
  const title =
    "Xem trước nhẹ: giảm độ nét khi PHÁT / TUA cho mượt (dừng lại là đủ nét; xuất video / PNG luôn đủ nét). " +
    "Tự động = theo cỡ khung hình; ½ / ¼ = cố định";
  const options = TouchPerf.LEVELS.map(({ value, label }) =>
    util.h("option", { value }, `Xem nhẹ: ${label}`),
  );
  const select = util.h(
    "select",
    { class: "f-input zsel", title, dataset: { role: "proxy-level" } },
    options,
  );
  const show = () => {
    select.value = TouchPerf.level();
  };
  select.addEventListener("change", () => {
    TouchPerf.setLevel(select.value);
    // A list that keeps the focus would react to later key presses by changing its value.
    select.blur();
  });
  // The level can also change through the commands or the settings, so the list reads it again
  // after each of these events.
  for (const event of ["proxy:changed", "ipad:changed", "ipad:settings"] as const) App.on(event, show);
  show();
  return select;
}

function mount(): void {
  const bar = document.querySelector(".viewer-bar");
  // Does nothing if the page has no viewer bar or the list is already there, so a second call adds
  // no second list.
  if (!bar || bar.querySelector('[data-role="proxy-level"]')) return;
  const fit = bar.querySelector(".zlabel")?.nextElementSibling;
  if (fit) fit.after(selector());
  else bar.append(selector());
}

const CHECK_INTERVAL_MS = 15_000;
const CHECK_AFTER_EDIT_MS = 1500;

plugins.add({
  id: "ipad-perf",
  name: "Hiệu năng iPad (xem trước nhẹ, bộ nhớ) — v1.11",
  description: "Proxy khi phát/tua, ước tính & giải phóng bộ nhớ.",
  init() {
    mount();
    let soon: ReturnType<typeof setTimeout> | undefined;
    App.on("time:seek", noteSeek);
    App.on("play:state", ({ playing }) => playing || sharpen());
    // Each change restarts the timer, so a series of quick edits leads to one check, 1.5 s after
    // the last of them.
    App.on("project:changed", () => {
      clearTimeout(soon);
      soon = setTimeout(TouchPerf.check, CHECK_AFTER_EDIT_MS);
    });
    // The setting only knows on and off. Comparing it with the current level first keeps a fixed
    // choice such as "0.5" from being replaced by "auto" when the setting is merely on.
    App.on("ipad:settings", ({ proxy }) => {
      const light = TouchPerf.level() !== "off";
      if (typeof proxy === "boolean" && proxy !== light) TouchPerf.setLevel(proxy ? "auto" : "off");
    });
    setInterval(() => TouchPerf.check(), CHECK_INTERVAL_MS);
    document.addEventListener("visibilitychange", () => {
      // With `false`, the undo history is kept, so the user can still undo after coming back to
      // the page.
      if (document.hidden && App.Touch?.on) TouchPerf.freeMemory(false);
    });
  },
});
