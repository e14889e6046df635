import { App } from "../core/app";
import type { Composition } from "../core/records";
import { util } from "../core/util";
import { History } from "../model/history/api";
import { Project } from "../model/project/api";
import { Tracks } from "../model/tracks/api";
import { UI } from "../ui/api";
import { enterAnswers } from "../ui/dialog";
import "./api";
import { SIZE_PRESETS, type SizePreset } from "./size-presets";

type Settings = Pick<
  Composition,
  "name" | "width" | "height" | "fps" | "duration" | "bg" | "autoFit" | "ownSize"
>;

const FPS = [24, 25, 30, 60];
const NO_PRESET = ["", "— Chọn kích thước nhanh —"] as const;

/**
 * Settings that change when the user changes another one. For example, `autoFit` adapts the duration to the layers, and
 * is turned off when the user sets a duration.
 */
const CONSEQUENCES: Partial<Record<keyof Settings, Partial<Settings>>> = {
  width: { ownSize: true },
  height: { ownSize: true },
  duration: { autoFit: false },
};

const sizeOf = ({ width, height }: SizePreset): string => `${width}x${height}`;

function settingsForm(settings: Settings): HTMLElement {
  const pixels = { type: "number", min: 16, max: 7680, step: 10, decimals: 0 };
  const presets = SIZE_PRESETS.map((preset) => [sizeOf(preset), preset.label] as const);
  const choose = (value: string) => {
    const preset = SIZE_PRESETS.find((one) => sizeOf(one) === value);
    if (preset) Object.assign(settings, { width: preset.width, height: preset.height, ownSize: true });
    for (const field of fields) field.refresh();
    // The list of preset sizes (`fields[1]`) only fills in the width and height, and never shows a size as chosen.
    // `refresh` skips a list that has the focus, so reset the list here.
    (fields[1].input as HTMLSelectElement).value = "";
  };
  // Compositions from older files may have an unusual frame rate. The list offers it too, so that it can be kept.
  const ownRate = FPS.includes(settings.fps) ? undefined : settings.fps;
  const element = util.h("div", { style: { "--label-w": "120px" } });
  const fields = UI.buildSchema(
    element,
    [
      { type: "text", label: "Tên", key: "name" },
      {
        type: "select",
        label: "Kích thước nhanh",
        options: [NO_PRESET, ...presets],
        get: () => "",
        set: choose,
      },
      { ...pixels, label: "Rộng (px)", key: "width" },
      { ...pixels, label: "Cao (px)", key: "height" },
      {
        type: "select",
        label: "FPS",
        options: ownRate ? [["", String(ownRate)], ...FPS] : FPS,
        get: () => (settings.fps === ownRate ? "" : settings.fps),
        set: (value) => {
          settings.fps = Number(value || ownRate);
        },
      },
      {
        type: "number",
        label: "Thời lượng (giây)",
        key: "duration",
        min: 0.1,
        max: 3600,
        step: 0.5,
        decimals: 1,
      },
      { type: "checkbox", label: "Tự khớp thời lượng", key: "autoFit" },
      { type: "color", label: "Màu nền", key: "bg" },
    ],
    {
      get: (key) => settings[key as keyof Settings],
      set(key, value) {
        const consequences = CONSEQUENCES[key as keyof Settings];
        Object.assign(settings, { [key]: value, ...consequences });
        if (consequences) for (const field of fields) field.refresh();
      },
    },
  );
  return element;
}

/**
 * Tells the user if a lower frame rate has added rows to the timeline. Very short clips become longer at a lower
 * frame rate, and may no longer fit next to each other on one row.
 */
function reportAddedRows(added: number, fps: number): void {
  if (added <= 0) return;
  const step = History.undoStack.at(-1);
  const message = `Ở ${fps} fps, các clip quá ngắn không còn đứng vừa một hàng: đã thêm ${added} hàng`;
  UI.toast(message, "warn", {
    label: "Hoàn tác",
    run() {
      if (History.undoStack.at(-1) === step) History.undo();
      else UI.toast("Đã có thao tác mới sau đó — bấm Ctrl+Z để lùi lại từng bước", "warn");
    },
  });
}

/**
 * Shows the composition settings. The dialog edits a copy of the settings, and "Áp dụng" applies them as one undo
 * step.
 */
UI.compDialog = () => {
  const { name, width, height, fps, duration, bg, autoFit } = App.project.comp;
  const settings: Settings = { name, width, height, fps, duration, bg, autoFit: autoFit === true };
  const apply = () => {
    const rows = Tracks.rows().length;
    App.edit("Cài đặt bố cục", () => {
      Project.setComp(settings);
      // Adapt the composition's duration to its layers. `inTx` makes this a part of the undo step that `App.edit`
      // creates.
      if (settings.autoFit) App.AutoFit?.apply({ inTx: true });
    });
    reportAddedRows(Tracks.rows().length - rows, App.project.comp.fps);
  };
  const dialog = UI.dialog({
    title: "Cài đặt bố cục",
    width: 420,
    content: settingsForm(settings),
    buttons: [
      { label: "Hủy" },
      {
        label: "Áp dụng",
        primary: true,
        run(close) {
          apply();
          close();
        },
      },
    ],
  });
  enterAnswers(dialog, dialog.body.querySelector("input")!);
};
