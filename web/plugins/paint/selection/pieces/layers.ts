import { App } from "../../../../core/app";
import { cropOf, penOf } from "../../../../core/bitmap";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { onlyIfWhole } from "../../../../engine/whole-picture";
import { Draw } from "../../../../layers/drawing/api";
import { toDrawing } from "../../../../layers/drawing/convert";
import { enlargePicture } from "../../../../layers/drawing/vector";
import { History } from "../../../../model/history/api";
import { isFilm } from "../../../../model/layer";
import { UI } from "../../../../ui/api";
import {
  type PixelClipboard,
  type PixelExtraction,
  PixelSel,
  type PixelSelApi,
  type SelectedPart,
} from "../../selection-api";
import { pixelsOf } from "../source";
import { select } from "../state";
import { step } from "../steps";
import { dividedPieces, extract, selectedPart } from "./extract";
import { addToComp, isFromOpenComp, toClipboardPiece } from "./piece";

let clipboard: PixelClipboard | null = null;

function setClip(copiedPixels: PixelClipboard): void {
  clipboard = copiedPixels;
  App.clipKind = "pixels";
}

const warn = (text: string) => UI.toast(text, "warn");

/**
 * Whether the layer is locked or can't be seen now, so that its pixels can't be removed. Tells the user why. `action`:
 * what the user wants to do, for the message about a hidden layer.
 */
function isProtected(layer: Layer, action: string): boolean {
  if (layer.locked) warn("Lớp đang bị khóa");
  else if (layer.visible === false) warn(`Lớp đang ẩn — bật con mắt để ${action}`);
  else if (!Renderer.isActive(layer, App.state.time)) warn(`Lớp "${layer.name}" không hiện tại đầu phát`);
  else return false;
  return true;
}

/**
 * Removes the selected pixels from the layer. A photo is converted into a drawing for this, with the same position
 * and size.
 */
function removePixels(part: SelectedPart, label: string): void {
  const { bx, by, bw, bh } = part;
  const layer = PixelSel.layer()!;
  if (layer.type === "image") {
    const size = PixelSel.get()!;
    const canvas = cropOf(pixelsOf(part.layer, size)!);
    for (const { x, y, after } of dividedPieces(canvas, part, false)) {
      penOf(canvas).putImageData(after, x, y);
    }
    App.edit(label, () => {
      enlargePicture(layer, size, App.state.time);
      toDrawing(layer, canvas, [0, 0, canvas.width, canvas.height]);
    });
    Draw.pixelsChanged(layer);
    return;
  }
  const edit = Draw.begin(layer, { late: true });
  const box = { x0: bx, y0: by, x1: bx + bw, y1: by + bh };
  edit.erase = true;
  Draw.paint(edit, box, dividedPieces(edit.canvas, part, false));
  Draw.end(edit, label);
  Renderer.request();
}

/**
 * Removes the selected pixels from their layer. If `copiedPixels` is given, they become a new layer. Everything
 * is one undo step.
 */
function cutOut(part: SelectedPart, copiedPixels: PixelClipboard | null): Layer | null {
  const label = copiedPixels ? "Cắt vùng chọn sang lớp mới" : "Xóa điểm ảnh trong vùng chọn";
  const { name, type } = PixelSel.layer()!;
  const lastStep = History.undoStack.at(-1);
  removePixels(part, label);
  const createdLayer = copiedPixels && App.edit(label, () => addToComp(copiedPixels));
  History.mergeTop(lastStep, label);
  if (type === "image") {
    UI.toast(`Lớp ảnh "${name}" đã chuyển thành lớp vẽ để khoét vùng cắt (Ctrl+Z để hoàn tác)`);
  }
  return createdLayer;
}

function separate(extraction: PixelExtraction, copiedPixels: PixelClipboard, cut: boolean): Layer | null {
  const film = isFilm(extraction.layer);
  if (cut && !film) return isProtected(extraction.layer, "cắt") ? null : cutOut(extraction, copiedPixels);
  if (cut) warn("Lớp video chỉ SAO CHÉP được (Ctrl+J / Ctrl+C), không cắt được — đã tạo bản sao");
  return App.edit("Sao chép vùng chọn sang lớp mới", () => addToComp(copiedPixels));
}

/** Copies, cuts and pastes selected pixels as layers. */
export const pieces = {
  clipboard: () => clipboard,

  toLayer(cut, toClipboard = false) {
    if (!PixelSel.has()) {
      warn("Chưa có vùng chọn");
      return null;
    }
    return onlyIfWhole(() => {
      const extraction = extract();
      if (!extraction) return null;
      const copiedPixels = toClipboardPiece(extraction);
      // Fill the clipboard before the pixels are cut out of their layer. If cutting fails, for example because the
      // layer is locked, the user can still paste the pixels.
      if (toClipboard) setClip(copiedPixels);
      return step("Vùng chọn", () => {
        const createdLayer = separate(extraction, copiedPixels, cut);
        if (createdLayer) select(null);
        return createdLayer;
      });
    });
  },

  clearPixels() {
    const isCleared = onlyIfWhole(() => {
      const part = selectedPart();
      if (!part) return false;
      const { layer } = part;
      if (isFilm(layer)) warn("Không xóa điểm ảnh trên lớp video được");
      else if (!isProtected(layer, "xóa điểm ảnh")) {
        cutOut(part, null);
        return true;
      }
      return false;
    });
    return isCleared ?? false;
  },

  copy() {
    const extraction = onlyIfWhole(() => {
      const copied = extract();
      if (copied) setClip(toClipboardPiece(copied));
      return copied;
    });
    if (!extraction) return false;
    const { bw, bh } = extraction;
    UI.toast(`Đã sao chép vùng chọn (${bw}×${bh} px) — Ctrl+V để dán thành lớp mới`);
    return true;
  },

  cut: () => PixelSel.toLayer(true, true),

  paste() {
    const copiedPixels = clipboard;
    if (!copiedPixels) return null;
    const { start, dur } = copiedPixels.piece;
    const { time } = App.state;
    const stays = isFromOpenComp(copiedPixels) && time >= start && time < start + dur;
    return onlyIfWhole(() =>
      App.edit("Dán vùng chọn thành lớp mới", () => addToComp(copiedPixels, stays ? 0 : time - start)),
    );
  },
} satisfies Partial<PixelSelApi>;
