import { App } from "../../../../core/app";
import type { Layer, LayerSize } from "../../../../core/records";
import { util } from "../../../../core/util";
import { FrameStep } from "../../../../engine/frame-step/api";
import { CompletePictures } from "../../../../engine/frame-step/complete";
import { Engine } from "../../../../engine/playback/api";
import { Renderer } from "../../../../engine/renderer/api";
import type { LimitError } from "../../../../engine/time-limit";
import { safeFile } from "../package/names";
import { pngOf } from "../package/package";
import type { Build, LayerJob } from "../project/build-state";
import type { Content } from "../project/contents";
import { num } from "../values";

/** Seeking a video has failed if the program makes no progress for this many milliseconds. */
const SEEK_TIMEOUT_MS = 30_000;
/**
 * Limit that replaces `SEEK_TIMEOUT_MS` once a video has failed to seek. Otherwise, a video that can't seek would delay
 * every further frame by the full time.
 */
const SHORT_SEEK_TIMEOUT_MS = 3000;
/** Maximum margin in pixels around the picture of a deformed layer. */
const MAX_BORDER_PX = 600;
/** A deformed layer is exported as one picture per frame. Above this number, the user is warned about the size. */
const WARN_ABOVE_FRAMES = 900;
/**
 * Progress of the whole export (0 to 1) at which drawing the deformed layers begins, and the share of the progress
 * that drawing takes.
 */
const [DRAWING_STARTS_AT, DRAWING_SHARE] = [0.8, 0.15];

/** Whether the layer is deformed by pins. */
export const isPinned = (layer: Layer): boolean =>
  Boolean(layer.puppet?.pins.length && App.Puppet?.supported(layer));

/**
 * Returns the margin in pixels around the layer that its deformed picture needs. It follows from the longest movement
 * of any pin.
 */
export function borderOf({ layer }: LayerJob, times: readonly number[]): number {
  const { pins, expand } = layer.puppet!;
  let maxDistance = 0;
  for (const t of times) {
    for (const pin of pins) {
      const [x, y] = App.Puppet!.pinNow(layer, pin, t);
      maxDistance = Math.max(maxDistance, Math.hypot(x - pin.rest[0], y - pin.rest[1]));
    }
  }
  return Math.min(MAX_BORDER_PX, Math.ceil(maxDistance * 1.15 + (expand || 1) * 8 + 16));
}

/**
 * Draws a layer that is deformed by pins, frame by frame. The layer's transform, opacity and masks are not included,
 * because they stay editable in After Effects.
 */
class Frames {
  readonly #canvas: HTMLCanvasElement;
  readonly #ctx: CanvasRenderingContext2D;
  readonly #pictures: CompletePictures;

  constructor(
    private readonly job: LayerJob,
    private readonly size: LayerSize,
    border: number,
  ) {
    const width = Math.max(1, Math.round(size.w + 2 * border));
    const height = Math.max(1, Math.round(size.h + 2 * border));
    this.#canvas = util.h("canvas", { width, height });
    this.#ctx = this.#canvas.getContext("2d")!;
    this.#pictures = new CompletePictures(job.build.signal);
  }

  get losses(): string[] {
    return this.#pictures.losses;
  }

  /** Moves all videos that the layer shows to the given time, and waits until their frames have been decoded. */
  async seek(t: number): Promise<void> {
    const { layer, build } = this.job;
    const { noteLate, late } = this.#pictures;
    const limit = late ? SHORT_SEEK_TIMEOUT_MS : SEEK_TIMEOUT_MS;
    const seeking = FrameStep.settle(build.signal, { layers: [layer], t }, noteLate);
    try {
      this.#pictures.late += await FrameStep.guard(seeking, limit, "tua video", build.signal);
    } catch (error) {
      if ((error as LimitError).aborted) throw error;
      this.#pictures.late++;
    }
  }

  async at(t: number): Promise<Blob> {
    await this.seek(t);
    await this.#pictures.draw(() => this.#draw(t), t);
    return pngOf(this.#canvas);
  }

  #draw(t: number): void {
    const { width, height } = this.#canvas;
    const ctx = this.#ctx;
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.clearRect(0, 0, width, height);
    ctx.translate(width / 2, height / 2);
    this.job.inComp(() => Renderer.drawContent(ctx, this.job.layer, t, this.size));
  }
}

const mediaId = (layer: Layer): string => `p:${layer.id}`;

/** Exports a layer deformed by pins as an image sequence. The images are drawn when all layers have been read. */
export function bakePuppet(job: LayerJob): Content {
  const { layer, build } = job;
  const { length } = job.frames();
  if (length > WARN_ABOVE_FRAMES)
    job.warn("Lớp", `: Puppet có ${length} khung PNG — dung lượng xuất sẽ lớn.`);
  job.notes.push(`Puppet đã được bake thành chuỗi PNG (${length} khung) vì AE không có Puppet của app.`);
  job.warn("Lớp", `: Puppet được bake thành chuỗi PNG ${length} khung (không còn chỉnh ghim được trong AE).`);
  build.pinned.push(job);
  return { kind: "footage", media: mediaId(layer), hasSource: true, muted: false };
}

async function writeFrames(job: LayerJob, onFrame: (i: number) => void): Promise<void> {
  const { layer, build, fps } = job;
  const { paths, files, media } = build.package;
  const times = job.frames();
  const name = safeFile(layer.name);
  const folder = paths.mark(`media/puppet/${name}_${layer.id}/`);
  const pathOf = (i: number) => `${folder}${name}_${String(i).padStart(5, "0")}.png`;
  const [border, size] = job.inComp(() => [borderOf(job, times), Renderer.layerSize(layer, layer.start)]);
  const frames = new Frames(job, size, border);
  for (const [i, t] of times.entries()) {
    build.checkCancel();
    onFrame(i);
    files.push({ path: pathOf(i), blob: await frames.at(t) });
    build.package.puppetFrames++;
  }
  for (const text of frames.losses) build.warn(text);
  const seq = { fps: num(fps, 30), count: times.length };
  media.push({ id: mediaId(layer), file: pathOf(0), kind: "seq", seq });
}

/** Draws the image sequences of all deformed layers. */
export async function finishPuppets(build: Build): Promise<void> {
  const { pinned } = build;
  const total = pinned.reduce((sum, job) => sum + job.frames().length, 0);
  if (!total) return;
  // During the export, frames come from separate decoders, which deliver exact frames. The videos in the viewer keep
  // their positions.
  const release = Engine.holdExport();
  FrameStep.openDecoders();
  let before = 0;
  try {
    for (const job of pinned) {
      const { length } = job.frames();
      await writeFrames(job, (i) => {
        const text = `Puppet: ${job.layer.name} (${i + 1}/${length})`;
        if (i % 5 === 0) build.progress(DRAWING_STARTS_AT + (DRAWING_SHARE * (before + i)) / total, text);
      });
      before += length;
    }
  } finally {
    FrameStep.closeDecoders();
    release();
    Engine.syncMedia(false);
    Renderer.request();
  }
}
