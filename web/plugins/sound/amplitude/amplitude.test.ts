/*
 * Builds tones, layers and compositions in a real project and checks the loudness read from them.
 * Sounds are measured into one byte per frame, a level is looked up at a time, and links turn that
 * level into changes of scale, position, rotation, opacity or puppet pins. The setup fills shared
 * objects such as `App` and `Amplitude` once, while each test starts with a new project. The later
 * tests compare what a follower hears before and after a clip is cut, often through nested
 * compositions.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { layerTypes, stateModifiers } from "../../../core/registry";
import "../../../engine/renderer";
import { Renderer } from "../../../engine/renderer/api";
import { LevelGatherer } from "../../../engine/sound/levels";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { pieceAt, piecesOf } from "../../../model/pieces";
import { documentUpgrades, Project, reframed } from "../../../model/project/api";
import { compIn } from "../../../model/project/within";
import { clip, toast } from "../../../model/test-kit";
import { shiftFrom } from "../../../model/tracks/shift";
import { UI } from "../../../ui/api";
import { Amplitude, type AmplitudeLink } from "../amplitude-api";
import { choosing } from "./choices";
import { decode, encode } from "./data";
import { sliderKeys, withoutNeedlessPoints } from "./keys";
import { levels } from "./level";
import { applyLinks, linkedProperties, linking, reframeLinks } from "./links";
import { measure } from "./measure";
import { prefs } from "./prefs";
import { removeTime } from "./remove-time";
import "./refs";

App.Renderer = Renderer;
Object.assign(UI, { toast });
// The stub reports no timeline instances, so model code that asks for them gets an empty list and
// needs no user interface.
App.TimelineSync = { instances: () => [] } as never;
layerTypes.add({ id: "amplitude" });
// The tests call these functions as methods of `Amplitude`, so they have to be merged into it
// before the first test runs.
Object.assign(Amplitude, levels, linking, sliderKeys, prefs, choosing);

beforeEach(() => Project.newProject());

/** Adds an amplitude layer. `bytes` holds the loudness of each frame, at 30 frames a second. */
const amplitude = (bytes: readonly number[], fields: Partial<Layer> = {}): Layer =>
  clip({
    type: "amplitude",
    start: 0,
    dur: bytes.length / 30,
    data: { fps: 30, count: bytes.length, values: encode(Uint8Array.from(bytes)) },
    ...fields,
  });

/**
 * Measures a sound that has half a second of a tone for each amplitude. The right channel is `right` times as loud as
 * the left one.
 */
function tones(amplitudes: readonly number[], { rate = 44_100, right = 0, fps = 30, piece = 1000 } = {}) {
  const gatherer = new LevelGatherer(fps);
  // The sign flips with each sample, so the square of a sample is the squared amplitude throughout
  // its half second. At 44,100 Hz, samples 0 to 22,049 take the first amplitude and the next
  // 22,050 the second.
  const samples = Float32Array.from(
    { length: (amplitudes.length * rate) / 2 },
    (_, i) => amplitudes[Math.floor((2 * i) / rate)]! * (i % 2 ? 1 : -1),
  );
  // The sound arrives in pieces, and a frame may begin in one and end in another. At 44,100 Hz and
  // 30 frames a second a frame has 1470 samples, but a piece has 1000.
  for (let at = 0; at < samples.length; at += piece) {
    const left = samples.slice(at, at + piece);
    // With `right` at 0 the sound is mono; it doesn't get a silent second channel.
    gatherer.add({ t: at / rate, rate, channels: right ? [left, left.map((one) => one * right)] : [left] });
  }
  return gatherer.result();
}

// The last case has 320 samples in a frame and 77 in a piece, so frames and pieces share few
// borders. It also has an odd frame rate, which puts the change of tone at 0.5 s into the middle
// of frame 12.
test.each([
  { rate: 44_100, fps: 30 },
  { rate: 48_000, fps: 24 },
  { rate: 8000, fps: 25, piece: 77 },
])("each frame has the energy of its own samples: %j", (options) => {
  const { duration, channels } = tones([0.5, 0, 1], options);
  // A last frame that is only partly filled counts too: 1.5 s at 25 frames a second are 37.5
  // frames, so 38 are expected.
  expect([duration, channels.length, channels[0]!.length]).toEqual([1.5, 1, Math.ceil(1.5 * options.fps)]);
  const half = options.fps / 2;
  // Energy is the mean of the squared samples, so an amplitude of 0.5 gives 0.25. The last frame
  // still reaches 1, which shows that a partly filled frame is divided by the samples it has and
  // not by a full frame's number.
  expect(channels[0]![0]).toBeCloseTo(0.25, 3);
  expect(channels[0]![Math.ceil(half) + 1]).toBe(0);
  expect(channels[0]!.at(-1)).toBeCloseTo(1, 3);
});

test("levels: channels, sensitivity, a slow fall, and silence", () => {
  const sound = tones([0.5, 0.25], { right: 0.5 });
  const at = (options: object, frame: number) =>
    decode(measure(sound, { smooth: 0, ...options }).values)[frame];
  // Levels are relative to the loudest frame: amplitude 0.5 becomes 255 and 0.25 becomes 128. A
  // gain of 0.5 halves the peak to 128, and a gain of 9 on the quiet part stops at 255 instead of
  // overflowing the byte.
  expect([at({}, 0), at({}, 20), at({ gain: 0.5 }, 0), at({ gain: 9 }, 20)]).toEqual([255, 128, 128, 255]);
  const [both, left, right] = (["both", "left", "right"] as const).map((channel) =>
    measure(sound, { channel }),
  );
  // The right channel is half as loud, yet gives the same text, because each choice of channel is
  // scaled by its own peak.
  expect([left!.values, right!.values]).toEqual([both!.values, both!.values]);
  const falling = decode(measure(sound, { smooth: 200 }).values);
  expect(falling[15]! - falling[16]!).toBeLessThan(40);
  // Silence has a peak of 0, by which nothing can be scaled. One second still has to give its 30
  // frames, all of them 0.
  const silent = decode(measure(tones([0, 0])).values);
  expect([silent.length, Math.max(...silent)]).toEqual([30, 0]);
});

test("the level at a time: between two frames, at the ends, outside the clip, with a damaged text", () => {
  // The three frames last 0.1 s, but the clip lasts from 1 s to 10 s. At 9 s the last frame is
  // therefore held: 51 / 255 = 0.2.
  const layer = amplitude([0, 255, 51], { start: 1, dur: 9 });
  const at = (t: number) => Amplitude.valueAt(layer, t);
  expect([1, 1 + 0.5 / 30, 1 + 1 / 30, 9].map(at)).toEqual([0, expect.closeTo(0.5), expect.closeTo(1), 0.2]);
  // The end is exclusive: at 10 s the clip is over and the level is 0, just as before its start.
  expect([0.9, 10].map(at)).toEqual([0, 0]);
  expect(Amplitude.valueAt("L99", 1)).toBe(0);
  // These fields replace the whole `data` object, so the frame rate and the count are absent as
  // well as the text being unreadable. The level has to be 0 without an exception.
  expect(Amplitude.valueAt(amplitude([], { dur: 9, data: { values: "%%%" } }), 1)).toBe(0);
});

test("times go through nested compositions, through the layer that is being drawn", () => {
  const child = Project.createComp({ name: "Miệng" });
  const own = App.project.comp.id;
  const first = clip({ type: "comp", data: { compId: child }, start: 2, srcOffset: 0.5, dur: 5 });
  const second = clip({ type: "comp", data: { compId: child }, start: 10, dur: 5 });
  // Nothing is being drawn, so the first of the two clips counts: 2 + 1 - 0.5 = 2.5. The way back
  // in the next line is 3 - 2 + 0.5 = 1.5.
  expect(Amplitude.mapTime(child, own, 1)).toBe(2.5);
  expect(Amplitude.mapTime(own, child, 3)).toBe(1.5);
  // A time stays as it is within one composition, and also if the composition isn't placed
  // anywhere.
  expect([Amplitude.mapTime(own, own, 3), Amplitude.mapTime(Project.createComp(), own, 3)]).toEqual([3, 3]);
  // `Renderer.nest` marks a clip as the one being drawn while the callback runs. The second clip
  // starts at 10 s without an offset, so 1 s inside it is 11 s outside.
  const seen = [first, second].map((layer) =>
    Renderer.nest(layer, child, () => Amplitude.mapTime(child, own, 1)),
  );
  expect(seen).toEqual([2.5, 11]);
  // While nothing is drawn, for example in a panel, the clip through which the user has entered the composition
  // counts.
  Inplace.st = { hostId: own, chain: [second.id], childId: child };
  expect(Amplitude.mapTime(child, own, 1)).toBe(11);
  Inplace.st = null;
});

test("who follows a clip that was cut follows the piece on show", () => {
  const layer = amplitude(Array(60).fill(255));
  const mouth = clip();
  const second = Project.split(layer, 1)!;
  second.start = 5;
  // The id is that of the first piece, which ends at 1 s. At 1.5 s neither piece is on show, so
  // the level is 0, and at 5.5 s the moved second piece answers for the same id.
  expect([0.5, 1.5, 5.5].map((t) => Amplitude.valueAt(layer.id, t, mouth))).toEqual([1, 0, 1]);
});

const link = (fields: Partial<AmplitudeLink>): AmplitudeLink => ({
  prop: "scale",
  amp: "",
  min: 100,
  max: 200,
  thr: 0,
  ...fields,
});

// Below the threshold the minimum holds, and the rest of the range is stretched. For a threshold
// of 0.5, level 191 is 0.749, and (0.749 - 0.5) / 0.5 is about 0.5, which gives 150. A threshold
// above 1 must still let the full level reach the maximum.
test.each([
  [0.5, 102, 100],
  [0.5, 191, 150],
  [0.5, 255, 200],
  [1.2, 255, 200],
  [0, 51, 120],
])("with threshold %s the level %s gives %s", (thr, byte, value) => {
  const { id } = amplitude([byte], { dur: 5 });
  expect(Amplitude.linkValue(link({ amp: id, thr }), 1, clip())).toBeCloseTo(value, 0);
});

test("links of a layer work together; one without an amplitude layer does nothing", () => {
  const { id: amp } = amplitude([255], { dur: 5 });
  const layer = clip({ pos: [50, 50] });
  // The level is 1, so each link that has an amplitude layer gives its maximum. Scales multiply
  // (1.3 * 1.3 = 1.69), while position and rotation are added to the layer's own values. Opacity
  // is a percentage that acts as a factor.
  layer.links = [
    link({ amp, max: 130 }),
    link({ amp, max: 130 }),
    link({ amp, prop: "posY", min: 0, max: -40 }),
    link({ amp, prop: "rotation", min: 0, max: 15 }),
    link({ amp, prop: "opacity", min: 0, max: 50 }),
    link({ amp: "", prop: "posX", max: 900 }),
    link({ amp, prop: "pinY:p1", min: 0, max: -30 }),
    link({ amp, prop: "pinY:p1", min: 0, max: -3 }),
  ];
  const state = Renderer.layerState(layer, 1);
  applyLinks(layer, 1, state);
  expect(state).toMatchObject({ scale: [169, 169], pos: [50, 10], rot: 15, opacity: 0.5 });
  // Links to the same pin and axis add up, -30 - 3 = -33, and an axis without a link gives 0.
  expect([Amplitude.linkOffset(layer, "pinY:p1", 1), Amplitude.linkOffset(layer, "pinX:p1", 1)]).toEqual([
    -33, 0,
  ]);
  // An id whose layer doesn't exist differs from an empty one: it counts as silence, so the
  // minimum of 50 is applied instead of the link being skipped.
  layer.links = [link({ amp: "L99", min: 50 })];
  const gone = Renderer.layerState(layer, 1);
  applyLinks(layer, 1, gone);
  expect(gone.scale).toEqual([50, 50]);
});

const points = (...values: number[]) => values.map((v, i) => ({ t: i / 10, v }));

test("a layer that a sound moves stays at loud and at silent moments when it gets a scaled, mirrored parent", () => {
  const sound = amplitude([0, 255, 128, 0]);
  const moving = ["posX", "posY", "rotation"].map((prop) => link({ amp: sound.id, prop, min: 0, max: -40 }));
  const links = [...moving, link({ amp: sound.id, prop: "scaleY", min: 100, max: 170 })];
  // `add` returns a function that takes the entry out again. The calls at the end of the test keep
  // these two from acting on the layers of later tests.
  const drivers = [
    stateModifiers.add({ id: "amplitude-links", run: applyLinks, changes: linkedProperties }),
    reframed.add({ id: "amplitude-links", run: reframeLinks }),
  ];
  const layer = clip({ dur: 9, pos: [5, 6], links });
  // Frames 0 to 2 cover silence, full loudness and about half of it. Adding 0 turns a rounded -0
  // into 0, since `toEqual` treats the two as different.
  const course = () =>
    [0, 1, 2].map((n) =>
      Renderer.worldMatrix(layer, n / 30).map((value) => Math.round(value * 1e4) / 1e4 + 0),
    );
  const before = course();
  // The parent halves and mirrors the layer, so the link ranges have to be converted along with
  // its position. Removing the parent must bring back the old maxima, not just the same picture.
  Project.setParent(layer, clip({ dur: 9, scale: [-50, 50], pos: [30, 0] }));
  expect(course()).toEqual(before);
  Project.setParent(layer, null);
  expect([course(), layer.links!.map(({ max }) => max)]).toEqual([before, [-40, -40, -40, 170]]);
  for (const stop of drivers) stop();
});

test("of a level only the points stay that its shape needs", () => {
  // The point at 0.1 s lies on the line between its neighbours and goes. Those at 0.2 s and 0.3 s
  // are the corners of the rise and have to stay.
  expect(withoutNeedlessPoints(points(0, 0, 0, 50, 50), 0.5).map(({ t }) => t)).toEqual([0, 0.2, 0.3, 0.4]);
  expect(withoutNeedlessPoints(points(...Array(50_000).fill(7)), 0.5)).toHaveLength(2);
  expect(withoutNeedlessPoints(points(0, 10, 20, 30), 0.5)).toHaveLength(2);
  expect(withoutNeedlessPoints(points(0, 1), 0.5)).toHaveLength(2);
});

test("slider keyframes begin where the trimmed clip does, and can be pasted onto numbers and pairs", () => {
  // The trimmed clip skips the silent first second of its data and shows the loud one from 3 s on.
  // Keyframes of the hidden part would show up as values below 100. Since the level is constant,
  // two remain, at the first and at the last frame, 29 / 30 s later.
  const layer = amplitude([...Array(30).fill(0), ...Array(30).fill(255)], { start: 3, srcOffset: 1, dur: 1 });
  const keys = Amplitude.makeKeys(layer);
  expect(keys.map(({ t, v }) => [t, v])).toEqual([
    [3, 100],
    [expect.closeTo(3 + 29 / 30), 100],
  ]);
  const target = clip();
  // The first keyframe lands on the given time and the others keep their distance from it. Scale
  // is stored as a pair, so each number is doubled into one.
  Amplitude.pasteKeys(points(20, 40), target, "scale", 1);
  Amplitude.pasteKeys(points(20, 40), target, "rotation", 1);
  expect(target.keys.scale!.map(({ t, v }) => [t, v])).toEqual([
    [1, [20, 20]],
    [1.1, [40, 40]],
  ]);
  expect(target.keys.rotation!.map(({ v }) => v)).toEqual([20, 40]);
  expect(Amplitude.pasteKeys(points(20, 40), target, "nothing", 1)).toEqual([]);
});

test("the ordinary paste leaves slider keyframes to the selected property, and only those", () => {
  const layer = amplitude([255]);
  const target = clip();
  const clipOf = (prop: string) => ({ t0: 0, items: [{ prop, t: 2, v: 30, interp: "linear" as const }] });
  App.state.selectedProp = { layerId: target.id, prop: "scale" };
  // The result tells the caller whether the paste was dealt with here; on false the ordinary paste
  // has to go on.
  expect([
    Amplitude.pasteFromKeyClip(clipOf("pos")),
    Amplitude.pasteFromKeyClip(clipOf("ampSlider")),
  ]).toEqual([false, true]);
  expect(Anim.value(target, "scale", 0)).toEqual([30, 30]);
  expect(toast).toHaveBeenLastCalledWith("Đã dán 1 keyframe biên độ vào Tỉ lệ");
  // If the slider itself is selected, the keyframes are going back to an amplitude layer, which is
  // left to the ordinary paste.
  App.state.selectedProp = { layerId: layer.id, prop: "ampSlider" };
  expect(Amplitude.pasteFromKeyClip(clipOf("ampSlider"))).toBe(false);
});

test("without a store the defaults hold; each kind of target has its range", () => {
  expect(Amplitude.keysPrefs.save({ smooth: -5, gain: Number.NaN })).toMatchObject({ smooth: 0, gain: 1 });
  expect(Amplitude.linkPrefs.defaultsFor("posY")).toEqual({ min: 0, max: -40, thr: 0 });
  expect(Amplitude.linkPrefs.defaultsFor("pinX:p9")).toEqual({ min: 0, max: -30, thr: 0 });
  // The range is remembered under the axis without the pin's id, so it can serve other pins too.
  expect(Amplitude.linkPrefs.remember(link({ prop: "pinY:p1", amp: "L1" })).byProp).toHaveProperty("pinY");
});

test("links from a damaged file do nothing, and keep no layer from being drawn", () => {
  const layer = clip({ links: [null, "x", { amp: "L9", prop: "scale", min: "a" }] as never });
  const other = clip({ links: "x" as never });
  documentUpgrades.get("amplitude")!.run([...App.project.comps.values()]);
  // Entries that aren't objects are dropped. A link that can be read stays, with 0 for each number
  // that is damaged or absent, and a `links` value that isn't a list is removed as a whole.
  expect(layer.links).toEqual([{ amp: "L9", prop: "scale", min: 0, max: 0, thr: 0 }]);
  expect(other).not.toHaveProperty("links");
});

test("who follows a sound inside a composition goes on to hear it when that is cut", () => {
  const inner = Project.createComp({ duration: 6 });
  // The level rises by one byte a frame, so a wrong time or piece gives another value: 80 at 1 s
  // and 200 at 5 s.
  const sound = Project.withComp(inner, () => amplitude(Array.from({ length: 180 }, (_, i) => 50 + i)));
  const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: inner } });
  const layer = clip({ type: "solid", start: 0, dur: 6, links: [link({ amp: sound.id })] });
  const heard = () => [1, 5].map((t) => Amplitude.linkValue(layer.links![0]!, t, layer));
  const before = heard();
  Project.split(host, 3);
  expect(heard()).toEqual(before);
  Project.removeLayers([host.id]);
  // Only the second piece is left, and it alone has to provide the level at 5 s, although the link
  // was made before the cut.
  expect(heard()[1]).toBe(before[1]);
});

test.each([
  [0, 10],
  [10, 0],
])(
  "a composition is shown from %s s and %s s: a cut of either leaves those alone that a sound in it drives",
  (...starts) => {
    const inner = Project.createComp({ duration: 20 });
    const sound = Project.withComp(inner, () => amplitude(Array.from({ length: 180 }, (_, i) => 50 + i)));
    const layer = clip({ type: "solid", start: 0, dur: 20, links: [link({ amp: sound.id })] });
    const hosts = starts.map((start) => clip({ type: "comp", start, dur: 6, data: { compId: inner } }));
    const heard = () => [1, 5, 11, 15].map((t) => Amplitude.linkValue(layer.links![0]!, t, layer));
    const before = heard();
    // Two levels and the minimum make three values. The layer hears the sound through one of the
    // two clips, so the times at which just the other is on show both give the minimum.
    expect(new Set(before).size).toBe(3);
    for (const host of hosts) {
      Project.split(host, host.start + 3);
      expect(heard()).toEqual(before);
    }
  },
);

test("a clip that grows with a sound inside it follows what is heard through it, however often that is shown", () => {
  const inner = Project.createComp({ duration: 6 });
  const sound = Project.withComp(inner, () => amplitude(Array.from({ length: 180 }, (_, i) => 50 + i)));
  const hosts = [0, 10].map((start) => clip({ type: "comp", start, dur: 6, data: { compId: inner } }));
  // Each clip follows the sound inside itself, so its own start counts: 5 s after either start the
  // level is the same.
  const heard = () => hosts.map((host) => Amplitude.valueAt(sound.id, host.start + 5, host));
  const before = heard();
  expect(before).toEqual([before[0], before[0]]);
  Project.split(hosts[1]!, 12);
  expect(Amplitude.valueAt(sound.id, 5, hosts[0]!)).toBe(before[0]);
});

test.each([0, 2.5])(
  "a mouth inside a character's composition hears the voice beside the character, also after the scene is cut (voice from %s s)",
  (start) => {
    const [scene, face] = [Project.createComp({ duration: 6 }), Project.createComp({ duration: 6 })];
    const mouth = Project.withComp(face, () => clip({ type: "solid", dur: 6 }));
    const sound = Project.withComp(scene, () => {
      clip({ type: "comp", start: 3, dur: 3, data: { compId: face } });
      return amplitude(
        Array.from({ length: 180 }, (_, i) => 50 + i),
        { start },
      );
    });
    // With a range from 0 to 1 the link value is the level itself, so a value above 0 proves that
    // the voice is heard.
    mouth.links = [link({ amp: sound.id, min: 0, max: 1 })];
    const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: scene } });
    const heard = () => {
      // After the cut the piece on show at 4 s has to be looked up again, along with the character
      // in its composition. The character starts at 3 s, so 1 s in the face is 4 s in the scene.
      const part = pieceAt(host, 4);
      const character = compIn(part)!.layers.find(({ type }) => type === "comp")!;
      const level = () => Amplitude.linkValue(mouth.links![0]!, 1, mouth);
      return Renderer.nest(part, part.data.compId!, () => Renderer.nest(character, face, level));
    };
    const before = heard();
    expect(before).toBeGreaterThan(0);
    Project.split(host, 2);
    expect(heard()).toBe(before);
  },
);

test("if a cut goes through a character, each part of it follows the voice of its own part", () => {
  const [scene, face] = [Project.createComp({ duration: 6 }), Project.createComp({ duration: 6 })];
  const mouth = Project.withComp(face, () => clip({ type: "solid", dur: 6 }));
  const sound = Project.withComp(scene, () => {
    clip({ type: "comp", dur: 6, data: { compId: face } });
    return amplitude(Array.from({ length: 180 }, (_, i) => 50 + i));
  });
  mouth.links = [link({ amp: sound.id })];
  const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: scene } });
  const parts = [host, Project.split(host, 2)!].map((part) => compIn(part)!.layers);
  // The link inside each part's character has to name the amplitude layer of that same part. An
  // unchanged id in both would tie one part to the voice of the other.
  const leaders = parts.map((layers) => compIn(layers.find(compIn)!)!.layers[0]!.links![0]!.amp);
  expect(leaders).toEqual(parts.map((layers) => layers.find(({ type }) => type === "amplitude")!.id));
});

test("after a cut, a mouth follows a new recording of its voice, but never another voice of the same name", () => {
  const [scene, face] = [Project.createComp({ duration: 6 }), Project.createComp({ duration: 6 })];
  const mouth = Project.withComp(face, () => clip({ type: "solid", dur: 6 }));
  const voice = (level: number, start: number, dur: number) =>
    amplitude(Array(dur * 30).fill(level), { name: "Thoại", start });
  const own = Project.withComp(scene, () => {
    // The offset equals the start, so times in the face and in the scene are the same for both
    // clips.
    for (const start of [0, 2])
      clip({ type: "comp", start, dur: start + 2, srcOffset: start, data: { compId: face } });
    voice(200, 3, 3);
    return voice(100, 0, 3);
  });
  const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: scene } });
  const second = Project.split(host, 2)!;
  const heard = () =>
    [2.5, 5].map((t) => {
      const character = compIn(second)!.layers.find(({ type }) => type === "comp")!;
      const level = () => Math.round(Amplitude.valueAt(own.id, t, mouth) * 255);
      return Renderer.nest(second, second.data.compId!, () => Renderer.nest(character, face, level));
    });
  // At 5 s the other voice, with level 200 and the same name, is playing. The 0 shows that a
  // shared name alone isn't enough to be followed.
  expect(heard()).toEqual([100, 0]);
  const copy = compIn(second)!.layers.find(({ origin }) => origin === own.id)!;
  Project.withComp(second.data.compId!, () => Project.removeLayers([copy.id]));
  expect(heard()).toEqual([0, 0]);
  // The new recording covers 2 s to 3 s, where the removed copy of the voice was. The mouth takes
  // it up there and stays silent at 5 s.
  Project.withComp(second.data.compId!, () => voice(150, 2, 1));
  expect(heard()).toEqual([150, 0]);
});

test("a mouth stays silent to sentences that only another part of its cut scene contains", () => {
  const [scene, face] = [Project.createComp({ duration: 6 }), Project.createComp({ duration: 2 })];
  const mouth = Project.withComp(face, () => clip({ type: "solid", dur: 2 }));
  const sentences = Project.withComp(scene, () =>
    [0, 4].map((start) => {
      clip({ type: "comp", start, dur: 2, data: { compId: face } });
      return amplitude(Array(60).fill(100 + start), { start });
    }),
  );
  mouth.links = sentences.map(({ id }) => link({ amp: id }));
  const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: scene } });
  // The cut at 3 s falls between the sentences, so each part keeps one. The link to the other
  // sentence must give 0 instead of falling back to the one that is there.
  const heard = [host, Project.split(host, 3)!].map((part) => {
    const character = compIn(part)!.layers.find(({ type }) => type === "comp")!;
    const levels = () => mouth.links!.map(({ amp }) => Math.round(Amplitude.valueAt(amp, 1, mouth) * 255));
    return Renderer.nest(part, part.data.compId!, () => Renderer.nest(character, face, levels));
  });
  expect(heard).toEqual([
    [100, 0],
    [0, 104],
  ]);
});

test("a mouth in one composition goes on following a sound in another one when that is cut", () => {
  const [face, voice] = [Project.createComp({ duration: 6 }), Project.createComp({ duration: 6 })];
  const sound = Project.withComp(voice, () => amplitude(Array.from({ length: 180 }, (_, i) => 50 + i)));
  const mouth = Project.withComp(face, () => clip({ type: "solid", dur: 6 }));
  clip({ type: "comp", start: 0, dur: 6, data: { compId: face } });
  const host = clip({ type: "comp", start: 0, dur: 6, data: { compId: voice } });
  // Neither composition contains the other, so a time goes up from the face to the main
  // composition and down into the voice. After the cut, 5 s has to lead into the second piece.
  const heard = () => [1, 5].map((t) => Amplitude.valueAt(sound.id, t, mouth));
  const before = heard();
  Project.split(host, 3);
  expect(heard()).toEqual(before);
});

test("a pause that is removed from all rows is removed from the loudness of a cut sound, and comes back with undo", () => {
  // This entry replaces the plain one from the setup. `inStepWith` names the sound that the
  // loudness belongs to, so that time is removed from the two together.
  layerTypes.add({
    id: "amplitude",
    removeTime,
    inStepWith: (layer) => App.getLayer(layer.data.srcId as string),
  });
  const sound = clip({ type: "audio", start: 0, dur: 3 });
  // Each level equals its frame number, so a level divided by 30 tells which second of the sound
  // is heard.
  const layer = amplitude(Array.from({ length: 90 }, (_, i) => i));
  layer.data.srcId = sound.id;
  const levelsAt = (...times: number[]) => times.map((t) => Math.round(Amplitude.valueAt(layer.id, t) * 255));
  const remove = () =>
    App.edit("Xóa", () => {
      const shift = shiftFrom(2, { allRows: true });
      // Both calls belong to one shift, and the last distance counts: 1 s is removed in the end,
      // not 1.5 s.
      shift.apply(-0.5);
      shift.apply(-1);
    });
  remove();
  // The sound goes on, since it wasn't cut here.
  expect([levelsAt(0.5, 1, 2.5), App.getLayer(layer.id)!.dur]).toEqual([[15, 30, 75], 3]);
  App.edit("Cắt", () => Project.split(App.getLayer(sound.id)!, 2));
  remove();
  // The second from 1 s to 2 s is gone: at 1 s frame 60 is heard, and the clip lasts 2 s. The
  // layer is fetched by its id each time because undo may replace the object.
  expect([levelsAt(0.5, 1, 1.5), App.getLayer(layer.id)!.dur]).toEqual([[15, 60, 75], 2]);
  App.History.undo();
  expect([levelsAt(1, 2), App.getLayer(layer.id)!.dur]).toEqual([[30, 60], 3]);
  // The second part of the sound loses its first half.
  App.edit("Cắt đầu", () => {
    const [shortened] = piecesOf(App.getLayer(sound.id)!).slice(-1);
    // The shortened piece is excluded from the move, as it loses time at its own start. What was
    // heard at 2.5 s moves to 2 s, hence level 75.
    shiftFrom(3, { allRows: true, exclude: [shortened!.id], shortened }).apply(-0.5);
  });
  expect([levelsAt(1, 2), App.getLayer(layer.id)!.dur]).toEqual([[30, 75], 2.5]);
});
