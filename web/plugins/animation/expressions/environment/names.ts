/**
 * Which layer or composition a name or number in an expression means. This rule applies when the user enters the text.
 * From then on, the expression stores the ids (`LayerExpression.layers`), because another layer may get the same name
 * or place.
 */

import { App } from "../../../../core/app";
import type { CompData, Layer } from "../../../../core/records";
import { findNamed, isSameName } from "../../../../core/text";
import { Project } from "../../../../model/project/api";

export const layerCalled = (layers: readonly Layer[], said: string | number): Layer | undefined =>
  typeof said === "number" ? layers[Math.round(said) - 1] : findNamed(layers, said);

/**
 * Finds an amplitude layer: a layer that stores the loudness of a sound as an animated value. Without `said`, returns
 * the first one among `layers`. A name may also lead to another composition.
 */
export function amplitudeCalled(layers: readonly Layer[], said?: string | number): Layer | undefined {
  if (said === undefined) return layers.find((layer) => App.Amplitude?.isAmplitude(layer));
  const found = layerCalled(layers, said);
  if (found || typeof said === "number") return found;
  return App.Amplitude?.list(true).find(({ name }) => isSameName(name, said))?.layer;
}

export const compCalled = (name: string): CompData | undefined =>
  Project.allComps().find(({ comp }) => isSameName(comp.name, name));
