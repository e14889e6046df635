import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import type { MotionApi, PathRef } from "../motion-path-api";
import { PROGRESS } from "../motion-path-api";
import { leavePath } from "./carry";
import { DEFAULTS } from "./follow";

const pathsOf = (layer: Layer) => App.Masks?.editables(layer) ?? [];

function follow(layer: Layer, { layerId, pathId }: PathRef, keyframes: boolean): void {
  const isNew = !layer.motion && !Anim.hasKeys(layer, PROGRESS);
  layer.motion = { ...DEFAULTS, ...layer.motion, src: { layerId, pathId }, on: true };
  if (!isNew || !keyframes) return;
  Anim.setKey(layer, PROGRESS, layer.start, 0);
  Anim.setKey(layer, PROGRESS, layer.start + layer.dur, 100);
}

/** Connects layers with the paths that they follow. */
export const attaching = {
  sources: (target) =>
    App.project.layers
      .filter(({ id }) => id !== target.id)
      .flatMap((layer) =>
        pathsOf(layer).map((path) => ({
          layerId: layer.id,
          pathId: path.id,
          label: `${layer.name} › ${path.name}`,
        })),
      ),

  attach(targets, src, { keyframes = true } = {}) {
    const ids = targets.map(({ id }) => id).filter((id) => id !== src.layerId);
    if (!ids.length) return 0;
    // The edit rebuilds the properties panel, which then shows the section open.
    UI.collapse.set("sec:plugin:motion", false);
    App.edit("Gắn vào đường đi", () => {
      for (const id of ids) {
        const layer = App.getLayer(id);
        if (layer) follow(layer, src, keyframes);
      }
    });
    Renderer.request();
    return ids.length;
  },

  detach(layers) {
    const attached = layers.filter(({ motion }) => motion);
    if (!attached.length) return 0;
    App.edit("Gỡ khỏi đường đi", () => {
      for (const layer of attached) leavePath(layer);
    });
    Renderer.request();
    return attached.length;
  },

  pickSource() {
    const selected = App.getSelectedLayers();
    if (selected.length < 2) return null;
    const edited = selected.find((layer) => App.Masks?.getActive(layer));
    const layer = edited ?? selected.find((one) => pathsOf(one).length);
    const path = layer && (App.Masks!.getActive(layer) ?? pathsOf(layer)[0]);
    return path ? { layerId: layer.id, pathId: path.id } : null;
  },
} satisfies Partial<MotionApi>;
