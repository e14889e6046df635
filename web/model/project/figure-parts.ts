import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project } from "./api";

declare module "../../core/records" {
  interface Layer {
    /**
     * Whether the layer shows a part of a character. Characters aren't cropped at the edges of their composition,
     * because their arms and legs may reach beyond it.
     */
    figurePart?: boolean;
  }
}

export const isFigurePart = ({ figurePart }: Layer): boolean => figurePart === true;

/**
 * Whether the composition that is open in the editor contains nothing but a character. Only such compositions aren't
 * cropped at their edges when they are nested, which `isOpenFrame` checks.
 */
export const isCharacterOpen = (): boolean =>
  App.Renderer.isOpenFrame(Project.getCompData(App.project.openId)!);
