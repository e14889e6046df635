import { App } from "../core/app";
import type { LayerData } from "../core/records";
import { layerTypes } from "../core/registry";

interface SolidData extends LayerData {
  color: string;
  w: number;
  h: number;
}

layerTypes.add({
  id: "solid",
  label: "Màu nền",
  icon: "solid",
  color: "#9a7a4f",
  creatable: true,
  background: true,
  followsDuration: true,
  isOpaque: true,
  properties: [
    { type: "color", label: "Màu", key: "color" },
    { type: "number", label: "Rộng", key: "w", min: 1, max: 8000, step: 10 },
    { type: "number", label: "Cao", key: "h", min: 1, max: 8000, step: 10 },
  ],

  create(layer) {
    const { width: w, height: h } = App.project.comp;
    layer.name = "Màu nền";
    layer.data = { color: "#ffffff", w, h };
  },

  getSize(layer) {
    const { w, h } = layer.data as SolidData;
    return { w, h };
  },

  paintsOnce: () => true,
  isStill: () => true,

  draw(ctx, layer, _t, { w, h }) {
    ctx.fillStyle = (layer.data as SolidData).color;
    ctx.fillRect(-w / 2, -h / 2, w, h);
  },
});
