/*
 * Draws on a canvas what the import script built in the fake After Effects, so that the result can
 * be compared as a picture. openPackage decodes the package's images, runs the script and returns
 * drawComp. That goes through a composition from the bottom layer to the top; a layer is painted
 * on a sheet of its own, cut by its masks and matte, and then laid on the target. Nested
 * compositions come back to drawComp with their own time.
 */
import type { AEBuildResult } from "../../after-effects-api";
import { type Comp, type Layer, runInAfterEffects } from "./test-kit";
import type { Group, PathShape, Property } from "./test-properties";

type Ctx = CanvasRenderingContext2D;

/**
 * The value of a property at a time, always as a list: flat turns a single number such as a
 * rotation into a list of one.
 */
const numbers = (group: Group, match: string, t: number): number[] =>
  [(group.children.find((one) => one.matchName === match) as Property).at(t)].flat() as number[];
const css = ([r, g, b]: readonly number[]) => `rgb(${r! * 255} ${g! * 255} ${b! * 255})`;
const partsOf = (group: Group, match: string) =>
  group.children.filter((one) => one.matchName === match) as Group[];

/**
 * Tangents are relative to their vertex, so they are added to it. A closed path has one stretch
 * more, back to the start: three vertices give 0→1, 1→2 and 2→0, an open path only the first two.
 * At least one vertex is needed.
 */
function outline(path: PathShape): Path2D {
  const { vertices, inTangents, outTangents, closed } = path;
  const drawn = new Path2D();
  drawn.moveTo(vertices[0]![0]!, vertices[0]![1]!);
  for (let i = 1; i < vertices.length + (closed ? 1 : 0); i++) {
    const [from, to] = [i - 1, i % vertices.length];
    const [[px, py], [x, y]] = [vertices[from]!, vertices[to]!];
    const [[ox, oy], [ix, iy]] = [outTangents[from]!, inTangents[to]!];
    drawn.bezierCurveTo(px! + ox!, py! + oy!, x! + ix!, y! + iy!, x!, y!);
  }
  if (closed) drawn.closePath();
  return drawn;
}

/**
 * Draws the fills and then the strokes over them, whatever their order in the group. Trims,
 * dashes, caps and joins are not read.
 */
function drawGroup(ctx: Ctx, group: Group, t: number): void {
  const [contents, place] = group.children as Group[];
  const [[ax, ay], [px, py], [sx, sy], [turn], [opacity]] = [
    "ADBE Vector Anchor",
    "ADBE Vector Position",
    "ADBE Vector Scale",
    "ADBE Vector Rotation",
    "ADBE Vector Group Opacity",
  ].map((match) => numbers(place!, match, t));
  const shape = new Path2D();
  for (const path of partsOf(contents!, "ADBE Vector Shape - Group"))
    shape.addPath(outline((path.children[0] as Property).at(t) as PathShape));
  ctx.save();
  // Canvas steps work on points from the last to the first: the anchor is moved to the origin,
  // then scaled, turned and put at the position. Scale and opacity are percentages.
  ctx.translate(px!, py!);
  ctx.rotate((turn! * Math.PI) / 180);
  ctx.scale(sx! / 100, sy! / 100);
  ctx.translate(-ax!, -ay!);
  ctx.globalAlpha *= opacity! / 100;
  for (const fill of partsOf(contents!, "ADBE Vector Graphic - Fill")) {
    ctx.fillStyle = css(numbers(fill, "ADBE Vector Fill Color", t));
    ctx.fill(shape);
  }
  for (const stroke of partsOf(contents!, "ADBE Vector Graphic - Stroke")) {
    ctx.strokeStyle = css(numbers(stroke, "ADBE Vector Stroke Color", t));
    ctx.lineWidth = numbers(stroke, "ADBE Vector Stroke Width", t)[0]!;
    ctx.stroke(shape);
  }
  ctx.restore();
}

/**
 * In the order that the canvas method transform takes its arguments.
 */
type Place = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/** Draws an opaque area where the masks leave the layer visible. Each mask is combined with the ones before it. */
function drawStencil(ctx: Ctx, masks: Group, place: Place, t: number): void {
  const { width, height } = ctx.canvas;
  for (const [i, mask] of (masks.children as Group[]).entries()) {
    const one = new OffscreenCanvas(width, height).getContext("2d")!;
    one.transform(...place);
    one.fill(outline((mask.children[0] as Property).at(t) as PathShape));
    one.resetTransform();
    // With "xor" a full rectangle turns the mask round: what was filled is emptied and the rest is
    // filled. The transform is reset first so that the rectangle covers the whole canvas.
    one.globalCompositeOperation = "xor";
    if (mask.inverted) one.fillRect(0, 0, width, height);
    const [, , subtract, intersect] = [0, 1, 2, 3].map((mode) => mask.maskMode === mode);
    // A first mask that subtracts needs something to cut from, so everything is visible before it.
    // A first one that intersects is simply drawn, since meeting an empty canvas would leave
    // nothing.
    if (subtract && !i) ctx.fillRect(0, 0, width, height);
    if (subtract) ctx.globalCompositeOperation = "destination-out";
    else ctx.globalCompositeOperation = intersect && i ? "destination-in" : "source-over";
    ctx.globalAlpha = numbers(mask, "ADBE Mask Opacity", t)[0]! / 100;
    ctx.drawImage(one.canvas, 0, 0);
  }
}

/** Multiplies the alpha of each pixel by its brightness, as luma mattes do. */
function brightness(picture: OffscreenCanvas): void {
  const ctx = picture.getContext("2d")!;
  const image = ctx.getImageData(0, 0, picture.width, picture.height);
  const { data } = image;
  // Four bytes for each pixel, alpha last. White keeps its alpha, black loses it, and opaque pure
  // green goes from 255 to about 182.
  for (let i = 0; i < data.length; i += 4)
    data[i + 3]! *= (0.2126 * data[i]! + 0.7152 * data[i + 1]! + 0.0722 * data[i + 2]!) / 255;
  ctx.putImageData(image, 0, 0);
}

/**
 * Runs the import script of an exported package on the package's own files. Returns functions that draw the result as
 * After Effects would.
 */
export async function openPackage({ jsx, files, folder }: AEBuildResult) {
  // The keys are the full paths the fake After Effects is given below, because a layer's
  // source.file is looked up here when it is drawn. Only PNG files are decoded.
  const pictures = new Map<string, ImageBitmap>();
  for (const { path, blob } of files)
    if (path.endsWith(".png")) pictures.set(`/home/${folder}/${path}`, await createImageBitmap(blob!));
  const film = runInAfterEffects(jsx, {
    files: files.map(({ path }) => `/home/${folder}/${path}`),
    script: `/home/${folder}/import.jsx`,
    sizes: Object.fromEntries(
      [...pictures].map(([path, { width, height }]) => [path.split("/").at(-1)!, [width, height]]),
    ),
  });

  function drawContent(ctx: Ctx, layer: Layer, t: number): void {
    const { source, width, height } = layer;
    if (layer.kind === "shape") {
      const root = layer.property("ADBE Root Vectors Group") as Group;
      // The first group lies on top, so it has to be painted last.
      for (const group of root.children.toReversed()) if (group.enabled) drawGroup(ctx, group as Group, t);
    } else if (source.comp) {
      drawComp(ctx, source.comp, t - layer.startTime);
    } else if (source.color) {
      ctx.fillStyle = css(source.color);
      ctx.fillRect(0, 0, width, height);
    } else if (source.file) {
      // The small addition keeps rounding from showing the frame before: 6.9999999 counts as 7,
      // and the name ending in 00000 becomes 00007.
      const frame = source.fps ? Math.floor((t - layer.startTime) * source.fps + 0.01) : 0;
      const path = source.fps ? source.file.replace("00000", String(frame).padStart(5, "0")) : source.file;
      ctx.drawImage(pictures.get(path)!, 0, 0);
    }
  }

  // A layer is on at its in point and off at its out point, so two that follow each other never
  // show together. The margin takes up rounding in the times.
  const isOn = (layer: Layer, t: number) => t >= layer.inPoint - 1e-6 && t < layer.outPoint - 1e-6;

  // Cutting with "destination-in" or "destination-out" affects the whole canvas. On a sheet of its
  // own it cannot erase the layers already painted below.
  function drawSeparately({ canvas }: Ctx, draw: (sheet: Ctx) => void): OffscreenCanvas {
    const sheet = new OffscreenCanvas(canvas.width, canvas.height);
    draw(sheet.getContext("2d") as unknown as Ctx);
    return sheet;
  }

  /** Draws a layer with its transform, masks and opacity. */
  function drawLayer(ctx: Ctx, layer: Layer, t: number): void {
    // Where the origin and the two unit points land gives the whole matrix, parents included. If
    // they land on (50, 40), (52, 40) and (50, 42), the place is [2, 0, 0, 2, 50, 40].
    const [[ox, oy], [ax, ay], [bx, by]] = (
      [
        [0, 0],
        [1, 0],
        [0, 1],
      ] as const
    ).map((point) => layer.toComp(t, point));
    const place = [ax! - ox!, ay! - oy!, bx! - ox!, by! - oy!, ox!, oy!] as const;
    const masks = layer.parts[1] as Group;
    const picture = drawSeparately(ctx, (sheet) => {
      sheet.transform(...place);
      drawContent(sheet, layer, t);
      // Without masks the layer stays whole; an empty stencil would erase it.
      if (!masks.children.length) return;
      const through = drawSeparately(ctx, (stencil) => drawStencil(stencil, masks, place, t));
      // The stencil has the layer's place in it already and must not be transformed twice.
      sheet.resetTransform();
      sheet.globalCompositeOperation = "destination-in";
      sheet.drawImage(through, 0, 0);
    });
    ctx.save();
    ctx.globalAlpha *= layer.at("ADBE Opacity", t)[0]! / 100;
    ctx.drawImage(picture, 0, 0);
    ctx.restore();
  }

  function drawMatted(ctx: Ctx, layer: Layer, source: Layer, t: number): void {
    // The source is drawn with its masks and opacity even if its eye is off. Outside its time the
    // sheet stays empty, which hides the layer, or shows it whole if the matte is inverted.
    const through = drawSeparately(ctx, (sheet) => isOn(source, t) && drawLayer(sheet, source, t));
    const [, inverted, luma, lumaInverted] = [1, 2, 3, 4].map((type) => layer.trackMatteType === type);
    if (luma || lumaInverted) brightness(through);
    const picture = drawSeparately(ctx, (sheet) => {
      drawLayer(sheet, layer, t);
      sheet.globalCompositeOperation = inverted || lumaInverted ? "destination-out" : "destination-in";
      sheet.drawImage(through, 0, 0);
    });
    ctx.drawImage(picture, 0, 0);
  }

  function drawComp(ctx: Ctx, comp: Comp, t: number): void {
    // Outside its duration a composition draws nothing, which matters for nested ones whose layer
    // lasts longer than they do.
    if (t < -1e-6 || t >= comp.duration) return;
    for (const layer of comp.all.toReversed()) {
      if (!layer.enabled || !isOn(layer, t)) continue;
      if (layer.trackMatteLayer) drawMatted(ctx, layer, layer.trackMatteLayer, t);
      else drawLayer(ctx, layer, t);
    }
  }

  return { film, drawComp };
}
