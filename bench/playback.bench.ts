import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import songUrl from "../tests/media/song.mp3?url";
import { App } from "../web/core/app";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";

const { Engine, Zip } = App;
const MIB = 1024 * 1024;

const sounds = await Promise.all(
  Array.from({ length: 20 }, async (_, i) => {
    const layer = { ...newLayer(`L${i}`, "audio", `Tiếng ${i}`, [0, 0]), fadeIn: 1 };
    const audio = new Audio(songUrl);
    await new Promise((resolve) => {
      audio.oncanplaythrough = resolve;
    });
    layer.rt.audio = audio;
    return layer;
  }),
);
App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 3600 }, layers: sounds }], "C1");
Engine.start();

/** Starts playback and waits until every clip is heard. */
async function play(): Promise<void> {
  Engine.play();
  while (sounds.some(({ rt }) => !rt.audio?.currentTime)) await new Promise((next) => setTimeout(next));
}

// The film has only 128 MB: each run packs it into an archive, and browsers keep these archives for a while, but only
// have room for a few gigabytes.
const film = new Blob(Array.from({ length: 8 }, () => new Uint8Array(16 * MIB)));

export default [
  {
    name: "Play on one hour with 20 sounding clips",
    goal: 100,
    async prepare() {
      Engine.pause();
      Engine.seek(0);
      await new Promise((resolve) => setTimeout(resolve, 200));
    },
    run: play,
  },
  { name: "The media of one frame with 20 sounding clips", goal: 4, run: () => Engine.syncMedia(true) },
  { name: "An archive of 128 MB", run: () => Zip.build([{ name: "phim.mp4", blob: film }]) },
] satisfies Bench[];
