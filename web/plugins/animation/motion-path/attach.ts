/*
 * Connects clips with a path, takes them off it again and proposes paths to follow. Both edits
 * treat a cut clip as one: they take it once from the given layers, change its pieces together in
 * one `App.edit`, request a new frame and return the number of clips, or 0 without an edit if none
 * qualifies. The link is stored in `layer.motion`, and the movement comes from keys of `PROGRESS`.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { eachClipOnce, isPiece, piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import type { MotionApi, PathRef } from "../motion-path-api";
import { PROGRESS } from "../motion-path-api";
import { leavePath } from "./carry";
import { DEFAULTS } from "./follow";

const pathsOf = (layer: Layer) => App.Masks?.editables(layer) ?? [];

/** Lets all parts of a cut clip follow the path, so that the clip moves along it from its start to its end. */
function followPath(clip: Layer, { layerId, pathId }: PathRef, keyframes: boolean): void {
  const pieces = piecesOf(clip);
  // Pieces share the span of the whole clip, so a cut doesn't restart the movement: a clip from 1
  // s to 5 s gets the keys 0 at 1 s and 100 at 5 s on each piece.
  const [start, end] = [pieces[0]!.start, Project.layerEnd(pieces.at(-1)!)];
  for (const layer of pieces) {
    // Must be read before the next line, which gives the layer a `motion` in any case.
    const isNew = !layer.motion && !Anim.hasKeys(layer, PROGRESS);
    // The order of the spreads matters: earlier settings such as `orient` survive a change of
    // path, while `src` and `on` are replaced.
    layer.motion = { ...DEFAULTS, ...layer.motion, src: { layerId, pathId }, on: true };
    if (!isNew || !keyframes) continue;
    Anim.setKey(layer, PROGRESS, start, 0);
    Anim.setKey(layer, PROGRESS, end, 100);
  }
}

/** Connects layers with the paths that they follow. */
export const attaching = {
  sources: (target) =>
    eachClipOnce(App.project.layers, target.start)
      .filter((layer) => !isPiece(layer, target))
      .flatMap((layer) =>
        pathsOf(layer).map((path) => ({
          layerId: layer.id,
          pathId: path.id,
          label: `${layer.name} › ${path.name}`,
        })),
      ),

  attach(targets, src, { keyframes = true } = {}) {
    const source = App.getLayer(src.layerId);
    // A clip can't follow its own path, so the source's clip is dropped, whichever of its pieces
    // is given.
    const clips = eachClipOnce(targets).filter((clip) => !source || !isPiece(clip, source));
    const ids = clips.map(({ id }) => id);
    if (!ids.length) return 0;
    // The edit rebuilds the properties panel, which then shows the section open.
    UI.collapse.set("sec:plugin:motion", false);
    App.edit("Gắn vào đường đi", () => {
      for (const id of ids) {
        const layer = App.getLayer(id);
        if (layer) followPath(layer, src, keyframes);
      }
    });
    Renderer.request();
    return ids.length;
  },

  detach(layers) {
    // A connection that is switched off (`on: false`) counts too.
    const attached = eachClipOnce(layers).filter((clip) => piecesOf(clip).some(({ motion }) => motion));
    if (!attached.length) return 0;
    App.edit("Gỡ khỏi đường đi", () => {
      for (const layer of attached.flatMap((clip) => piecesOf(clip))) leavePath(layer);
    });
    Renderer.request();
    return attached.length;
  },

  pickSource() {
    const selected = App.getSelectedLayers();
    if (selected.length < 2) return null;
    const edited = selected.find((layer) => App.Masks?.getActive(layer));
    // A layer whose path is active wins over an earlier selected one that merely has paths.
    const layer = edited ?? selected.find((one) => pathsOf(one).length);
    const path = layer && (App.Masks!.getActive(layer) ?? pathsOf(layer)[0]);
    return path ? { layerId: layer.id, pathId: path.id } : null;
  },
} satisfies Partial<MotionApi>;
