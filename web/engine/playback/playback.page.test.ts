/*
 * Runs the playback engine in a browser page, mostly with fake media elements. Time is under the
 * tests' control: the clock only moves when a test changes it, and an animation frame only runs
 * when a test asks for it. Most tests open a small project, set the playhead, and then either play
 * frame by frame or call the media sync once. They check what the engine has done to the players:
 * their place, speed, volume and whether they are paused. `Engine` and `App` are shared by all
 * tests, so their state is reset before each one.
 */
import "../../model";
import "..";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import clipUrl from "../../../tests/media/clip.mp4?url";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { holdDrag } from "../../ui/drag";
import { Media } from "../media/api";
import { Renderer } from "../renderer/api";
import { Engine } from "./api";
import { sharesAtCuts } from "./handover";
import { clipOccurrences } from "./walk";

/** Returns a fake media element that records every call. */
function player(length = 60) {
  // `currentTime` doesn't advance while the fake plays, so a test that needs progress must set it.
  // `readyState` 4 means that enough is loaded to play on; tests lower it to imitate a file that
  // is still loading.
  return {
    paused: true,
    ended: false,
    seeking: false,
    muted: false,
    volume: 1,
    playbackRate: 1,
    readyState: 4,
    duration: length,
    currentTime: 0,
    play: vi.fn(function (this: { paused: boolean }) {
      this.paused = false;
    }),
    pause: vi.fn(function (this: { paused: boolean }) {
      this.paused = true;
    }),
  };
}
type Player = ReturnType<typeof player>;

// The media length is fixed at ten seconds here, although a fake player reports 60. Reversed clips
// are measured from this end: two seconds after its start, such a clip is at 10 - 2 = 8.
App.registerLayerType({
  id: "clip",
  hasAudio: true,
  mediaEl: (layer) => layer.rt.audio ?? null,
  mediaDuration: () => 10,
});
// Has sound but no picture, so playback has no first picture to wait for.
App.registerLayerType({
  id: "sound",
  hasAudio: true,
  paints: "nothing",
  mediaEl: (layer) => layer.rt.audio ?? null,
});
App.registerLayerType({ id: "comp", hostsComp: true, hasAudio: true });

/**
 * The default length of 60 seconds outlasts the compositions that `open` makes, so a clip only
 * ends during a test if `fields` says so. `player` and `rt.audio` are the same object: what a test
 * writes to one, the engine reads from the other.
 */
function clip(id: string, fields: Partial<Layer> = {}): Layer & { player: Player } {
  const layer = Object.assign(newLayer(id, "clip", id, [0, 0]), { dur: 60 }, fields);
  const element = player();
  layer.rt.audio = element as unknown as HTMLAudioElement;
  return Object.assign(layer, { player: element });
}

/**
 * `fields` is applied last, so a `data` in it would replace the link to the composition.
 */
const nested = (id: string, compId: string, fields: Partial<Layer> = {}): Layer =>
  Object.assign(newLayer(id, "comp", id, [0, 0]), { data: { compId }, dur: 60 }, fields);

/** Opens a project with the compositions C1, C2 and so on, each ten seconds long. C1 is the open one. */
function open(...layers: Layer[][]): void {
  // Ids follow the order of the arguments: the second list becomes C2, which is the id that
  // `nested` needs to show it.
  const comps = layers.map((list, i) => ({
    comp: { ...defaultComp(), id: `C${i + 1}`, fps: 30, duration: 10 },
    layers: list,
  }));
  App.project.replace(comps, "C1");
}

/**
 * Must start above 0. `isHeld` compares the moment at which the hold began with 0, so a hold that
 * begins at time 0 wouldn't count as one.
 */
let clock = 1000;
/**
 * Only the callback requested last is kept. It runs when a test calls `pass`, and it gets the
 * clock's value of that moment.
 */
let frame: () => void = () => {};
vi.spyOn(performance, "now").mockImplementation(() => clock);
vi.spyOn(window, "requestAnimationFrame").mockImplementation((run) => {
  frame = () => run(clock);
  return 0;
});
// Fake players can't be connected to the audio graph, which logs a warning. They are heard
// through their own volume instead.
vi.spyOn(console, "warn").mockImplementation(() => {});

/** Lets the clock run and draws the next frame. */
function pass(seconds: number): void {
  // The clock counts milliseconds. It must move before the frame runs, because the engine reads it
  // there. `pass(0)` draws a frame without letting time pass.
  clock += seconds * 1000;
  frame();
}

beforeEach(() => {
  open([]);
  // Pausing moves the playhead to a whole frame, so the time is only set to 0 afterwards.
  Engine.pause();
  Object.assign(Engine, { loop: false, exporting: false, rate: 1, proxyScale: undefined });
  App.state.time = 0;
  Engine.start();
});

describe("the playhead", () => {
  // Ten seconds at 30 frames per second are 300 frames, so the last one begins at 299 / 30. The
  // second step would lead to 12 seconds and must stop there instead. Events of the first four
  // seconds are thrown away, so the list holds only what the end of playback causes, in its exact
  // order.
  test("plays to the last frame and tells so in order", () => {
    const seen: unknown[] = [];
    const stops = (["frame:rendered", "play:state", "time:changed", "play:end"] as const).map((event) =>
      App.on(event, (payload: object) => seen.push([event, payload])),
    );
    Engine.play();
    pass(4);
    expect(App.state.time).toBe(4);
    seen.length = 0;
    pass(8);
    const t = 299 / 30;
    expect(seen).toEqual([
      ["frame:rendered", { t: expect.closeTo(t, 9) }],
      ["play:state", { playing: false }],
      ["time:changed", { t: expect.closeTo(t, 9), playing: false }],
      ["time:changed", { t: expect.closeTo(t, 9), playing: false }],
      ["play:end", {}],
    ]);
    for (const stop of stops) stop();
    expect(App.state.playing).toBe(false);
    // The playhead rests on the last frame, so playing again begins at the start.
    Engine.play();
    expect(App.state.time).toBe(0);
  });

  describe("draws pictures fast", () => {
    // One entry for each drawing: `true` if it was a fast one. The mock then reports that details
    // were left out, which gives the engine a reason to draw the picture again later.
    const drawn: boolean[] = [];
    let stop = () => {};
    beforeEach(() => {
      drawn.length = 0;
      const render = vi.spyOn(Renderer, "render").mockImplementation(() => {
        drawn.push(Renderer.isBrief);
        if (Renderer.isBrief) Renderer.reportMissing("detail");
      });
      stop = () => render.mockRestore();
    });
    afterEach(() => stop());

    // The first two drawings happen during playback, the second one while an export is held. After
    // the pause, two seeks lead to a single drawing in the next frame, and this one has all
    // details because the export is still held.
    test("while it moves on, also if an export records this, but not if an export draws single frames", () => {
      Engine.play();
      pass(1);
      const release = Engine.holdExport();
      pass(1);
      Engine.pause();
      for (const t of [2, 4]) Engine.seek(t);
      pass(0);
      release();
      expect(drawn).toEqual([true, true, false]);
    });

    // Two seeks before one frame cause one fast drawing. Then `waitFor` lets real time pass and
    // keeps asking for frames, while the mocked clock stands still.
    test("in a fast search, and adds details as soon as it rests", async () => {
      for (const t of [2, 4]) Engine.seek(t);
      pass(0);
      expect(drawn).toEqual([true]);
      await vi.waitFor(() => {
        pass(0);
        expect(drawn).toEqual([true, false]);
      });
    });

    // The first whole picture of the drag is still drawn in full. The second and third are fast,
    // and so is the drawing that only changes a part. Once the drag is released, the next frame
    // brings the details back.
    test("during a drag that changes whole pictures again and again, and adds details afterwards", () => {
      const release = holdDrag(new PointerEvent("pointerdown", { isPrimary: true }), () => {})!;
      for (let i = 0; i < 3; i++) {
        Renderer.request();
        pass(0);
      }
      // Changed parts look like the picture around them.
      Renderer.request({ layer: clip("a"), goesOn: false, take: () => ({ x0: 0, y0: 0, x1: 9, y1: 9 }) });
      pass(0);
      release();
      pass(0);
      expect(drawn).toEqual([false, true, true, true, false]);
    });
  });

  // Passing the end of a loop leads to 0, not to the 2 seconds by which the step was too long. Two
  // exports hold the engine here. Calling the first release twice must count once, or the second
  // export would lose its hold. While it lasts, the loop is ignored and playback stops at the end.
  test("starts again when it loops, but never during an export", () => {
    Engine.loop = true;
    Engine.play();
    pass(12);
    expect([App.state.time, Engine.playing]).toEqual([0, true]);
    const [first, second] = [Engine.holdExport(), Engine.holdExport()];
    first();
    first();
    expect(Engine.exporting).toBe(true);
    pass(12);
    expect(Engine.playing).toBe(false);
    second();
    expect(Engine.exporting).toBe(false);
  });

  // A seek at rest goes to a whole frame within the composition: 1.234 * 30 = 37.02, so frame 37.
  // Times outside are limited to the first or last frame.
  test.each([
    [1.234, 37 / 30],
    [-5, 0],
    [99, 299 / 30],
  ])("sought to %s stands at %s", (asked, t) => {
    Engine.seek(asked);
    expect(App.state.time).toBeCloseTo(t, 9);
  });

  // While playing, the exact time is kept, so 1.234 + 0.5 = 1.734. Pausing then rounds it to a
  // frame: 1.734 * 30 = 52.02, so frame 52.
  test("is not held to frames while playing, and goes on from where it was sent", () => {
    Engine.play();
    Engine.seek(1.234);
    expect(App.state.time).toBe(1.234);
    pass(0.5);
    expect(App.state.time).toBeCloseTo(1.734, 9);
    Engine.pause();
    expect(App.state.time).toBeCloseTo(52 / 30, 9);
  });
});

test("clips end in time and playback stops also while the page is hidden and gets no frames", async () => {
  const layer = clip("a", { dur: 2 });
  open([layer]);
  const hidden = vi.spyOn(document, "hidden", "get");
  // Mocking `document.hidden` doesn't tell anybody about the change, so the event is sent by hand.
  const turn = (value: boolean) => {
    hidden.mockReturnValue(value);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  Engine.play();
  turn(true);
  expect(layer.player.paused).toBe(false);
  // No frame is run from here on. After 3 seconds the clip of 2 seconds is over but the
  // composition isn't; after 12 seconds the composition has ended too.
  clock += 3000;
  await vi.waitFor(() => expect([layer.player.paused, Engine.playing]).toEqual([true, true]));
  clock += 9000;
  await vi.waitFor(() => expect(Engine.playing).toBe(false));
  // The engine must learn that the page is visible again before the mock goes, or the tests that
  // follow would start with a hidden page.
  turn(false);
  hidden.mockRestore();
});

test("the preview draws smaller while its hook asks for it, an export never", () => {
  const { comp } = App.project;
  Engine.proxyScale = () => 0.25;
  Engine.render();
  // Only the number of pixels shrinks to a quarter. The CSS width stays that of the composition,
  // so the preview keeps its size on the page.
  expect([Engine.canvas.width, Engine.canvas.style.width]).toEqual([comp.width / 4, `${comp.width}px`]);
  const release = Engine.holdExport();
  Engine.render();
  release();
  expect(Engine.canvas.width).toBe(comp.width);
});

describe("clip time", () => {
  // The first row: 2 + (3 - 1) * 2 = 6. Speeds of 0 or less count as 1. A reversed clip runs back
  // from the media length of 10 seconds: it begins just before the end, at 9.999, and never goes
  // below 0.
  test.each([
    [{ start: 1, srcOffset: 2, speed: 2 }, 3, 6],
    [{ speed: 0 }, 3, 3],
    [{ speed: -2 }, 3, 3],
    [{ reverse: true }, 2, 8],
    [{ reverse: true }, 0, 9.999],
    [{ reverse: true }, 11, 0],
  ])("of %o at %s is %s", (fields, t, expected) => {
    expect(App.mediaTimeAt(clip("a", fields), t)).toBeCloseTo(expected, 9);
  });
});

describe("media follow the playhead", () => {
  function steer(
    layer: Layer & { player: Player },
    t: number,
    playing: boolean,
    was: Partial<Player>,
  ): Player {
    // The player's state is set first, because a single sync is all that the engine gets to react
    // to it. The playhead is moved directly, without a seek, so the engine treats the difference
    // as drift.
    Object.assign(layer.player, was);
    open([layer]);
    App.state.time = t;
    Engine.syncMedia(playing);
    return layer.player;
  }

  // Each row gives the clip's fields, whether it plays, the player's state before, and the place
  // and pause state expected with the playhead at 5. A player that is 0.3 seconds off is left
  // where it is, while 0.5 seconds cause a seek. At double speed the target is 10, and even 0.7
  // seconds are tolerated. A paused player that must seek before it starts is sent 0.06 seconds
  // ahead, except at the beginning of its clip.
  test.each([
    ["parked", {}, false, { currentTime: 1 }, 5, true],
    ["about to start, nearly there", {}, true, { currentTime: 4.96 }, 4.96, false],
    // The clock goes on while the element seeks.
    ["about to start elsewhere", {}, true, { currentTime: 4.9 }, 5.06, false],
    [
      "about to start elsewhere, at the beginning of its clip",
      { start: 5 },
      true,
      { currentTime: 4.9 },
      0,
      false,
    ],
    ["drifting a little", {}, true, { currentTime: 4.7, paused: false }, 4.7, false],
    ["drifting far", {}, true, { currentTime: 4.5, paused: false }, 5, false],
    [
      "at double speed, within its wider limit",
      { speed: 2 },
      true,
      { currentTime: 9.3, paused: false },
      9.3,
      false,
    ],
    ["long before its start", { start: 7 }, true, { currentTime: 3, paused: false }, 3, true],
    ["about to start: on its first picture", { start: 5.5, srcOffset: 20 }, true, {}, 20, true],
    [
      "about to start in slow motion, which takes players a moment",
      { start: 5.03, srcOffset: 20, speed: 0.5 },
      true,
      { currentTime: 20 },
      20,
      false,
    ],
    ["soon to start, not loaded yet", { start: 8, srcOffset: 20 }, true, { readyState: 1 }, 20, true],
  ])("%s", (_, fields, playing, was, currentTime, paused) => {
    const element = steer(clip("a", fields), 5, playing, was);
    expect(element.currentTime).toBeCloseTo(currentTime, 2);
    expect(element.paused).toBe(paused);
  });

  // As in the slow row above, the clip begins in 0.03 seconds, but here the player stays paused.
  // The medium is removed at the end, because the reset before each test doesn't touch
  // `Media.items`.
  test("a slow film without sound doesn't start before its time, because it needs no moment to begin", () => {
    Media.items.set("film", { id: "film", audioTrack: false } as never);
    const layer = clip("a", { start: 5.03, speed: 0.5, data: { mediaId: "film" } });
    expect(steer(layer, 5, true, {}).paused).toBe(true);
    Media.items.delete("film");
  });

  // The rates of playback and clip are multiplied. 0.1 * 0.25 would be 0.025, which is raised to
  // 0.0625.
  test.each([
    [4, 4, 16],
    [0.1, 0.25, 0.0625],
    [1, 2, 2],
  ])("at rate %s a clip of speed %s runs at %s", (rate, speed, expected) => {
    Engine.rate = rate;
    expect(steer(clip("a", { speed }), 0, true, {}).playbackRate).toBe(expected);
  });

  test("a late starter runs faster until it has caught up, without a jump", () => {
    const layer = clip("a");
    // What people notice is corrected faster.
    expect(steer(layer, 5, true, { paused: false, currentTime: 4.9 }).playbackRate).toBeCloseTo(1.15, 9);
    expect(steer(layer, 5, true, { currentTime: 4.98 })).toMatchObject({
      currentTime: 4.98,
      playbackRate: expect.closeTo(1.05, 9),
    });
    expect(steer(layer, 5, true, { currentTime: 5.001 }).playbackRate).toBe(1);
  });

  test("a slow player that stops where the sound of its film begins is sent on, but not one that has just jumped", () => {
    const layer = clip("a", { speed: 0.25 });
    open([layer]);
    Engine.play();
    const { player } = layer;
    const places = new Set<number>();
    // At a quarter of the speed, a frame of 0.02 seconds moves the file by 0.005. The player keeps
    // up for ten frames, up to 0.05, and then stands still for twenty. Exactly one new place may
    // turn up: the player is sent on once, and although it doesn't move after that either, it
    // isn't sent again.
    for (let frames = 1; frames <= 30; frames++) {
      if (frames <= 10) player.currentTime = frames * 0.005;
      pass(0.02);
      places.add(player.currentTime);
    }
    expect([...places].filter((place) => place > 0.05)).toHaveLength(1);
  });

  test("a clip that outlasts its file rests at the end instead of starting over", () => {
    // The file ends at 5, but the clip goes on. Calling `play` on an element that has ended starts
    // it from the beginning, so it must stay paused even when the playhead is slightly before the
    // end. Only a playhead clearly earlier starts it again.
    const was = { duration: 5, currentTime: 5, ended: true };
    expect(steer(clip("a"), 5.2, true, was)).toMatchObject({ paused: true, currentTime: 5 });
    expect(steer(clip("a"), 4.99, true, was)).toMatchObject({ paused: true, currentTime: 5 });
    expect(steer(clip("a"), 3, true, was)).toMatchObject({
      paused: false,
      currentTime: expect.closeTo(3, 0),
    });
  });

  test("a reversed clip is parked, and left alone once its frames are prepared", () => {
    const layer = clip("a", { reverse: true });
    expect(steer(layer, 2, true, { paused: false })).toMatchObject({
      paused: true,
      currentTime: expect.closeTo(8, 2),
    });
    // At 3 seconds the place would be 10 - 3 = 7. The player staying at 8 shows that it is no
    // longer steered.
    layer.rt.revReady = () => true;
    expect(steer(layer, 3, true, {}).currentTime).toBeCloseTo(8, 2);
  });

  test("a composition shown by two layers in a row plays in both", () => {
    const layer = clip("a");
    // Both layers show C2, so they share one clip and one player. At 1 and at 5 seconds the clip's
    // own time is 1, but the second layer halves the volume. The player must pass from one layer
    // to the other without a pause, and stops once neither shows the composition.
    open([nested("x", "C2", { dur: 4 }), nested("y", "C2", { start: 4, dur: 4, volume: 50 })], [layer]);
    for (const t of [1, 5]) {
      App.state.time = t;
      Engine.syncMedia(true);
      expect(layer.player).toMatchObject({
        paused: false,
        currentTime: expect.closeTo(t % 4, 0),
        volume: t > 4 ? 0.5 : 1,
      });
    }
    expect(layer.player.pause).not.toHaveBeenCalled();
    App.state.time = 9;
    Engine.syncMedia(true);
    expect(layer.player.paused).toBe(true);
  });
});

describe("an element that plays goes to its place at once", () => {
  // A drift of 0.3 seconds would be tolerated, as the table above shows. After a jump of the same
  // size, the player must seek nevertheless.
  test.each([0.3, -0.3])("after the playhead has jumped by %s", (way) => {
    const layer = clip("a");
    open([layer]);
    App.state.time = 5;
    Engine.play();
    pass(0.1);
    layer.player.currentTime = 5.1;
    Engine.seek(App.state.time + way);
    // Elements need time to play on after a seek, so they are sent a little ahead.
    const ahead = layer.player.currentTime - App.state.time;
    expect(ahead).toBeGreaterThanOrEqual(0);
    expect(ahead).toBeLessThan(0.2);
  });

  test("where another layer takes it over, and keeps the first sound", () => {
    const layer = clip("a");
    // Three layers show the same composition for 0.3 seconds each. At 0.31 the second one has just
    // begun, so the shared player has to go back from 0.25 to 0.01. It isn't sent further ahead,
    // which would skip the first sound.
    const row = [0, 1, 2].map((i) => nested(`n${i}`, "C2", { start: i * 0.3, dur: 0.3 }));
    open(row, [layer]);
    Engine.play();
    pass(0.25);
    layer.player.currentTime = 0.25;
    pass(0.06);
    expect(layer.player.currentTime).toBeCloseTo(0.01, 2);
  });
});

// The last value of a row is the speed of the first piece, if it differs from that of the second.
// At double speed the first piece ends at 10 in its file, which is why the second one begins
// there.
test.each([
  ["plays on until the next piece is heard", {}, [true, true, false]],
  ["plays on at twice the speed, too", { speed: 2, srcOffset: 10 }, [true, true, false]],
  ["ends at once if the next piece has another speed", { speed: 2 }, [true, false, false], 1],
  ["ends at once if the next piece goes on elsewhere", { srcOffset: 6 }, [true, false, false]],
  ["ends at once if the next piece is quieter", { volume: 50 }, [true, false, false]],
])(
  "at a cut, the first piece of a recording %s",
  (_, fields: Partial<Layer>, plays, speed = fields.speed ?? 1) => {
    const one = clip("a", { dur: 5, speed });
    const two = clip("b", { start: 5, srcOffset: 5, ...fields });
    const context = new OfflineAudioContext(1, 1, 48_000);
    // A clip without a gain node is never continued beyond its end, so the fake players get real
    // nodes. These are only needed for their values; nothing is rendered.
    for (const { rt } of [one, two]) rt.gain = new GainNode(context);
    open([one, two]);
    App.state.time = 4.9;
    Engine.play();
    // The frames are at 4.95, 5.01 and 5.21 seconds: before the cut, just behind it, and later
    // than the 0.15 seconds for which a piece may outlast its end.
    const seen = [0.05, 0.06, 0.2].map((seconds) => {
      // Puts the player exactly where the next frame expects it. If its place were wrong by 0.05
      // seconds or more, it wouldn't be allowed to continue beyond the cut.
      one.player.currentTime = (App.state.time + seconds) * speed;
      pass(seconds);
      return !one.player.paused;
    });
    expect(seen).toEqual(plays);
  },
);

test("at a cut through a recording that plays twice at once, each player hands over to another one", () => {
  const context = new OfflineAudioContext(1, 1, 48_000);
  const ended = ["a", "b"].map((id) => clip(id, { dur: 5 }));
  const next = ["c", "d"].map((id) => clip(id, { start: 5, srcOffset: 5 }));
  for (const { rt } of [...ended, ...next]) rt.gain = new GainNode(context);
  open([...ended, ...next]);
  App.state.time = 4.9;
  Engine.play();
  for (const { player } of ended) player.currentTime = 5.01;
  pass(0.11);
  // The player of `c` is now more than 0.005 seconds past its start at 5, so it counts as heard.
  // `a` hands over to it and gets 0, while `c` gets 1. As `c` is then taken, `b` is paired with
  // `d`. That one isn't heard yet, so `b` keeps 1 and `d` gets 0.
  next[0]!.player.currentTime = 5.02;
  const shares = sharesAtCuts(clipOccurrences());
  expect([...ended, ...next].map((layer) => shares.get(layer))).toEqual([0, 1, 1, 0]);
});

describe("a clip that is next has its first picture ready", () => {
  const cut = () => {
    // The offsets tell which place a player was sent to: around 30 for the first clip and around
    // 20 for the second. Rounding down leaves room for players that are sent slightly ahead.
    const [one, two] = [clip("a", { dur: 5, srcOffset: 30 }), clip("b", { start: 5, srcOffset: 20 })];
    open([one, two]);
    return [one.player, two.player] as const;
  };

  test("while the playhead rests before it, and before the end of a loop", () => {
    const [one, two] = cut();
    Engine.seek(4.5);
    Engine.pause();
    expect([one.currentTime, two.currentTime].map(Math.floor)).toEqual([34, 20]);
    Engine.loop = true;
    // Half a second before the loop starts over, the next clip is the first one, although it ended
    // long ago.
    App.state.time = 9.5;
    Engine.play();
    expect(Math.floor(one.currentTime)).toBe(30);
  });

  test.each([
    ["as soon as it is", 0.2, true],
    ["or after half a second", 0.6, false],
  ])("before playback starts: %s", (_, seconds, arrives) => {
    const [one, two] = cut();
    two.readyState = 1;
    App.state.time = 4.9;
    Engine.play();
    pass(0.1);
    // Playback has begun, but it is held because the second clip isn't loaded: the clock stands
    // still and no player runs.
    expect([App.state.time, one.paused, Engine.playing]).toEqual([4.9, true, true]);
    if (arrives) two.readyState = 4;
    // This frame ends the hold, either because the clip is loaded or because 0.7 seconds in all
    // exceed the limit of 500 ms. Waiting doesn't count as played time, so only the next 0.05
    // seconds move the playhead.
    pass(seconds);
    pass(0.05);
    expect([App.state.time, one.paused]).toEqual([expect.closeTo(4.95, 9), false]);
  });
});

test("playback starts as soon as a player that was just opened has arrived at its place", () => {
  const layer = clip("a");
  const opened = layer.player;
  let place = 0;
  // Like a real element, this one is still seeking after its time was set, until the test says
  // that it has arrived.
  Object.defineProperty(opened, "currentTime", {
    get: () => place,
    set(time: number) {
      place = time;
      opened.seeking = true;
    },
  });
  open([layer]);
  App.state.time = 5;
  Engine.play();
  pass(0.1);
  expect([App.state.time, opened.paused, place]).toEqual([5, true, expect.closeTo(5, 2)]);
  opened.seeking = false;
  pass(0.1);
  // The frame that ends the hold starts the player but doesn't move the playhead yet. The place
  // must stay near 5: another seek would make the player wait again.
  expect([App.state.time, opened.paused, place]).toEqual([5, false, expect.closeTo(5, 2)]);
});

test("playback doesn't wait for a muted sound that can't be loaded", () => {
  const layer = clip("a", { type: "sound", muted: true });
  layer.player.readyState = 0;
  open([layer]);
  Engine.play();
  pass(0.1);
  expect(App.state.time).toBeCloseTo(0.1, 9);
});

test("every frame of the composition shows its own picture of the film", async () => {
  const film = document.createElement("video");
  film.src = clipUrl;
  await new Promise((resolve) => {
    film.onloadeddata = resolve;
  });
  const layer = clip("a");
  // Replaces the fake player, so the engine steers a real video.
  layer.rt.audio = film;
  open([layer]);
  const shown = () => {
    const picture = new VideoFrame(film);
    picture.close();
    // Timestamps are in microseconds. Multiplied by 30 frames per second, they give the number of
    // the picture.
    return Math.round((picture.timestamp / 1e6) * 30);
  };
  for (let frame = 1; frame < 20; frame++) {
    Engine.seek(frame / 30);
    // During a seek, the browser may report earlier pictures first.
    await expect.poll(shown, { interval: 5 }).toBe(frame);
  }
});

describe("sound", () => {
  /**
   * Returns the gain with which a layer is heard. Fake players can't be connected to the audio graph, so the gain is
   * set as the player's volume.
   */
  function heard(layer: Layer & { player: Player }, ...around: Layer[]): number {
    // The surrounding layers become C1, C2 and so on, one in each composition, and the clip lies
    // in the last. So the first layer must show C2, the next one C3.
    open(...around.map((outer) => [outer]), [layer]);
    Engine.syncMedia(true);
    return layer.player.muted ? 0 : layer.player.volume;
  }

  test("multiplies the volumes of all compositions around it, mutes included", () => {
    const outer = nested("x", "C2", { volume: 50 });
    const inner = nested("y", "C3", { volume: 50 });
    // 0.8 * 0.5 * 0.5 = 0.2. Further down, a volume of 300 ends up as 1, the most that a media
    // element accepts, and one that isn't a number counts as full volume.
    expect(heard(clip("a", { volume: 80 }), outer, inner)).toBeCloseTo(0.2, 9);
    inner.muted = true;
    expect(heard(clip("a"), outer, inner)).toBe(0);
    expect(heard(clip("a", { muted: true }))).toBe(0);
    expect(heard(clip("a", { volume: 300 }))).toBe(1);
    expect(heard(clip("a", { volume: Number.NaN }))).toBe(1);
  });

  test("adds up where a composition is shown twice at the same time, as in the film", () => {
    const layer = clip("a", { volume: 50 });
    const [one, other] = [nested("x", "C2"), nested("y", "C2", { volume: 40 })];
    open([one, other], [layer]);
    const volumes = [false, true].map((muted) => {
      one.muted = muted;
      Engine.syncMedia(true);
      return layer.player.volume;
    });
    // 0.5 * 1 + 0.5 * 0.4 = 0.7. If the first layer is muted, only the second part is left: 0.2.
    expect(volumes).toEqual([expect.closeTo(0.7, 9), expect.closeTo(0.2, 9)]);
  });

  test("goes down six compositions, not seven", () => {
    // Layer `n0` shows C2, `n1` shows C3 and so on, so a chain of six puts the clip into C7.
    const chain = (n: number) => Array.from({ length: n }, (_, i) => nested(`n${i}`, `C${i + 2}`));
    const [six, seven] = [clip("a"), clip("b")];
    heard(six, ...chain(6));
    heard(seven, ...chain(7));
    expect([six.player.paused, seven.player.paused]).toEqual([false, true]);
  });

  test("of a real element passes the graph at the clip's gain, also when it is wired while playing", () => {
    const layer = clip("a", { volume: 40 });
    layer.rt.audio = new Audio();
    open([layer]);
    Engine.syncMedia(true);
    expect(layer.rt.gain?.gain.value).toBeCloseTo(0.4, 6);
    const { src } = layer.rt;
    // A media element can be connected to only one source node in its lifetime. Wiring everything
    // again must therefore keep the node that exists.
    Engine.ensureAllAudio();
    expect(layer.rt.src).toBe(src);
  });

  test("of a slow clip ends with the clip, although the last of it is still on its way", async () => {
    const layer = clip("a", { speed: 0.5, dur: 2 });
    layer.rt.audio = new Audio();
    open([layer]);
    Engine.syncMedia(true);
    App.state.time = 2.1;
    Engine.syncMedia(true);
    // The gain falls in the real time of the sound context, which the mocked clock doesn't
    // control, so the test has to wait for it.
    await expect.poll(() => layer.rt.gain?.gain.value).toBe(0);
  });

  function realClip(fields: Partial<Layer>): Layer {
    const layer = clip("a", fields);
    layer.rt.audio = new Audio();
    return layer;
  }

  /** Returns the gain that a clip gets when the playhead reaches each of these times. */
  function gainsAt(layer: Layer, ...times: number[]): unknown[] {
    open([layer]);
    return times.map((t) => {
      const applied = vi.spyOn(Engine, "applyGain");
      App.state.time = t;
      Engine.syncMedia(true);
      // This is the gain that the engine asked for, not the value that the node has reached on its
      // ramp. The spy is renewed for each time, so a result can't come from an earlier sync;
      // without a call it is undefined.
      const gain = applied.mock.lastCall?.[1];
      applied.mockRestore();
      return gain;
    });
  }

  test("of a slow clip at the end of the loop leads over to the clips at the start", () => {
    Engine.loop = true;
    // The clip ends together with the composition. Right after the jump to 0 its gain is still 1,
    // so that its last sound can be heard, and at 1 second it is silent.
    expect(gainsAt(realClip({ speed: 0.25, start: 8, dur: 2 }), 9, 0, 1)).toEqual([1, 1, 0]);
  });

  test("of a clip that was slow before needn't fade in at its start", () => {
    const layer = realClip({ speed: 0.5, start: 5, dur: 2 });
    // At 1 second the slow clip is far from its start and silent. At normal speed, the same place
    // gives a gain of 1, so the sound is there at once when the clip begins.
    expect(gainsAt(layer, 6, 1)).toEqual([1, 0]);
    layer.speed = 1;
    expect(gainsAt(layer, 1)).toEqual([1]);
  });

  test.each([
    ["a clip", {}, true],
    ["a muted clip", { muted: true }, false],
    ["a freeze frame", { data: { freeze: true } }, false],
  ])("is expected of %s: %s", (_, fields, expected) => {
    open([nested("x", "C2")], [clip("a", fields)]);
    expect(Engine.hasAudioLayers()).toBe(expected);
    // The same kind of clip has sound, but nothing in the open composition shows C2, so it doesn't
    // count.
    open([], [clip("a")]);
    expect(Engine.hasAudioLayers()).toBe(false);
  });
});

test("the sound context rests where nothing plays, and playback begins as soon as it runs again", async () => {
  // Only timeouts are faked, so that the wait before the context rests can be skipped. Real ones
  // must be back before `expect.poll`, which needs them to try again.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  open([clip("a")]);
  Engine.play();
  Engine.pause();
  const { state } = App;
  const context = Engine.actx!;
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect.poll(() => context.state).toBe("suspended");
  state.time = 0;
  Engine.play();
  pass(0.1);
  // The context isn't running yet, so playback is held. Once it runs, the first frame ends the
  // hold and the second moves the playhead, which is why two steps of 0.1 lead to 0.1.
  expect(state.time).toBe(0);
  await expect.poll(() => context.state).toBe("running");
  pass(0.1);
  pass(0.1);
  expect(state.time).toBeCloseTo(0.1);
  Engine.pause();
});
