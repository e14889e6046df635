import { App } from "../core/app";
import { layerTypes } from "../core/registry";

const GUIDE = "#ff5a5a";

const numberOf = (name: string) => Number(/^Null (\d+)$/.exec(name)?.[1] ?? 0);

layerTypes.add({
  id: "null",
  label: "Null Object",
  commandLabel: "Null Object (lớp rỗng)",
  icon: "anchor",
  color: "#c0504d",
  creatable: true,
  paints: "nothing",
  solid: true,
  shortcut: "Ctrl+Alt+Shift+Y",
  properties: [{ type: "number", label: "Kích thước khung", key: "size", min: 10, max: 2000, step: 10 }],

  create(layer) {
    const others = App.project.layers.filter((one) => one.type === "null" && one !== layer);
    layer.name = `Null ${Math.max(0, ...others.map((one) => numberOf(one.name))) + 1}`;
    layer.data = { size: 100 };
  },

  getSize(layer) {
    const side = (layer.data.size as number) || 100;
    return { w: side, h: side };
  },

  paintsOnce: () => true,
  draw() {},

  drawGuide(ctx, _layer, _viewer, corners) {
    const [first, , third] = corners;
    const x = (first!.x + third!.x) / 2;
    const y = (first!.y + third!.y) / 2;
    ctx.save();
    ctx.lineWidth = 1.5;
    ctx.strokeStyle = GUIDE;
    ctx.setLineDash([5, 4]);
    ctx.beginPath();
    for (const corner of corners) ctx.lineTo(corner.x, corner.y);
    ctx.closePath();
    ctx.stroke();
    ctx.setLineDash([]);
    ctx.beginPath();
    ctx.moveTo(x - 5, y);
    ctx.lineTo(x + 5, y);
    ctx.moveTo(x, y - 5);
    ctx.lineTo(x, y + 5);
    ctx.stroke();
    ctx.restore();
  },
});
