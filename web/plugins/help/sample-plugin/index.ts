/**
 * A plugin to begin with: a tool, a layer type, a command with its place in a menu, and a panel. All of it goes through
 * the application object that `init` is given, as in a script from outside; only for the notes a copy is
 * kept that also a crash leaves. Deleting this file removes everything.
 */
import { App, type AppObject } from "../../../core/app";
import { keepCopy } from "../../../core/kept";
import type { LayerData } from "../../../core/records";

interface CounterData extends LayerData {
  size: number;
  color: string;
  prefix: string;
}

/** Corners of the star on a radius of 1: the first points straight up, inner ones lie between the tips. */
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
    // Draws between the press and the pointer, and keeps the result as one undo step.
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
      layer.data = { size: 120, color: "#ffe066", prefix: "" } satisfies CounterData;
    },
    getSize(layer) {
      const { size, prefix } = layer.data as CounterData;
      // A long prefix is drawn beyond the frame: bent and masked layers have to know how far.
      return { w: 4 * size, h: 1.4 * size, bleed: (prefix.length * size) / 2 };
    },
    // Depends on nothing but the layer and the time: preview, export and nested compositions show the same.
    draw(ctx, layer, time) {
      const { size, color, prefix } = layer.data as CounterData;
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

/** The browser may forbid its store; then the notes last as long as the page. */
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
    // The browser itself brings them to the disk only after a while.
    keepCopy(NOTES, text);
  } catch {
    // Nothing to be done: see above.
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
        // Alt with a letter runs commands in other fields, before they see the key.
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
