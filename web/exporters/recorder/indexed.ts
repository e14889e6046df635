import { GrowingFile } from "../video/growing-file";

/**
 * Adds the duration and the index to a recorded film. Media recorders omit both, so players could neither show the
 * duration nor seek. Sound and pictures are copied without encoding them again.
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
