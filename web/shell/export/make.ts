import { App } from "../../core/app";
import type { ExportContext, ExporterDef, ExportResult } from "../../core/defs";
import { isDrawing } from "../../engine/graphics";

/** An encoder may fail a moment before the page hears that the graphics process has ended. */
const HEARD = 500;
const PATIENCE = 15_000;
const AGAIN = "Card màn hình vừa khởi động lại — làm lại từ đầu...";
const GONE = "card màn hình không hoạt động trở lại. Hãy lưu dự án rồi mở lại Kivrel.";

const restored = () =>
  new Promise<void>((done, fail) => {
    App.once("graphics:restored", () => done());
    setTimeout(() => fail(new Error(GONE)), PATIENCE);
  });

/**
 * Runs the exporter. Pictures drawn while the browser's graphics process is away are blank and nothing tells them
 * from others, so what was made by then is made anew.
 */
export async function make(exporter: ExporterDef, context: ExportContext): Promise<ExportResult> {
  for (;;) {
    const loss = new AbortController();
    let back: Promise<void> | undefined;
    const stop = App.once("graphics:lost", () => {
      back = restored();
      loss.abort();
    });
    const signal = context.signal ? AbortSignal.any([context.signal, loss.signal]) : loss.signal;
    try {
      const result = await exporter.run({ ...context, signal });
      if (!isDrawing()) back ??= restored();
      if (!back || context.signal?.aborted) return result;
    } catch (error) {
      if (!back) await new Promise((done) => setTimeout(done, HEARD));
      if (!back) throw error;
    } finally {
      stop();
    }
    context.onProgress(0, AGAIN);
    await back;
  }
}
