/*
 * Exports films from a generated sound file and measures when its tones are heard in the result.
 * `beforeAll` writes the WAV, drops it on the timeline and cuts it into two clips, and both tests
 * export this same project. `exported` goes through the dialog, then decodes the saved file in the
 * page and searches its samples for tones. The second test does this with films recorded in real
 * time, once with the page hidden for a while.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

const RATE = 48_000;
const SECONDS = 4;

/** Returns a WAV file with a short tone at the start of every second. */
function clicks(): Buffer {
  // The header takes 44 bytes, and each sample takes 2: 44 + 4 × 48,000 × 2 = 384,044 bytes.
  const data = Buffer.alloc(44 + SECONDS * RATE * 2);
  data.write("RIFF");
  data.writeUInt32LE(data.length - 8, 4);
  data.write("WAVEfmt ", 8);
  data.writeUInt32LE(16, 16);
  // Writes two 16-bit fields at once. In little-endian order 0x10001 becomes format 1 (PCM) and
  // one channel; 0x100002 below becomes 2 bytes per sample frame and 16 bits per sample.
  data.writeUInt32LE(0x10001, 20);
  data.writeUInt32LE(RATE, 24);
  data.writeUInt32LE(RATE * 2, 28);
  data.writeUInt32LE(0x100002, 32);
  data.write("data", 36);
  data.writeUInt32LE(data.length - 44, 40);
  for (let second = 0; second < SECONDS; second++) {
    // 480 samples last 10 ms. The peak of 24,000 is about 0.73 of full scale, far above the 0.15
    // that `exported` searches for.
    for (let i = 0; i < 480; i++) data.writeInt16LE(24_000 * Math.sin(i / 4), 44 + (second * RATE + i) * 2);
  }
  return data;
}

const folder = mkdtempSync(join(tmpdir(), "kivrel-sound-"));
let app: Driver;

beforeAll(async () => {
  writeFileSync(join(folder, "nhịp.wav"), clicks());
  app = await Driver.open({ roundTrip: false });
  await app.drop(".tl-rows", join(folder, "nhịp.wav"));
  await app.page.waitForFunction(() => window.App.project.layers.length === 1);
  // Seconds 1 and 2 of the file are heard at 0.5 and 1.5 s. Second 3 is heard at 2.25 s, because the second clip
  // plays at double speed.
  await app.eval(() =>
    window.App.edit("Cắt", () => {
      const { Project, project } = window.App;
      Project.setComp({ width: 64, height: 36, duration: 3 });
      const [first] = project.layers;
      Object.assign(first, { start: 0, dur: 2, srcOffset: 0.5 });
      const second = Project.duplicate(first);
      // The clip plays 0.7 × 2 = 1.4 s of the file, from 2.5 to 3.9, so only the tone at 3 falls
      // into it: 2 + (3 - 2.5) / 2 = 2.25 s.
      Object.assign(second, { start: 2, dur: 0.7, srcOffset: 2.5, speed: 2 });
    }),
  );
});
afterAll(async () => {
  // `app` is still undefined if the browser failed to open. The folder is then removed all the
  // same.
  await app?.close();
  rmSync(folder, { recursive: true });
});

/** Exports as a user does. Returns the dialog's status line, the film's length and the times of its tones. */
async function exported(format: string): Promise<{ status: string; onsets: number[]; seconds: number }> {
  await app.keys("Control+M");
  await app.page.locator(".dlg select").nth(1).selectOption(format);
  await app.saveExport();
  const status = await app.text(".export-status");
  await app.click(".dlg-foot .btn:not(.primary)");
  // The status line puts the file name in quotes, and the lazy pattern stops at the first closing
  // quote.
  const name = /"(.+?)"/.exec(status)![1];
  const heard = await app.eval(async (file) => {
    const directory = await navigator.storage.getDirectory();
    const saved = await (await directory.getFileHandle(file)).getFile();
    const video = document.createElement("video");
    video.src = URL.createObjectURL(saved);
    await new Promise((resolve) => video.addEventListener("loadedmetadata", resolve));
    // `decodeAudioData` resamples to the rate of its context, so a sample's index divided by
    // 48,000 is its time in seconds, whatever rate the film has.
    const context = new OfflineAudioContext(1, 1, 48_000);
    const sound = await context.decodeAudioData(await saved.arrayBuffer());
    const samples = sound.getChannelData(0);
    const found: number[] = [];
    for (let i = 0; i < samples.length; i++) {
      if (Math.abs(samples[i]) < 0.15) continue;
      found.push(i / 48_000);
      // Skips a quarter of a second, so that one tone of 10 ms counts once. The tones are at least
      // 0.75 s apart, so none is skipped.
      i += 12_000;
    }
    return { onsets: found, seconds: video.duration };
  }, name);
  return { status, ...heard };
}

test("a film's sound is where the timeline has it, after cuts and at another pace", async () => {
  const { status, onsets } = await exported("auto");
  expect(status).toMatch(/tiếng: AAC, 2 nguồn, đỉnh -\d+ dB, kiểm tra: ok/);
  expect(onsets).toHaveLength(3);
  for (const [i, expected] of [0.5, 1.5, 2.25].entries()) {
    expect(Math.abs(onsets[i] - expected)).toBeLessThan(1 / 60);
  }
});

/** Hides the page for three seconds once a recording has started. */
const hideOnce = () =>
  app.eval(() => {
    const { App } = window;
    const hide = (hidden: boolean) => {
      // The own property covers the browser's getter. It must be configurable, because `hide`
      // defines it a second time to show the page again.
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    };
    const begun = ({ t }: { t: number }) => {
      if (!App.Engine.exporting || t < 1) return;
      // Unsubscribes before hiding, so that later time changes don't hide the page again.
      App.off("time:changed", begun);
      hide(true);
      setTimeout(hide, 3000, false);
    };
    App.on("time:changed", begun);
  });

test("films recorded while they play have sound, also the second one, and wait for a hidden page", async () => {
  for (let i = 0; i < 2; i++) {
    if (i) await hideOnce();
    const { status, onsets, seconds } = await exported("webm");
    expect(status).toContain("WEBM");
    expect(onsets.length).toBeGreaterThanOrEqual(2);
    // Players can't seek in a film whose header has no length.
    expect(seconds).toBeGreaterThan(2);
    // The composition lasts 3 s. A film that had also recorded the 3 hidden seconds would be about
    // 6 s long, and one without a length would report infinity.
    expect(seconds).toBeLessThan(5);
  }
  expect(await app.eval(() => [window.App.Engine.exporting, window.App.Engine.master?.gain.value])).toEqual([
    false,
    1,
  ]);
});
