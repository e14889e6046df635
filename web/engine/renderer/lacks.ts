import type { Lack } from "../../core/memory";
import { Renderer, type RendererApi } from "./api";

/** The worst one last. */
const DEGREES: readonly Lack[] = ["nothing", "detail", "part"];

const worse = (one: Lack, other: Lack): Lack => (DEGREES.indexOf(one) > DEGREES.indexOf(other) ? one : other);

/** What is missing so far of the picture being drawn. */
let missing: Lack = "nothing";

/** The picture is looked at while it is drawn again and again: it may be completed in the next frames. */
export const isPassing = (): boolean => Renderer.purpose === "show" || Renderer.purpose === "light";

/** Pictures that outlive their frame, although not all of them was there yet. */
export const lacking = {
  lacks(what: Lack): void {
    missing = worse(missing, what);
  },

  lackOf(draw: () => void): Lack {
    const around = missing;
    missing = "nothing";
    try {
      draw();
      return missing;
    } finally {
      // What is kept of a picture is a part of the one around it.
      missing = worse(around, missing);
    }
  },

  suffices(lack: Lack): boolean {
    const isEnough = lack === "nothing" || (lack === "detail" && isPassing());
    if (isEnough) Renderer.lacks(lack);
    return isEnough;
  },
} satisfies Partial<RendererApi>;
