import { App } from "../../core/app";
import { UI } from "../../ui/api";
import { Draw, type DrawApi, type PaintEdit } from "./api";

const warnedEdits = new WeakSet<PaintEdit>();

function reasonFor({ layer }: PaintEdit): string {
  return Draw.needsFixedSize(layer)
    ? `Lớp vẽ "${layer.name}" đang bị kéo méo nên khung không nới ra được`
    : `Lớp vẽ "${layer.name}" đã rộng tới giới hạn ${Draw.MAX_SIDE} px`;
}

export const limits = {
  tellBeyond(edit, { x, y }, at) {
    const { width, height } = App.project.comp;
    const isInFrame = x >= 0 && y >= 0 && x <= width && y <= height;
    const { x0, y0, x1, y1 } = edit.room;
    const isInBitmap = at.x >= x0 && at.y >= y0 && at.x <= x1 && at.y <= y1;
    // Only warn if paint is lost. Erasing, or painting with alpha lock, never adds paint outside the drawing's bitmap.
    if (!isInFrame || isInBitmap || edit.erase || edit.layer.alphaLock || warnedEdits.has(edit)) return;
    warnedEdits.add(edit);
    UI.toast(`${reasonFor(edit)}: nét ở ngoài khung không hiện. Hãy vẽ phần đó lên một lớp mới.`, "warn");
  },
} satisfies Partial<DrawApi>;
