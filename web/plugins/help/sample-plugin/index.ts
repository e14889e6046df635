/**
 * An example plugin with a tool, a layer type, a menu command, and a panel for notes. Like a plugin outside the
 * program, it uses only the application object passed to `init`. The only exception is `keepCopy`, which protects the
 * notes if the program crashes. Deleting this file removes everything.
 */
import { App, type AppObject } from "../../../core/app";
import { keepCopy } from "../../../core/kept";
import type { Layer, LayerData } from "../../../core/records";

interface CounterData extends LayerData {
  size: number;
  color: string;
  prefix: string;
}

const NEW_COUNTER: CounterData = { size: 120, color: "#ffe066", prefix: "" };

/** Returns the settings of a counter. A damaged project file may lack some of them. */
function counterOf(layer: Layer): CounterData {
  const { size, color, prefix } = { ...NEW_COUNTER, ...layer.data } as CounterData;
  return { size: Number(size) || NEW_COUNTER.size, color, prefix: String(prefix) };
}

/**
 * Returns the corners of a star with radius 1. The first tip points upwards, and inner corners lie between the tips.
 */
export function starCorners(tips: number): { x: number; y: number }[] {
  return Array.from({ length: 2 * tips }, (_, i) => {
    const angle = -Math.PI / 2 + (i * Math.PI) / tips;
    const radius = i % 2 ? 0.45 : 1;
    return { x: Math.cos(angle) * radius, y: Math.sin(angle) * radius };
  });
}

function addStarTool(app: AppObject): void {
  const outline = starCorners(5).map(({ x, y }) => `${(12 + 11 * x).toFixed(1)} ${(13 + 11 * y).toFixed(1)}`);
  app.registerIcon("star-shape", `<path d="M${outline.join("L")}z"/>`);
  app.registerTool({
    // Draws a shape between the press and the pointer. The result is one undo step.
    ...app.Draw.shape({
      label: "Ngôi sao",
      radial: true,
      draw(ctx, x0, y0, x1, y1, { color, bg, fill, stroke }) {
        const radius = Math.hypot(x1 - x0, y1 - y0);
        ctx.beginPath();
        for (const { x, y } of starCorners(Number(app.state.toolOpts.starPoints) || 5)) {
          ctx.lineTo(x0 + x * radius, y0 + y * radius);
        }
        ctx.closePath();
        ctx.fillStyle = bg;
        ctx.strokeStyle = color;
        if (fill) ctx.fill();
        if (stroke) ctx.stroke();
      },
    }),
    id: "star",
    label: "Ngôi sao (plugin mẫu)",
    icon: "star-shape",
    shortcut: "Alt+Q",
    group: "draw",
    order: 37,
    hint: "Kéo để vẽ ngôi sao từ tâm • Shift: giữ thẳng đứng",
    options: [
      { type: "range", key: "size", label: "Độ dày viền", min: 1, max: 300, default: 12, suffix: " px" },
      { type: "range", key: "starPoints", label: "Số cánh", min: 3, max: 12, default: 5 },
      { type: "checkbox", key: "shapeFill", label: "Tô màu (màu phụ)", default: false },
    ],
  });
}

function addCounterLayer(app: AppObject): void {
  app.registerLayerType({
    id: "counter",
    label: "Đồng hồ đếm",
    icon: "text",
    color: "#5ba5a5",
    creatable: true,
    defaultDuration: 5,
    properties: [
      { type: "text", key: "prefix", label: "Tiền tố" },
      { type: "number", key: "size", label: "Cỡ chữ", min: 10, max: 600, step: 2 },
      { type: "color", key: "color", label: "Màu" },
    ],
    create(layer) {
      layer.name = "Đồng hồ đếm";
      layer.data = { ...NEW_COUNTER };
    },
    getSize(layer) {
      const { size, prefix } = counterOf(layer);
      // `bleed`: pixels by which a long prefix extends beyond the frame. Deformed and masked layers need this margin.
      return { w: 4 * size, h: 1.4 * size, bleed: (prefix.length * size) / 2 };
    },
    // The picture depends only on the layer and the time, so preview, export and nested compositions show the same.
    draw(ctx, layer, time) {
      const { size, color, prefix } = counterOf(layer);
      ctx.font = `bold ${size}px Arial`;
      ctx.textAlign = "center";
      ctx.textBaseline = "middle";
      ctx.fillStyle = color;
      ctx.fillText(`${prefix}${Math.max(0, time - layer.start).toFixed(1)} s`, 0, 0);
    },
  });
}

function addTitleCommand(app: AppObject): void {
  app.registerCommand({
    id: "sample.addTitle",
    label: "Thêm tiêu đề mẫu",
    shortcut: "Alt+Shift+T",
    category: "Plugin mẫu",
    run: () =>
      app.edit("Thêm tiêu đề mẫu", () => {
        const { width, height } = app.project.comp;
        const title = app.Project.addLayer("text", {
          text: "TIÊU ĐỀ VIDEO",
          size: Math.round(height / 8),
          pos: [width / 2, height * 0.18],
        });
        title.fadeIn = title.fadeOut = 0.5;
        (title.data as { strokeWidth?: number }).strokeWidth = 6;
      }),
  });
  app.registerMenuItem({ menu: "layer", command: "sample.addTitle", order: 15 });
}

const NOTES = "svl-notes";

/**
 * Returns the text that the user has written into the notes panel. Returns an empty text if the browser forbids
 * `localStorage`.
 */
function storedNotes(): string {
  try {
    return localStorage.getItem(NOTES) ?? "";
  } catch {
    return "";
  }
}

function storeNotes(text: string): void {
  try {
    localStorage.setItem(NOTES, text);
    // Browsers write `localStorage` to disk with a delay, so keep a second copy.
    keepCopy(NOTES, text);
  } catch {
    // Without `localStorage`, the notes can't be stored.
  }
}

function addNotesPanel(app: AppObject): void {
  app.registerPanel({
    id: "notes",
    title: "Ghi chú",
    dock: "right2",
    order: 50,
    create(body) {
      const area = app.util.h("textarea", {
        class: "f-input wide",
        style: { height: "100%", minHeight: "80px", resize: "none" },
        placeholder: "Ghi chú cho dự án...",
        "aria-label": "Ghi chú",
        // Lets the user type characters with Alt in this field. In other text fields, Alt with a letter runs a
        // command.
        "data-own-alt": true,
        oninput: () => storeNotes(area.value),
        onkeydown: (event: KeyboardEvent) => event.stopPropagation(),
      });
      area.value = storedNotes();
      body.append(area);
    },
  });
}

App.registerPlugin({
  id: "sample-plugin",
  name: "Plugin mẫu (ngôi sao, đồng hồ đếm, ghi chú)",
  description: "Ví dụ cách thêm công cụ, loại lớp, lệnh, panel và mục thuộc tính.",
  init(app) {
    addStarTool(app);
    addCounterLayer(app);
    addTitleCommand(app);
    addNotesPanel(app);
  },
});
