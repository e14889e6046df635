import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { pieceAt } from "../../../../model/pieces";
import { compIn } from "../../../../model/project/within";
import type { CharHandle } from "../../auto-rig-api";
import type { MotionTarget } from "../../own-motions-api";
import { isSkeleton } from "../saved/state";

/**
 * Returns the selected character (`ch`). If the character is moved by a skeleton, returns the skeleton's layer (`s`)
 * instead. `cl` is then the layer that shows the composition with the skeleton.
 */
function characterTarget(): MotionTarget | null {
  const found = App.CharRig?.findChar();
  if (!found) return null;
  const character = App.CharRig!.moverOf(found);
  if (!character.skel) return { kind: "char", ch: character };
  return { kind: "skel", s: character.skel, compId: character.compId, cl: character.cl ?? undefined };
}

function targetIn(layer: Layer): MotionTarget | null {
  const inCharacter = App.CharRig?.rootOfLayer(layer, App.project.layers);
  const [mover] = inCharacter ? [] : (App.Skeleton?.skeletonsOf(layer) ?? []);
  if (mover) return { kind: "skel", s: pieceAt(mover, App.state.time) };
  const data = compIn(layer);
  const character = data?.layers.some(({ rig }) => rig?.root) ? characterTarget() : null;
  const skeleton = data?.layers.find(isSkeleton);
  return character ?? (skeleton ? { kind: "skel", s: skeleton, compId: data!.comp.id, cl: layer } : null);
}

/**
 * Returns the character or skeleton to which a ready-made motion is applied: the selected one. If none is selected,
 * this is the first visible skeleton.
 */
export function builtinTarget(): MotionTarget | null {
  for (const layer of App.getSelectedLayers()) {
    const found = targetIn(pieceAt(layer, App.state.time));
    if (found) return found;
  }
  const character = characterTarget();
  if (character) return character;
  const skeleton = App.Skeleton?.activeSkel();
  return skeleton ? { kind: "skel", s: skeleton } : null;
}

/**
 * Motions can only be applied to characters with body parts. For a skeleton layer (`s`), returns a character whose
 * body parts are the skeleton's bones.
 *
 * `cl` is the layer that shows the skeleton's composition.
 */
export function asCharacter(target: MotionTarget): CharHandle {
  if (target.kind === "char") return target.ch;
  const { s: skeleton, compId, cl = null } = target;
  const handle = App.CharRig!.withComp(compId, () => App.Skeleton!.proxyChar(skeleton));
  return { ...handle, compId: compId ?? handle.compId, cl };
}
