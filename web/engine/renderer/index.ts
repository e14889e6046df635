import { App } from "../../core/app";
import type { CompData } from "../../core/records";
import { Renderer, type RendererApi } from "./api";
import { canvases } from "./canvases";
import { composing } from "./compose";
import { geometry } from "./geometry";
import { picking } from "./hit-test";
import { lacking } from "./lacks";
import { mattes } from "./mattes";
import { nesting } from "./nested";
import { scope } from "./scope";
import { layerDrawing } from "./stages";
import { states } from "./state";

const members: Omit<RendererApi, "cur"> = {
  ...scope,
  ...states,
  ...geometry,
  ...layerDrawing,
  ...lacking,
  ...canvases,
  ...mattes,
  ...composing,
  ...nesting,
  ...picking,
};
Object.assign(Renderer, members);

// One pointer for the whole program: the document holds it.
Object.defineProperty(Renderer, "cur", {
  get: (): CompData | null => App.project.evaluated,
  set: (data: CompData | null) => {
    App.project.evaluated = data;
  },
});
