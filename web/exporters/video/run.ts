import { App } from "../../core/app";
import type { ExportContext, ExportResult } from "../../core/defs";
import { reasonOf } from "../../core/reasons";
import { type DecodeStats, FrameStep } from "../../engine/frame-step/api";
import { CompletePictures } from "../../engine/frame-step/complete";
import { renewPool } from "../../engine/frame-step/pool";
import { Engine } from "../../engine/playback/api";
import { Renderer } from "../../engine/renderer/api";
import type { LimitError } from "../../engine/time-limit";
import { UI } from "../../ui/api";
import {
  type EncoderConfig,
  ExportKeepAlive,
  ExportSound,
  type KeepAliveHandle,
  type Soundtrack,
} from "./api";
import { FilmContents } from "./contents";
import { FilmFile } from "./film-file";
import { yieldUI } from "./keep-alive";
import { EncoderFailure, PictureEncoder } from "./pictures";
import { ExportProgress } from "./progress";
import { resultOf } from "./result";

const FRAMES_PER_YIELD = 4;
/** Maximum milliseconds of work before the page gets time to react. */
const MAX_TASK_MS = 50;
const PROGRESS_INTERVAL_MS = 250;

const isAbort = (error: unknown): boolean => (error as LimitError | null)?.aborted === true;

/** Creates a film frame by frame. The result doesn't depend on the speed of the computer. */
class FilmExport {
  readonly #fps: number;
  readonly #total: number;
  readonly #progress: ExportProgress;
  readonly #signal: AbortSignal | null;
  #film!: FilmFile;
  #pictures: PictureEncoder | null = null;
  #sound!: Soundtrack;
  #error: unknown = null;
  readonly #complete: CompletePictures;
  #decoded: DecodeStats = { dec: 0, seek: 0, hw: null };
  #yielded = performance.now();
  #shown = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly context: ExportContext,
    private readonly config: EncoderConfig,
    private readonly hasAudio: boolean,
    private readonly keepAlive: KeepAliveHandle,
  ) {
    const { fps, duration } = App.project.comp;
    this.#fps = fps || 30;
    this.#total = Math.max(1, Math.round(duration * this.#fps));
    this.#progress = new ExportProgress(context.onProgress, this.#total, this.#fps);
    this.#signal = context.signal;
    this.#complete = new CompletePictures(context.signal, () =>
      this.#progress.step("chờ ảnh, nét vẽ, video..."),
    );
  }

  get #stopped(): boolean {
    return Boolean(this.#signal?.aborted || this.#error || this.#film.error);
  }

  /** Exports the film with its sound. Resolves with null if the export was cancelled. */
  async run(): Promise<ReturnType<typeof resultOf> | null> {
    const { comp } = App.project;
    try {
      const film = await this.#makeFilm();
      const sound = film && (await this.#sound.finish(film, (text) => this.context.onProgress(0.995, text)));
      if (!sound || this.#signal?.aborted) return null;
      const soundReport = this.#sound.report(sound);
      const seconds = Math.round(this.#progress.seconds * 10) / 10;
      this.#warn(soundReport.fileWarnings, soundReport.soundWarnings);
      return resultOf({
        comp,
        config: this.config,
        frames: this.#total,
        fps: this.#fps,
        missed: this.#complete.late,
        decoded: this.#decoded,
        seconds,
        sound,
        soundReport,
        losses: this.#complete.losses,
      });
    } catch (error) {
      // When the user cancels the export, promises that it awaits reject. That is no error.
      if (this.#signal?.aborted) return null;
      throw error;
    } finally {
      this.#sound?.close();
    }
  }

  /** Creates the MP4. Resolves with null if the export was cancelled. In any case, the editor's state is restored. */
  async #makeFilm(): Promise<Blob | null> {
    const { time } = App.state;
    Engine.pause();
    const release = Engine.holdExport();
    FrameStep.decStats = { dec: 0, seek: 0, hw: null };
    if (!App.VideoExportWC.noDecode) FrameStep.openDecoders();
    try {
      this.#film = await FilmFile.open(this.config, this.#fps, this.#total);
      if (await this.#loadAndStartSound()) await this.#makePictures();
      if (this.#error ?? this.#film.error) throw this.#error ?? this.#film.error;
      if (this.#signal?.aborted) return null;
      this.context.onProgress(0.995, "Hoàn tất tệp MP4...");
      if (this.#pictures) await FrameStep.guard(this.#pictures.flush(), 0, "", this.#signal);
      await this.#sound.flush((part) =>
        this.context.onProgress(0.995, `Hoàn tất tệp MP4... tiếng ${Math.round(part * 100)}%`),
      );
      if (this.#error) throw this.#error;
      const { pictures } = this.#film;
      if (pictures !== this.#total) {
        throw new EncoderFailure(`Bộ mã hóa video chỉ trả ${pictures}/${this.#total} khung hình`);
      }
      return await this.#film.finish();
    } finally {
      this.#decoded = FrameStep.decStats;
      FrameStep.closeDecoders();
      release();
      Engine.seek(time);
      this.#pictures?.close();
      this.#film?.cancel();
    }
  }

  /**
   * Loads all media, drawings and fonts that the film needs, and then starts to mix the sound. Resolves with false if
   * the export was cancelled.
   */
  async #loadAndStartSound(): Promise<boolean> {
    const waitingFor = "Chuẩn bị ảnh, nét vẽ, video...";
    this.context.onProgress(0, waitingFor);
    await FrameStep.prepareAll(this.#signal, (ready, total) =>
      this.context.onProgress(0, `${waitingFor} ${ready}/${total}`),
    );
    if (this.#signal?.aborted) return false;
    const { config, hasAudio } = this;
    this.#sound = ExportSound.open({
      config,
      hasAudio,
      duration: App.project.comp.duration,
      signal: this.#signal,
      track: this.#film.sound,
      fail: (error) => {
        this.#error ??= error;
      },
    });
    if (!config.audio && !config.pcm) return true;
    await this.#sound.encode();
    return true;
  }

  async #makePictures(): Promise<void> {
    const { config } = this;
    const contents = new FilmContents(config, this.#fps, this.#total, this.#signal);
    const contentHint = await contents.at(0);
    // Browsers close video encoders that are idle for long, so the encoder is created only after the sound has been
    // mixed.
    this.#pictures = new PictureEncoder(
      { ...config, video: { ...config.video, contentHint } },
      this.#fps,
      (chunk, meta) => this.#film.addPicture(chunk, meta),
      (error) => {
        this.#error ??= error;
      },
    );
    for (let i = 0; i < this.#total && !this.#stopped; i++) {
      App.state.time = i / this.#fps;
      this.#progress.at(i);
      const ready = await this.#prepare();
      this.#pictures.expect(await contents.at(i));
      if (this.#stopped) return;
      await this.#encode(i, ready);
      this.keepAlive.progress((i + 1) / this.#total);
      await this.#giveWay(i + 1);
    }
  }

  /**
   * Prepares all layers for the current frame. Resolves with false if this failed and the previous picture must be
   * repeated. `#complete.late` counts the clips that weren't ready, so that a frame may show a wrong picture of them.
   */
  async #prepare(): Promise<boolean> {
    this.#progress.step("tua video...");
    try {
      this.#complete.late += await this.#prepareLayers(this.#progress.label());
      return true;
    } catch (error) {
      if (isAbort(error)) throw error;
      return this.#prepareAgain(error);
    }
  }

  async #prepareAgain(error: unknown): Promise<boolean> {
    const time = this.#progress.time();
    const step = FrameStep.stepText;
    console.warn(`[Xuất] khung ${time}:`, error);
    this.#progress.step(`quá giờ tại ${time}${step && ` — ${step}`}, chuyển sang tua dự phòng...`);
    if (FrameStep.dec) renewPool(FrameStep.dec);
    try {
      this.#complete.late += 1 + (await this.#prepareLayers(`tua dự phòng ${time}`, true));
      return true;
    } catch (second) {
      if (isAbort(second)) throw second;
      this.#complete.late++;
      const reason = step || reasonOf(error) || "quá giờ";
      UI.toast(`Khung ${time} bị kẹt (${reason}) — dùng khung trước.`, "warn");
      this.#progress.step(`dùng khung trước (kẹt tại ${time})...`);
      return false;
    }
  }

  #prepareLayers(what: string, forceSeek = false): Promise<number> {
    const work = FrameStep.prepareFrame({
      signal: this.#signal,
      forceSeek,
      onStep: (text) => this.#progress.step(text),
      onLate: this.#complete.noteLate,
    });
    return FrameStep.guard(work, FrameStep.TIMEOUT.frame, what, this.#signal);
  }

  async #encode(i: number, ready: boolean): Promise<void> {
    this.#progress.step("vẽ lớp...");
    try {
      if (ready) {
        const ctx = this.#pictures!.nextCanvas();
        await this.#complete.draw(() => this.#draw(ctx));
      }
    } catch (error) {
      throw new Error(`Lỗi vẽ ${this.#progress.label()} — ${FrameStep.stepText}: ${reasonOf(error)}`);
    }
    this.#progress.step("mã hóa...");
    this.#pictures!.encode(i, !ready);
  }

  /**
   * Draws the current frame for the encoder. The viewer shows only a few of the frames, because each one makes the
   * browser lay out and repaint the page. A picture with an odd width or height is stretched by one pixel, because
   * encoders accept only even sizes.
   */
  #draw(ctx: CanvasRenderingContext2D): void {
    const { width, height } = ctx.canvas;
    const isSameSize = Engine.canvas.width === width && Engine.canvas.height === height;
    if (isSameSize && performance.now() - this.#shown < PROGRESS_INTERVAL_MS) {
      Renderer.render(ctx, App.state.time);
      Engine._dirty = false;
      return;
    }
    Engine.render();
    ctx.drawImage(Engine.canvas, 0, 0, width, height);
    this.#shown = performance.now();
  }

  async #giveWay(done: number): Promise<void> {
    const sound = this.#sound.reach(done / this.#fps, (text) => this.#progress.step(text));
    await FrameStep.guard(sound, 0, "", this.#signal);
    const waited = await this.#pictures?.waitForRoom();
    const long = performance.now() - this.#yielded > MAX_TASK_MS;
    if (!waited && !long && done % FRAMES_PER_YIELD !== 0) return;
    await yieldUI();
    this.#yielded = performance.now();
  }

  #warn(before: string[], after: string[]): void {
    for (const text of [...before, ...after]) UI.toast(text, "warn");
  }
}

/** Exports the open composition as a film. Every frame is prepared, drawn and encoded separately. */
export async function exportFrames(
  context: ExportContext,
  config: EncoderConfig,
  hasAudio: boolean,
): Promise<ExportResult> {
  const keepAlive = ExportKeepAlive.start();
  let done: string | null = null;
  try {
    const result = await new FilmExport(context, config, hasAudio, keepAlive).run();
    if (!result) return { cancelled: true };
    done = `Xuất video xong: ${result.filename}`;
    return result;
  } finally {
    keepAlive.stop(done);
  }
}
