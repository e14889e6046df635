import { App } from "../../../core/app";
import { pictureName } from "../../../core/formats";
import type { Layer } from "../../../core/records";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { openableComp } from "../../../model/project/nesting";
import { requiredLayerIds } from "../../../model/refs";
import type { CharLibApi, SaveSource } from "../library-api";

const PERSON = "Nhân vật";
const SKELETON_NAME = "Bộ xương";

export const isSkeleton = (layer: Pick<Layer, "type">): boolean => Boolean(App.Skeleton?.isSkeleton(layer));

/**
 * Returns the layers together with all others that they need, such as their parents, mattes, paths and IK targets, in
 * the order of the composition.
 */
function withNeededLayers(layers: readonly Layer[], all: readonly Layer[] = App.project.layers): Layer[] {
  const known = new Map(all.map((layer) => [layer.id, layer]));
  const gathered = new Set(layers);
  for (const layer of gathered) {
    for (const id of requiredLayerIds(layer)) {
      const found = known.get(id);
      if (found) gathered.add(found);
    }
  }
  return all.filter((layer) => gathered.has(layer));
}

function skeletonSource(selected: readonly Layer[]): SaveSource | null {
  const together = Project.withCompanions(selected);
  const skeletons = together.filter(isSkeleton);
  if (!skeletons.length) return null;
  const [only] = selected;
  const own = skeletons[0]!.name;
  const figure = own.startsWith(SKELETON_NAME) ? PERSON : own;
  const name = selected.length === 1 && !isSkeleton(only!) ? only!.name : figure;
  return { kind: "layers", layers: withNeededLayers(together), name, skel: true };
}

/**
 * Returns the selected character as something that can be saved in the library. With an empty selection, returns the
 * only character of the composition.
 */
function characterSource(selected: readonly Layer[]): SaveSource | null {
  const { CharRig } = App;
  const character = CharRig?.findChar();
  if (!character) return null;
  // `character.cl` is the layer that shows the character's composition, if the character has one of its own.
  if (character.cl)
    return {
      kind: "comp",
      compId: character.compId,
      cl: character.cl,
      name: character.cl.name,
      ch: character,
    };
  const { comp, layers } = App.project;
  const root = character.root as Layer;
  const isOwn = (layer: Layer) => {
    const carrier = CharRig!.rootOfLayer(layer, layers);
    return carrier !== null && isPiece(carrier, root);
  };
  const own = layers.filter((layer) => layer.rig?.guide || isOwn(layer));
  if (selected.length && !selected.some((layer) => own.includes(layer))) return null;
  const name = root.name === "hong" ? comp.name : root.name;
  return { kind: "layers", layers: withNeededLayers(own), name, ch: character };
}

/** Returns the layers that are going to be saved in the user's library of characters and objects. */
export const layersOf = ({ kind, compId, layers }: SaveSource): Layer[] =>
  (kind === "comp" ? Project.getCompData(compId)?.layers : layers) ?? [];

export const choosing = {
  skelExpand: (layers, all) => Project.withCompanions(layers, all),

  source() {
    const selected = App.getSelectedLayers();
    const figure = skeletonSource(selected) ?? characterSource(selected);
    if (figure || !selected.length) return figure;
    const [only] = selected;
    const compId = selected.length === 1 ? openableComp(only) : null;
    if (compId && Project.getCompData(compId)) return { kind: "comp", compId, cl: only!, name: only!.name };
    const name = selected.length === 1 ? pictureName(only!.name) : App.project.comp.name;
    return { kind: "layers", layers: withNeededLayers(selected), name };
  },
} satisfies Partial<CharLibApi>;
