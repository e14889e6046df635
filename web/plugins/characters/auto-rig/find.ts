import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { momentOf } from "../../../model/moment";
import { isPiece, pieceAt } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { openableComp } from "../../../model/project/nesting";
import { timeInside } from "../../../model/project/within";
import type { CharHandle, CharRigApi, PartName } from "../auto-rig-api";
import { chainOf } from "./chain";
import { naming } from "./names";

const rootsIn = (layers: readonly Layer[]): Layer[] => layers.filter(({ rig }) => rig?.root);

const rootOfLayer = (layer: Layer, layers: readonly Layer[]): Layer | null =>
  chainOf(layer, layers).find(({ rig }) => rig?.root) ?? null;

/**
 * Returns the layers of a character's body parts, by the names of the parts. `root` is the layer of the main body
 * part, which stores the ids of the others (`rig.parts`). Parts that are missing there but are attached to `root` are
 * found too.
 */
function partsOf(root: Layer, layers: readonly Layer[]): Record<string, Layer> {
  const parts: Record<string, Layer> = {};
  const byId = new Map(layers.map((layer) => [layer.id, layer]));
  for (const [part, id] of Object.entries(root.rig?.parts ?? {})) {
    const layer = byId.get(id);
    if (layer) parts[part] = layer;
  }
  for (const layer of layers) {
    const part: PartName | undefined = layer.rig?.part;
    if (part && !parts[part] && rootOfLayer(layer, layers) === root) parts[part] = layer;
  }
  return parts;
}

/**
 * Creates the object that describes a character to other code. `compLayer` is the layer that shows the character's
 * composition; null if this composition is open in the editor.
 *
 * If a body part was cut into several clips, the object contains the clip at the playhead.
 */
function characterHandle(compId: string, compLayer: Layer | null, root: Layer, layers: Layer[]): CharHandle {
  const t = localTime(compLayer);
  const all = Object.entries(partsOf(root, layers));
  const parts = Object.fromEntries(all.map(([part, layer]) => [part, pieceAt(layer, t, layers)]));
  const skeleton = root.rig?.skeleton ?? "real";
  return { compId, cl: compLayer, root: pieceAt(root, t, layers), layers, parts, skeleton };
}

/** Returns the first character in the composition that `layer` shows; null if there is none. */
function shownBy(layer: Layer): CharHandle | null {
  const data = Project.getCompData(openableComp(layer));
  const [root] = rootsIn(data?.layers ?? []);
  return data && root ? characterHandle(data.comp.id, layer, root, data.layers) : null;
}

/**
 * Converts the playhead to the time inside the composition that the layer shows. If the layer isn't shown at the
 * playhead, its nearest frame counts.
 */
function localTime(cl: Layer | null | undefined): number {
  if (!cl) return App.state.time;
  const comp = Project.getCompData(openableComp(cl))?.comp;
  const last = comp ? comp.duration - util.timeOfFrame(1, comp.fps) : Number.POSITIVE_INFINITY;
  return util.clamp(timeInside([cl], momentOf(cl)), 0, Math.max(0, last));
}

const withComp: CharRigApi["withComp"] = (compId, work) =>
  compId && Project.getCompData(compId) ? Project.withComp(compId, work) : work();

/** Returns the skeleton to which more than half of the body parts are attached. */
function skeletonOf({ compId, parts, cl }: CharHandle): Layer | null {
  const t = localTime(cl);
  return withComp(compId, () => {
    const layers = Object.values(parts).flatMap(({ id }) => App.getLayer(id) ?? []);
    const carriers = layers.map((layer) =>
      Renderer.carriersOf(layer, t).find((one) => App.Skeleton?.isSkeleton(one)),
    );
    const found = carriers.filter((one) => one !== undefined);
    return found.length > layers.length / 2 ? pieceAt(found[0]!, t) : null;
  });
}

export const finding = {
  isFigure: (layer) => Boolean(layer.rig?.root || App.Skeleton?.isSkeleton(layer)),

  rootsIn,
  rootOfLayer,
  localTime,

  withComp,

  findChar() {
    const { comp, layers } = App.project;
    const selected = App.getSelectedLayers();
    for (const layer of selected) {
      const shown = shownBy(pieceAt(layer, App.state.time));
      if (shown) return shown;
    }
    const attachedRoot = selected.map((layer) => rootOfLayer(layer, layers)).find(Boolean);
    const [first, ...others] = rootsIn(layers);
    const root = attachedRoot ?? (first && others.every((one) => isPiece(one, first)) ? first : undefined);
    return root ? characterHandle(comp.id, null, root, layers) : null;
  },

  moverOf(character) {
    const s = App.Skeleton ? skeletonOf(character) : null;
    if (!s) return character;
    const { compId, cl } = character;
    return { ...withComp(compId, () => App.Skeleton!.proxyChar(s)), compId, cl };
  },

  rigTarget() {
    const { comp, layers } = App.project;
    const selected = App.getSelectedLayers();
    const [only] = selected;
    const inner = selected.length === 1 ? Project.getCompData(openableComp(only!)) : null;
    if (inner) return { compId: inner.comp.id, cl: only!, layers: [...inner.layers], name: inner.comp.name };
    const target = { compId: comp.id, cl: null, name: comp.name };
    if (selected.length < 2) return { ...target, layers: [...layers] };
    const guides = layers.filter((layer) => !selected.includes(layer) && naming.parseName(layer.name).guide);
    return { ...target, layers: [...selected, ...guides] };
  },
} satisfies Partial<CharRigApi>;
