/*
 * Registers the rectangle and the ellipse drawing tool. One helper builds both: it passes a shape
 * description to `Draw.shape` and adds the tool's name, shortcut and options to the result. The
 * description holds a `draw` function, which gets two opposite points and the colors, and
 * `equalSides` for constrained drags.
 */
import type { SchemaItem } from "../../../core/defs";
import { tools } from "../../../core/registry";
import { Draw } from "../../../layers/drawing/api";
import type { ShapeConfig } from "../../../layers/drawing/tool-kinds";

/** Options of the rectangle and the ellipse tool. The option `size` is shared with the brush. */
const options: SchemaItem[] = [
  {
    type: "range",
    key: "size",
    label: "Độ dày viền",
    min: 1,
    max: 300,
    step: 1,
    default: 12,
    suffix: " px",
  },
  { type: "checkbox", key: "shapeStroke", label: "Vẽ viền (màu chính)", default: true },
  { type: "checkbox", key: "shapeFill", label: "Tô màu (màu phụ)", default: false },
];

/** Returns the end point for a square or circle: the shape gets equal sides, in the direction of the drag. */
const equalSides: ShapeConfig["constrain"] = (x0, y0, x1, y1) => {
  // The longer side wins. A drag from (10, 10) to (40, -10) has the sides 30 and 20, so the end
  // point becomes (40, -20).
  const side = Math.max(Math.abs(x1 - x0), Math.abs(y1 - y0));
  return [x0 + (x1 < x0 ? -side : side), y0 + (y1 < y0 ? -side : side)];
};

function tool(
  id: string,
  label: string,
  shortcut: string,
  order: number,
  equalSidedName: string,
  shape: ShapeConfig,
) {
  // The spread comes first, so that the fields below win over fields of the same name.
  tools.add({
    ...Draw.shape(shape),
    id,
    label,
    icon: id,
    shortcut,
    group: "draw",
    order,
    options,
    hint: `Kéo để vẽ • Shift: ${equalSidedName} • Alt: từ tâm • Tô bằng màu phụ`,
  });
}

tool("rect", "Hình chữ nhật", "Alt+Shift+R", 33, "hình vuông", {
  label: "Hình chữ nhật",
  centered: true,
  constrain: equalSides,
  draw(ctx, x0, y0, x1, y1, { color, bg, fill, stroke }) {
    // A drag may go in any direction: from (30, 5) to (10, 25) gives the corner (10, 5) and the
    // size 20 by 20.
    const box = [Math.min(x0, x1), Math.min(y0, y1), Math.abs(x1 - x0), Math.abs(y1 - y0)] as const;
    ctx.fillStyle = bg;
    ctx.strokeStyle = color;
    // The outline is centered on the edge, so a fill drawn after it would cover its inner half.
    if (fill) ctx.fillRect(...box);
    if (stroke) ctx.strokeRect(...box);
  },
});

tool("ellipse", "Hình elip / tròn", "O", 34, "hình tròn", {
  label: "Hình elip",
  centered: true,
  constrain: equalSides,
  draw(ctx, x0, y0, x1, y1, { color, bg, fill, stroke }) {
    // The lower limit of 0.5 keeps an ellipse without width or height one pixel thick.
    const radius = (a: number, b: number) => Math.max(0.5, Math.abs(b - a) / 2);
    ctx.beginPath();
    ctx.ellipse((x0 + x1) / 2, (y0 + y1) / 2, radius(x0, x1), radius(y0, y1), 0, 0, Math.PI * 2);
    ctx.fillStyle = bg;
    ctx.strokeStyle = color;
    if (fill) ctx.fill();
    if (stroke) ctx.stroke();
  },
});
