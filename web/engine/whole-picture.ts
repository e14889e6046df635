import { type Bitmap, cropOf, IncompletePicture, requireMemory } from "../core/bitmap";
import { reasonOf } from "../core/reasons";
import type { Layer } from "../core/records";
import { History } from "../model/history/api";
import { UI } from "../ui/api";
import { Renderer } from "./renderer/api";
import { findIncompleteLayers } from "./renderer/missing";

function lossOf({ name }: Layer, error: unknown): IncompletePicture {
  if (error instanceof IncompletePicture) return error;
  return new IncompletePicture(
    error
      ? `Không vẽ được lớp "${name}": ${reasonOf(error)}`
      : `Hình của lớp "${name}" chưa tải xong — thử lại sau giây lát`,
  );
}

/**
 * Draws layers into a new bitmap that will replace them. Throws an `IncompletePicture` if a layer can't be drawn, or if
 * there is no memory. The viewer, in contrast, only leaves a gap for such a layer.
 */
export function wholePicture(
  width: number,
  height: number,
  draw: (ctx: CanvasRenderingContext2D) => void,
): Bitmap {
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(width, height, { read: true });
    requireMemory(ctx);
    for (const [layer, error] of findIncompleteLayers(() => draw(ctx), true)) throw lossOf(layer, error);
    return cropOf(ctx.canvas, 0, 0, width, height);
  });
}

/**
 * Tells the user that a new picture couldn't be made completely, and why. The old picture then remains. If `error` has
 * another reason, it is thrown again.
 */
export function tellIncomplete(error: unknown): void {
  if (!(error instanceof IncompletePicture)) throw error;
  UI.toast(error.message, "warn");
  Renderer.request();
}

/**
 * Runs an operation that replaces pictures by new ones. If a new one can't be made completely, takes back all that the
 * operation has changed, tells the user why, and returns null.
 */
export function onlyIfWhole<T>(replace: () => T): T | null {
  const since = History.undoStack.at(-1);
  const { redoStack } = History;
  try {
    return replace();
  } catch (error) {
    if (History.undoStack.at(-1) !== since) History.takeBack(since, redoStack);
    tellIncomplete(error);
    return null;
  }
}
