import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project } from "./api";

declare module "../../core/records" {
  interface Layer {
    /**
     * Whether the layer contains parts of a character. Characters are visible outside the frame of their composition,
     * so this layer must be too.
     */
    figurePart?: boolean;
  }
}

export const isFigurePart = ({ figurePart }: Layer): boolean => figurePart === true;

/** Whether the open composition contains a character and nothing else. */
export const showsFigure = (): boolean => App.Renderer.isOpenFrame(Project.getCompData(App.project.openId)!);
