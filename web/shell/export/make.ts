import { App } from "../../core/app";
import type { ExportContext, ExporterDef, ExportResult } from "../../core/defs";
import { isDrawing } from "../../engine/graphics";
import { limited } from "../../engine/time-limit";

/**
 * Milliseconds to wait after an encoder error. The error may arrive before the page learns that the browser's
 * graphics process has ended.
 */
const GRAPHICS_LOSS_DELAY_MS = 500;
/** Milliseconds until the graphics process counts as gone for good. Slow computers need long to start it again. */
const RESTORE_TIMEOUT_MS = 60_000;
const RESTARTED_TEXT = "Card màn hình vừa khởi động lại — làm lại từ đầu...";
const NOT_RESTORED_TEXT = "card màn hình không hoạt động trở lại. Hãy lưu dự án rồi mở lại Kivrel.";

const untilRestored = () =>
  new Promise<void>((done, fail) => {
    App.once("graphics:restored", () => done());
    setTimeout(() => fail(new Error(NOT_RESTORED_TEXT)), RESTORE_TIMEOUT_MS);
  });

/**
 * Runs the exporter. If the browser's graphics process restarts, the export starts again from the beginning: some of
 * the frames drawn in the meantime are blank, and they can't be recognised.
 */
export async function make(exporter: ExporterDef, context: ExportContext): Promise<ExportResult> {
  for (;;) {
    const graphicsLoss = new AbortController();
    let restoring: Promise<void> | undefined;
    const stopListening = App.once("graphics:lost", () => {
      restoring = untilRestored();
      graphicsLoss.abort();
    });
    const signal = context.signal
      ? AbortSignal.any([context.signal, graphicsLoss.signal])
      : graphicsLoss.signal;
    try {
      const result = await exporter.run({ ...context, signal });
      if (!isDrawing()) restoring ??= untilRestored();
      if (!restoring || context.signal?.aborted) return result;
    } catch (error) {
      if (!restoring) await new Promise((done) => setTimeout(done, GRAPHICS_LOSS_DELAY_MS));
      if (!restoring) throw error;
    } finally {
      stopListening();
    }
    context.onProgress(0, RESTARTED_TEXT);
    await limited(restoring!, 0, "", context.signal);
  }
}
