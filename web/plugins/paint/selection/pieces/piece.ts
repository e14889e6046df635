import { App } from "../../../../core/app";
import { type Bitmap, newBitmap, penOf, safeBitmap } from "../../../../core/bitmap";
import type { Keyframe, Layer, PropValue } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { pixelEffects } from "../../../../layers/drawing/api";
import { moved } from "../../../../layers/drawing/frame";
import { Anim } from "../../../../model/anim/api";
import { copyAnimation } from "../../../../model/anim/copying";
import { History } from "../../../../model/history/api";
import { newLayer, runsFilm } from "../../../../model/layer";
import { momentOf } from "../../../../model/moment";
import { Project } from "../../../../model/project/api";
import { attachAndMoveAlike } from "../../../../model/project/carriers";
import { growthOf } from "../../../../model/project/cut-comps";
import { rememberPlaces } from "../../../../model/project/leaving";
import { passRefsOn } from "../../../../model/refs";
import { Tracks } from "../../../../model/tracks/api";
import { rememberRowLinks } from "../../../../model/tracks/linked-rows";
import { type PixelClipboard, type PixelExtraction, PixelSel } from "../../selection-api";
import { sizeOf } from "../target";

/** When selected pixels are copied into a new layer, the new layer gets these properties of the original layer. */
const COPIED_PROPS = ["anchor", "pos", "scale", "rotation", "opacity"] as const;

function mirrored(canvas: Bitmap, { flipH, flipV }: Layer): Bitmap {
  if (!flipH && !flipV) return canvas;
  const { width, height } = canvas;
  const copy = safeBitmap(width, height);
  const pen = penOf(copy);
  pen.translate(flipH ? width : 0, flipV ? height : 0);
  pen.scale(flipH ? -1 : 1, flipV ? -1 : 1);
  pen.drawImage(canvas, 0, 0);
  return copy;
}

/**
 * Returns the start, duration and fades for a new layer that is created from selected pixels of `layer`. They are the
 * same as those of `layer`. If `layer` is a playing video, only the frame at the playhead was copied, so the new layer
 * begins at the playhead.
 *
 * If `layer` became shorter when its composition was cut, `uncut` contains its times before the cut. The new layer gets
 * a copy of `uncut`, so that moving the cut changes the length of both layers.
 */
function timingOfNewLayer(layer: Layer): Pick<Layer, "start" | "dur" | "fadeIn" | "fadeOut" | "uncut"> {
  const { start, dur, fadeIn, fadeOut } = layer;
  if (!runsFilm(layer)) return { start, dur, fadeIn, fadeOut, ...growthOf(layer) };
  const frame = util.timeOfFrame(1);
  const from = momentOf(layer, util.snapTime(App.state.time));
  return { start: from, dur: Math.max(frame, start + dur - from), fadeIn: 0, fadeOut, ...growthOf(layer) };
}

/**
 * `piece` is a new layer for selected pixels of another layer. Gives `piece` a bitmap with the other layer's size, so
 * that masks and deformations can be copied without conversion. (`bx`, `by`): place of the pixels. `_ok`: the layer's
 * runtime data (`rt`) are complete.
 */
function keepSize(piece: Layer, { layer, canvas, bx, by }: PixelExtraction): void {
  const { w, h } = sizeOf(layer);
  for (const side of ["flipH", "flipV"] as const) if (layer[side]) piece[side] = true;
  const fullBitmap = safeBitmap(w, h);
  penOf(fullBitmap).drawImage(canvas, bx, by);
  piece.data = { w, h };
  piece.rt = { canvas: fullBitmap, _ok: true };
}

/**
 * Reduces the bitmap of the new layer `piece` to the rectangle with the copied pixels. `bx` and `by` are the
 * rectangle's upper left corner, `bw` and `bh` its size.
 *
 * If the original layer is flipped, the new layer gets mirrored pixels and a mirrored anchor point, so that it
 * needn't be flipped.
 */
function crop(piece: Layer, { layer, canvas, bx, by, bw, bh }: PixelExtraction): void {
  const { w, h } = sizeOf(layer);
  const shiftToCentre = { x: w / 2 - bx - bw / 2, y: h / 2 - by - bh / 2 };
  const anchorFor = (anchor: PropValue): PropValue => {
    const [x, y, ...more] = moved(anchor, shiftToCentre) as number[];
    return [layer.flipH ? -x! : x!, layer.flipV ? -y! : y!, ...more];
  };
  piece.anchor = anchorFor(piece.anchor) as [number, number];
  for (const key of piece.keys.anchor as Keyframe[]) if (Array.isArray(key.v)) key.v = anchorFor(key.v);
  piece.data = { w: bw, h: bh };
  piece.rt = { canvas: mirrored(canvas, layer), _ok: true };
}

/** Creates a drawing that shows the copied pixels in their original place. */
function drawingWithPixels(extraction: PixelExtraction): Layer {
  const { layer } = extraction;
  // Give the drawing the id of the original layer for now. When the drawing is pasted, it gets its own id, and all
  // its references to the original layer then change to the new id.
  const piece = newLayer(layer.id, "drawing", `${layer.name} (vùng chọn)`, layer.pos);
  for (const prop of COPIED_PROPS) {
    (piece as unknown as Record<string, unknown>)[prop] = util.clone(layer[prop]);
    copyAnimation(layer, piece, prop);
  }
  attachAndMoveAlike(layer, piece);
  const effectsNeedingSize = pixelEffects.sorted().filter((effect) => effect.copy(layer, piece));
  if (effectsNeedingSize.length || layer.expr?.anchor?.on) keepSize(piece, extraction);
  else crop(piece, extraction);
  return Object.assign(piece, timingOfNewLayer(layer));
}

export const toClipboardPiece = (extraction: PixelExtraction): PixelClipboard => ({
  piece: drawingWithPixels(extraction),
  moveToOriginalPlace: rememberPlaces([extraction.layer])[0]!,
  linkRows: rememberRowLinks([extraction.layer]),
  row: extraction.layer.row,
  compId: App.project.comp.id,
  mark: App.project.mark,
});

/** Whether the composition from which the pixels were copied is open. */
export const isFromOpenComp = ({ compId, mark }: PixelClipboard): boolean =>
  mark === App.project.mark && compId === App.project.comp.id;

/**
 * Creates a layer from pixels on the clipboard. The pixels' original layer may refer to other layers, for example its
 * parent. `idInOpenComp` receives the id of such a layer, and returns null if the new layer can't refer to it.
 */
function layerFrom(copied: PixelClipboard, idInOpenComp: (id: string) => string | null): Layer {
  const { piece } = copied;
  // Copying a bitmap takes long. Unless the clipboard still needs the bitmap, the new layer takes it over.
  const isKept = PixelSel.clipboard() === copied;
  const emptyBitmap = { data: { w: 1, h: 1 }, rt: { canvas: newBitmap(1, 1), _ok: true } };
  const source = isKept ? piece : { ...piece, ...emptyBitmap };
  const layer = Project.copyLayers([source], { outside: { layer: idInOpenComp } })[0]!;
  if (!isKept) {
    layer.data = piece.data;
    layer.rt.canvas = piece.rt.canvas;
  }
  return layer;
}

/**
 * Removes the layer's track matte if the matte isn't visible when the layer begins. Otherwise the matte would hide
 * the layer completely.
 */
function dropEndedMatte(layer: Layer): void {
  const { comp, layers } = App.project;
  const matte = layer.matte && Renderer.matteSource(comp, layers, layer, layer.start);
  if (!matte || Renderer.isActive(matte, layer.start)) return;
  delete layer.matte;
  Tracks._setMeta(layer.row!, "matte", null);
}

/**
 * Adds a layer with the copied pixels to the open composition, directly above the row from which they were copied.
 * The layer begins `shift` seconds later than the original layer. Must be called inside `App.edit`.
 */
export function addToComp(copied: PixelClipboard, shift = 0): Layer {
  const isSameComp = isFromOpenComp(copied);
  const idInOpenComp = (id: string) => (isSameComp && App.getLayer(id) ? id : null);
  const layer = layerFrom(copied, idInOpenComp);
  layer.row = Tracks.newRowId();
  App.project.layers.splice(Project.insertIndex(), 0, layer);
  copied.moveToOriginalPlace(layer);
  copied.linkRows([layer], { isHome: isSameComp, isShifted: shift !== 0 });
  if (shift) Anim.shiftKeys(layer, shift);
  layer.start = util.snapTime(layer.start + shift);
  if (shift) dropEndedMatte(layer);
  // `copied.piece` has the id of the layer from which the pixels were copied. Lists that contain this layer, such as
  // the targets of an adjustment layer, get the new layer too.
  if (isSameComp) passRefsOn(new Map([[copied.piece.id, layer.id]]));
  if (isSameComp && copied.row && Tracks.rowById(copied.row)) Tracks.moveToNewRow([layer], copied.row);
  App.setSelection([layer.id]);
  History.announce({ structure: true });
  Renderer.request();
  return layer;
}
