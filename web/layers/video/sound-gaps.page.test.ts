/*
 * Builds a film in memory whose sound has a hole, imports it as a video layer and listens at the
 * engine's master output after jumps to various times. The pictures are copied from a sample film,
 * while the sound is synthesized with a pitch that changes at set times. The pitch that is heard
 * therefore tells which part of the sound is playing, and so whether it still fits the time of the
 * film.
 */
import "../../model";
import "../../engine";
import "..";
import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  MkvOutputFormat,
  Output,
} from "mediabunny";
import { beforeAll, expect, test } from "vitest";
import { encodedSound, soundWithGap } from "../../../tests/gapped-sound";
import counterUrl from "../../../tests/media/counter.mp4?url";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { soundPlayers } from "../../engine/indexed-sound/players";
import { Media } from "../../engine/media/api";
import { Engine } from "../../engine/playback/api";
import { MediaSound } from "../../engine/sound/api";
import { defaultComp } from "../../model/comp";

/**
 * The film loses its sound between these two times. They are far from the pictures at which players can begin to read:
 * 1.6 and 3.2.
 */
const GAP = [1.7, 2.4] as const;
/** From each of these times on, the film has another tone. */
const TONES = [0, 2, 3.1];
/**
 * Gives 600, 900 and 1200 Hz for the tones 0, 1 and 2; `heardTone` turns this formula round.
 */
const toneOf = (number: number) => 600 + 300 * number;

/**
 * Adds the picture track at once but returns the copying as a function, because an output takes
 * tracks only before its start and packets only after it.
 */
async function pictures(output: Output): Promise<() => Promise<void>> {
  const source = new BlobSource(await (await fetch(counterUrl)).blob());
  const track = (await new Input({ source, formats: ALL_FORMATS }).getPrimaryVideoTrack())!;
  const target = new EncodedVideoPacketSource((await track.getCodec())!);
  output.addVideoTrack(target);
  return async () => {
    const decoderConfig = (await track.getDecoderConfig())!;
    for await (const packet of new EncodedPacketSink(track).packets())
      await target.add(packet, { decoderConfig });
    target.close();
  };
}

async function filmWithGap(): Promise<File> {
  const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
  const addPictures = await pictures(output);
  const sound = await encodedSound("opus", 5, (t) =>
    Math.sin(2 * Math.PI * t * toneOf(TONES.findLastIndex((from) => from <= t))),
  );
  const addSound = await soundWithGap(output, sound, ...GAP);
  await output.start();
  await Promise.all([addPictures(), addSound()]);
  await output.finalize();
  return new File([output.target.buffer!], "quay màn hình.mkv");
}

/** Returns the number of the tone that is heard now, or null in silence. */
function heardTone(listener: AnalyserNode): number | null {
  // Silence gives -Infinity in every bin. The search then ends at bin 0, whose level is below the
  // limit, so the result is null.
  const levels = new Float32Array(listener.frequencyBinCount);
  listener.getFloatFrequencyData(levels);
  const loudest = levels.indexOf(Math.max(...levels));
  const frequency = (loudest * listener.context.sampleRate) / listener.fftSize;
  // A peak at 905 Hz gives 305 / 300, rounded to tone 1. A peak just below 600 Hz would round to
  // -0, which `toBe(0)` rejects, hence `Math.abs`.
  return levels[loudest]! < -40 ? null : Math.abs(Math.round((frequency - toneOf(0)) / 300));
}

beforeAll(() => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 5 }, layers: [] }], "C1");
  Engine.start();
});

test("after a jump behind a gap in a film's sound, each moment is heard with its picture", async () => {
  const [item] = (await Media.importFiles([await filmWithGap()])) as MediaItem[];
  App.Project.addLayer("video", { mediaId: item!.id, start: 0 });
  expect(await MediaSound.whenPeaks(item!)).toHaveProperty("gaps.length", 1);
  const context = Engine.getAudioCtx();
  // Without smoothing, a reading holds no remains of earlier ones, so an old tone can't be taken
  // for the new one.
  const listener = new AnalyserNode(context, { fftSize: 4096, smoothingTimeConstant: 0 });
  Engine.master!.connect(listener);
  const nextFrame = () => new Promise(requestAnimationFrame);
  /** Plays from a time on until something is heard. */
  const heardFrom = async (t: number) => {
    Engine.pause();
    Engine.seek(t);
    // The tone from the last run must have died away before playing starts, or it would be
    // returned as the answer.
    while (heardTone(listener) !== null) await nextFrame();
    Engine.play();
    for (;;) {
      await nextFrame();
      const tone = heardTone(listener);
      // Gives up after 0.4 seconds of film. From 1.9 that is 2.3, still before the gap ends at
      // 2.4.
      if (tone !== null || App.state.time > t + 0.4) return tone;
    }
  };
  // At first, the sound is still being prepared.
  await expect.poll(() => heardFrom(2.5), { interval: 300 }).toBe(1);
  expect(await heardFrom(1.9)).toBe(null);
  expect(await heardFrom(0.1)).toBe(0);
  // When the prepared sound can't be read any more, it is prepared again.
  const addresses = soundPlayers().map(({ src }) => src);
  expect(addresses).toHaveLength(1);
  for (const player of soundPlayers()) player.dispatchEvent(new Event("error"));
  await expect.poll(() => heardFrom(2.5), { interval: 300 }).toBe(1);
  // A new address proves that the sound was prepared again and that the old player didn't simply
  // go on.
  expect(soundPlayers().map(({ src }) => src)).not.toEqual(addresses);
  Engine.pause();
});
