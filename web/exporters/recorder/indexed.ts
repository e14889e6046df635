import { GrowingFile } from "../video/growing-file";

/**
 * Recorders write films as they come, without a length and an index: players could not tell how long they are nor
 * move in them. The sound and the pictures stay as they were recorded.
 */
export async function indexed(
  film: Blob,
  mp4: boolean,
  onProgress?: (fraction: number) => void,
): Promise<Blob> {
  const bunny = await import("mediabunny");
  const input = new bunny.Input({ source: new bunny.BlobSource(film), formats: bunny.ALL_FORMATS });
  const file = new GrowingFile();
  const output = new bunny.Output({
    format: mp4 ? new bunny.Mp4OutputFormat({ fastStart: false }) : new bunny.WebMOutputFormat(),
    target: new bunny.StreamTarget(file.stream, { chunked: true }),
  });
  try {
    const conversion = await bunny.Conversion.init({ input, output, showWarnings: false });
    if (conversion.discardedTracks.length) return film;
    conversion.onProgress = onProgress;
    await conversion.execute();
    return file.finish(film.type);
  } finally {
    input.dispose();
  }
}
