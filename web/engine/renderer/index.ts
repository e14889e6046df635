/*
 * Assembles the renderer: copies the methods of all its parts into the shared `Renderer` object,
 * through which the parts also call each other. It must therefore run before any of these methods
 * is used.
 */
import { App } from "../../core/app";
import type { CompData } from "../../core/records";
import { Renderer, type RendererApi } from "./api";
import { canvases } from "./canvases";
import { composing } from "./compose";
import { geometry } from "./geometry";
import { picking } from "./hit-test";
import { mattes } from "./mattes";
import { completeness } from "./missing";
import { nesting } from "./nested";
import { scope } from "./scope";
import { layerDrawing } from "./stages";
import { states } from "./state";

/**
 * `cur` is left out because `Object.assign` would copy a value, while it must stay a live link to
 * the project.
 */
const members: Omit<RendererApi, "cur"> = {
  ...scope,
  ...states,
  ...geometry,
  ...layerDrawing,
  ...completeness,
  ...canvases,
  ...mattes,
  ...composing,
  ...nesting,
  ...picking,
};
Object.assign(Renderer, members);

// `Renderer.cur` is an alias: the document stores which composition is being evaluated.
Object.defineProperty(Renderer, "cur", {
  get: (): CompData | null => App.project.evaluated,
  set: (data: CompData | null) => {
    App.project.evaluated = data;
  },
});
