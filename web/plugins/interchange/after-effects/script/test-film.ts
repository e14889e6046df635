import type { AEBuildResult } from "../../after-effects-api";
import { type Comp, type Layer, runInAfterEffects } from "./test-kit";
import type { Group, PathShape, Property } from "./test-properties";

type Ctx = CanvasRenderingContext2D;

const numbers = (group: Group, match: string, t: number): number[] =>
  [(group.children.find((one) => one.matchName === match) as Property).at(t)].flat() as number[];
const css = ([r, g, b]: readonly number[]) => `rgb(${r! * 255} ${g! * 255} ${b! * 255})`;
const partsOf = (group: Group, match: string) =>
  group.children.filter((one) => one.matchName === match) as Group[];

function outline(path: PathShape): Path2D {
  const { vertices, inTangents, outTangents, closed } = path;
  const drawn = new Path2D();
  for (const [i, [x, y]] of vertices.entries()) {
    if (!i) {
      drawn.moveTo(x!, y!);
      continue;
    }
    const [px, py] = vertices[i - 1]!;
    const [[ox, oy], [ix, iy]] = [outTangents[i - 1]!, inTangents[i]!];
    drawn.bezierCurveTo(px! + ox!, py! + oy!, x! + ix!, y! + iy!, x!, y!);
  }
  if (closed) drawn.closePath();
  return drawn;
}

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

/** The package as After Effects would show it: the script is run on the package's own files. */
export async function openPackage({ jsx, files, folder }: AEBuildResult) {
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
      for (const group of root.children.toReversed()) if (group.enabled) drawGroup(ctx, group as Group, t);
    } else if (source.comp) {
      drawComp(ctx, source.comp, t - layer.startTime);
    } else if (source.color) {
      ctx.fillStyle = css(source.color);
      ctx.fillRect(0, 0, width, height);
    } else if (source.file) {
      const frame = source.fps ? Math.floor((t - layer.startTime) * source.fps + 0.01) : 0;
      const path = source.fps ? source.file.replace("00000", String(frame).padStart(5, "0")) : source.file;
      ctx.drawImage(pictures.get(path)!, 0, 0);
    }
  }

  function drawComp(ctx: Ctx, comp: Comp, t: number): void {
    if (t < -1e-6 || t >= comp.duration) return;
    for (const layer of comp.all.toReversed()) {
      if (!layer.enabled || t < layer.inPoint - 1e-6 || t >= layer.outPoint - 1e-6) continue;
      const [[ox, oy], [ax, ay], [bx, by]] = (
        [
          [0, 0],
          [1, 0],
          [0, 1],
        ] as const
      ).map((point) => layer.toComp(t, point));
      ctx.save();
      ctx.transform(ax! - ox!, ay! - oy!, bx! - ox!, by! - oy!, ox!, oy!);
      ctx.globalAlpha *= layer.at("ADBE Opacity", t)[0]! / 100;
      drawContent(ctx, layer, t);
      ctx.restore();
    }
  }

  return { film, drawComp };
}
