import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project } from "./api";

declare module "../../core/records" {
  interface Layer {
    /**
     * It was made out of parts of a figure, or has left the figure's composition. A figure is seen beyond the frame of its
     * composition, and so is the layer.
     */
    figurePart?: boolean;
  }
}

export const isFigurePart = ({ figurePart }: Layer): boolean => figurePart === true;

/** The open composition holds a figure and nothing else. */
export const showsFigure = (): boolean => App.Renderer.isOpenFrame(Project.getCompData(App.project.openId)!);
