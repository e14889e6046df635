/**
 * These functions find the layer or composition to which an expression refers by a name or number. This happens when
 * the user enters the text. From then on, the expression stores the ids (`LayerExpression.layers`), because another
 * layer may get the same name or number.
 */

import { App } from "../../../../core/app";
import type { CompData, Layer } from "../../../../core/records";
import { findNamed, isSameName } from "../../../../core/text";
import { Project } from "../../../../model/project/api";

export const layerByNameOrNumber = (
  layers: readonly Layer[],
  nameOrNumber: string | number,
): Layer | undefined =>
  typeof nameOrNumber === "number" ? layers[Math.round(nameOrNumber) - 1] : findNamed(layers, nameOrNumber);

/**
 * Finds an amplitude layer, which stores the loudness of a sound as an animated value. Without `nameOrNumber`, returns
 * the first one among `layers`. A layer that is searched by its name may also be in another composition.
 */
export function amplitudeByNameOrNumber(
  layers: readonly Layer[],
  nameOrNumber?: string | number,
): Layer | undefined {
  if (nameOrNumber === undefined) return layers.find((layer) => App.Amplitude?.isAmplitude(layer));
  const found = layerByNameOrNumber(layers, nameOrNumber);
  if (found || typeof nameOrNumber === "number") return found;
  return App.Amplitude?.list(true).find(({ name }) => isSameName(name, nameOrNumber))?.layer;
}

export const compByName = (name: string): CompData | undefined =>
  Project.allComps().find(({ comp }) => isSameName(comp.name, name));
