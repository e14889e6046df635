/*
 * Builds a project of 20 audio clips that share one ten-minute song, then times the work that
 * follows a volume change. The setup runs while the module loads: the song is imported first
 * because each clip stores its media id, and the timeline is drawn again once the waveform peaks
 * are there. Both benchmarks change the same keyframe through the shared counter `n`; the first
 * updates playback, the second draws the timeline.
 */
import "../web/core/util";
import "../web/core/env";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/exporters";
import "../web/plugins/sound/volume";
import "../web/plugins/sound/wave-lanes";
import { App } from "../web/core/app";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import { createTimeline } from "../web/panels/timeline/instance";
import type { Bench } from "./bench";

const { Anim, Engine, Media, MediaSound } = App;
App.UI.toast = () => {};
/** Ten minutes of a tone that swells and fades every second. */
const sound = new AudioBuffer({ length: 600 * 8000, sampleRate: 8000 });
const samples = sound.getChannelData(0);
// The slow sine is zero at each whole second and strongest halfway between, so the waveform has a
// new shape to draw all along. The factor keeps samples within ±0.7.
for (let i = 0; i < samples.length; i++) samples[i] = Math.sin(i / 5) * Math.sin((i / 8000) * Math.PI) * 0.7;
const [song] = await Media.importFiles([new File([Media._wav(sound)], "song.wav")]);

/** Twenty clips with volume keyframes and fades, each in its own row with the waveform expanded. */
const clips = Array.from({ length: 20 }, (_, i) => {
  const layer = newLayer(`L${i}`, "audio", `Tiếng ${i}`, [0, 0]);
  Object.assign(layer, { row: `R${i + 1}`, dur: 600, fadeIn: 1, fadeOut: 1, wavex: true });
  layer.data.mediaId = song!.id;
  // Gives 30 keyframes per clip, from 0 to 580 s, that alternate: 20 at 0 s, 100 at 20 s, 20 at 40
  // s.
  for (let t = 0; t < 600; t += 20) Anim.setKey(layer, "volume", t, t % 40 ? 100 : 20);
  return layer;
});
const body = document.createElement("div");
body.className = "panel-body";
body.style.cssText = "position: fixed; inset: 300px 0 0";
document.body.append(body);
App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 600 }, layers: clips }], "C1");
App.Project.allLayers().forEach(App.Project.ensureRt);
createTimeline(body, { key: "C1" });
App.Timeline!.fit();
await MediaSound.whenPeaks(song as never);
App.Timeline!.render();
Engine.start();

let n = 0;

export default [
  {
    name: "20 clips sound: one step of a volume slider",
    goal: 8,
    // Starts playback only once; later calls leave the running playback alone.
    prepare: () => (Engine.playing ? undefined : Engine.play()),
    run() {
      clips[0]!.keys.volume![0]!.v = n++ % 100;
      Engine.syncMedia(true);
      Engine.scheduleGains();
    },
  },
  {
    name: "… and the timeline after it, all lanes open",
    goal: 16,
    run() {
      // The value differs from the previous run's, so no run repeats a finished drawing.
      clips[0]!.keys.volume![0]!.v = n++ % 100;
      App.Timeline!.render();
      return body.offsetHeight;
    },
  },
] satisfies Bench[];
