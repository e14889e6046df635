import "../../model";
import "..";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import clipUrl from "../../../tests/media/clip.mp4?url";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { soundPlayers } from "../indexed-sound/players";
import { Media } from "../media/api";
import { Engine } from "./api";

const mediaEl = ({ rt }: Layer) => rt.audio ?? null;
App.registerLayerType({ id: "film", hasAudio: true, mediaEl });
App.registerLayerType({ id: "audio", hasAudio: true, paints: "nothing", mediaEl });

/** Returns a clip with a fake player, which stays where it is put. */
function clip(type: string, start = 0, fields: Partial<Layer> = {}) {
  const layer = Object.assign(newLayer(`${type}${start}`, type, type, [0, 0]), { start, dur: 60 }, fields);
  const element = { paused: true, readyState: 4, duration: 60, currentTime: 0, playbackRate: 1, volume: 1 };
  const play = () => void Object.assign(element, { paused: false });
  const pause = () => void Object.assign(element, { paused: true });
  layer.rt.audio = Object.assign(element, { play, pause }) as unknown as HTMLAudioElement;
  return Object.assign(layer, { player: element });
}

let clock = 1000;
let frame: () => void = () => {};
vi.spyOn(performance, "now").mockImplementation(() => clock);
vi.spyOn(window, "requestAnimationFrame").mockImplementation((run) => {
  frame = () => run(clock);
  return 0;
});
vi.spyOn(AudioContext.prototype, "state", "get").mockReturnValue("running");
const latency = vi.spyOn(AudioContext.prototype, "outputLatency", "get");
// Fake players can't be connected to the audio graph, which logs a warning.
vi.spyOn(console, "warn").mockImplementation(() => {});

/** Lets the clock run, with ten frames per second. */
function pass(seconds: number): void {
  for (let i = 0; i < Math.round(seconds * 10); i++) {
    clock += 100;
    frame();
  }
}

function open(...layers: Layer[]): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 20 }, layers }], "C1");
  App.state.time = 0;
}

/** Plays until the browser has reported the delay of the sound for a while. */
function listenThrough(seconds: number): void {
  latency.mockReturnValue(seconds);
  open(clip("audio"));
  Engine.play();
  pass(2);
  Engine.pause();
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  Media.items.set("m1", { id: "m1", url: clipUrl } as never);
  open();
  Engine.start();
});

afterEach(() => {
  Engine.pause();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
});

test("sound that reaches the ear late is played early, and the playhead waits for it", () => {
  listenThrough(0.4);
  const [song, later, film] = [clip("audio"), clip("audio", 6), clip("film", 0, { muted: true })];
  open(song, later, film);
  Engine.play();
  expect([song.player.paused, film.player.paused]).toEqual([false, true]);
  pass(0.3);
  expect(App.state.time).toBe(0);
  pass(0.2);
  expect(App.state.time).toBeCloseTo(0.1);
  expect(film.player.paused).toBe(false);
  Engine.seek(5);
  expect([song.player.currentTime, film.player.currentTime]).toEqual([
    expect.closeTo(5, 0),
    expect.closeTo(5, 0),
  ]);
  pass(0.9);
  expect([App.state.time, later.player.paused]).toEqual([expect.closeTo(5.5), true]);
  pass(0.2);
  expect([App.state.time, later.player.paused]).toEqual([expect.closeTo(5.7), false]);
  // With other headphones, all clips start again at once.
  latency.mockReturnValue(0.03);
  pass(0.5);
  const { time } = App.state;
  pass(0.5);
  expect(App.state.time).toBeCloseTo(time + 0.5);
});

test("a movement that is recorded begins at once, and the sound joins in at its right place", () => {
  listenThrough(0.4);
  const song = clip("audio");
  open(song);
  Engine.startsAtOnce = true;
  Engine.play();
  expect(song.player.currentTime).toBeCloseTo(0.4);
  pass(0.2);
  expect(App.state.time).toBeCloseTo(0.2);
  Engine.pause();
  Engine.startsAtOnce = false;
});

test("recordings get each sound together with its picture", () => {
  listenThrough(0.4);
  for (const isRecorded of [true, false]) {
    Object.assign(Engine, { isRecorded: () => isRecorded, exporting: !isRecorded });
    open(clip("audio"));
    Engine.play();
    pass(0.1);
    expect(App.state.time).toBeCloseTo(0.1);
    Engine.pause();
  }
  Object.assign(Engine, { isRecorded: undefined, exporting: false });
});

test("a film gets a second player only while it is heard through slow headphones", () => {
  const fields = { data: { mediaId: "m1" } };
  const start = (...layers: Layer[]) => {
    open(...layers);
    Engine.play();
    pass(0.1);
    return soundPlayers().length;
  };
  listenThrough(0.03);
  expect(start(clip("film", 0, fields))).toBe(0);
  expect(App.state.time).toBeCloseTo(0.1);
  Engine.pause();
  listenThrough(0.4);
  expect(start(clip("film", 0, { ...fields, muted: true }))).toBe(0);
  expect(App.state.time).toBeCloseTo(0.1);
  Engine.pause();
  expect(start(clip("film", 0, fields), clip("film", 10, fields))).toBe(1);
  Engine.pause();
  vi.advanceTimersByTime(10_000);
  expect(soundPlayers()).toHaveLength(0);
});
