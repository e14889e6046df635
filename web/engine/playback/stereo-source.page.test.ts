/*
 * Plays generated WAV files with one to eight channels through `stereoSource` and checks how much
 * of each channel reaches the left and right. Each channel carries its own tone, so its share can
 * be measured even after mixing. The expected shares come from applying the same measurement to
 * the output of `forTwoLoudspeakers`.
 */
import "../../model";
import "..";
import { expect, test, vi } from "vitest";
import { newLayer } from "../../model/layer";
import { Media } from "../media/api";
import { writePcm } from "../pcm";
import { forTwoLoudspeakers } from "../stereo";
import { stereoSource } from "./stereo-source";

const RATE = 48_000;
const SECONDS = 20;
/** Each channel has a tone of its own, with this many waves in the samples that are examined. */
const wavesOf = (channel: number) => 40 + 17 * channel;
/**
 * Each tone completes whole waves in this many samples, so the tones of other channels cancel out
 * in a measurement, wherever the window begins.
 */
const EXAMINED = 8192;
/**
 * Even eight tones at full level add up to 0.8 at most, which stays below clipping.
 */
const LEVEL = 0.1;

const tone = (channel: number) =>
  Float32Array.from(
    { length: SECONDS * RATE },
    (_, i) => LEVEL * Math.sin((2 * Math.PI * wavesOf(channel) * i) / EXAMINED),
  );

function wav(channels: readonly Float32Array[]): Blob {
  const frame = channels.length * 2;
  const bytes = frame * SECONDS * RATE;
  const view = new DataView(new ArrayBuffer(44 + bytes));
  const write = (at: number, text: string) => {
    for (const [i, letter] of [...text].entries()) view.setUint8(at + i, letter.charCodeAt(0));
  };
  write(0, "RIFF");
  view.setUint32(4, 36 + bytes, true);
  write(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels.length, true);
  view.setUint32(24, RATE, true);
  view.setUint32(28, RATE * frame, true);
  view.setUint16(32, frame, true);
  view.setUint16(34, 16, true);
  write(36, "data");
  view.setUint32(40, bytes, true);
  // Samples are interleaved: channel `i` begins `2 * i` bytes after the 44-byte header and recurs
  // every `frame` bytes.
  for (const [i, samples] of channels.entries()) writePcm(view, 44 + 2 * i, frame, samples);
  return new Blob([view], { type: "audio/wav" });
}

/** Returns how loud the tone of each channel is in a sound, compared with its own channel. */
function shares(samples: Float32Array, count: number): number[] {
  return Array.from({ length: count }, (_, channel) => {
    let [re, im] = [0, 0];
    for (let i = 0; i < EXAMINED; i++) {
      const angle = (2 * Math.PI * wavesOf(channel) * i) / EXAMINED;
      re += samples[i]! * Math.cos(angle);
      im += samples[i]! * Math.sin(angle);
    }
    // Combining sine and cosine makes the result independent of the tone's phase. A share of 0.707
    // gives a sum of 0.707 * LEVEL * EXAMINED / 2, so 7.07 is rounded to 7 and returned as 0.7.
    return Math.round((Math.hypot(re, im) * 20) / EXAMINED / LEVEL) / 10;
  });
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])("%i channels are heard as they are mixed for films", async (count) => {
  const channels = Array.from({ length: count }, (_, i) => tone(i));
  const mixed = forTwoLoudspeakers(channels);
  const expected = [0, 1].map((side) => shares(mixed[side] ?? mixed[0]!, count));
  // Speech comes from the centre. It is heard on both sides.
  if (count > 2 && count !== 4) expect(expected.map((side) => side[2])).toEqual([0.7, 0.7]);

  const file = wav(channels);
  const clip = newLayer("L1", "audio", "Phim", [0, 0]);
  clip.data.mediaId = "m1";
  // At first, the clip has another file.
  Media.items.set("m1", { id: "m1", file: wav([tone(0)]) } as never);
  const context = new AudioContext({ sampleRate: RATE });
  const player = new Audio();
  const splitter = new ChannelSplitterNode(context, { numberOfOutputs: 2 });
  stereoSource(player, context, clip).connect(splitter);
  // The file changes after `stereoSource` has first looked it up, so the right mix depends on the
  // new lookup at `loadedmetadata`.
  Media.items.set("m1", { id: "m1", file } as never);
  player.src = URL.createObjectURL(file);
  const sides = [0, 1].map((side) => {
    const analyser = new AnalyserNode(context, { fftSize: EXAMINED });
    splitter.connect(analyser, side);
    return analyser;
  });
  await player.play();
  // Early windows may contain silence or the previous mix, so the measurement is repeated until it
  // matches.
  await vi.waitFor(() => {
    const heard = sides.map((side) => {
      const samples = new Float32Array(EXAMINED);
      side.getFloatTimeDomainData(samples);
      return shares(samples, count);
    });
    expect(heard).toEqual(expected);
  });
  player.pause();
  await context.close();
});
