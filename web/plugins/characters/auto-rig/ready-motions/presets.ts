/*
 * Turns a compact text notation into the table of ready-made motions, once, while the module
 * loads. The text of a motion is split into lines, each line into a body part, a kind of movement
 * and keyframes, and the result is a list of tracks that `MotionWriter` can write to a character.
 * The keyframes hold differences from the pose at rest, not final values, so one table serves
 * characters of any size and pose. Two further lists refer to the motions by their keys in the
 * table, so a renamed key must be changed there too.
 */
import type { MotionDef, MotionKey, MotionTrack } from "../../auto-rig-api";

/**
 * Parses the keyframes of a repeated movement. They are written as time:value, with times from 0 (start of a
 * repetition) to 1 (end). For example, "0:15 .5:-30 1:15" turns an arm from 15° to −30° and back.
 *
 * A text without times is a single angle in degrees, at which an arm is held still.
 */
function keysOf(text: string): MotionTrack[2] {
  // The type of the result decides how the track is written: for a number, `MotionWriter.write`
  // raises the joint once and holds it there, while an array is repeated in each cycle. So "150"
  // becomes the number 150, but "0:150 1:150" would become two keyframes that are written again in
  // every repetition.
  if (!text.includes(":")) return Number(text);
  // Pairs must be separated by exactly one space, because a second space would produce an empty
  // pair, which becomes `[0]`, a keyframe without a value. "0:15 .5:-30 1:15" becomes `[[0, 15],
  // [.5, -30], [1, 15]]`. Time 1 of a repetition is the same moment as time 0 of the next, so a
  // movement should end with the value with which it starts, or it jumps where the repetitions
  // meet. The cast is needed because `map` returns plain number arrays, not pairs.
  return text.split(" ").map((pair) => pair.split(":").map(Number) as unknown as MotionKey);
}

/**
 * Creates a motion, such as waving. `period` is the duration of one repetition in seconds, `ramp` that of the
 * transition from the pose at rest.
 *
 * Each line describes a movement: the body part, the kind of movement (such as "rotation") and the keyframes.
 */
function motion(label: string, period: number, ramp: number, lines: string): MotionDef {
  // `trim` removes only the whitespace around the whole text, so all lines but the first still
  // have the indentation of the template literal here. A blank line between two movements isn't
  // removed either, and the pattern below doesn't match it. The order of the lines is kept. Two
  // lines may move the same part, even the same property: "hong posX" and "hong posY" in `runAway`
  // both write the position, and `MotionWriter` merges them into one keyframe.
  const tracks = lines
    .trim()
    .split("\n")
    .map((line): MotionTrack => {
      // The first two groups stop at a space, while the last one takes the rest of the line, since
      // the keyframes contain spaces themselves. "    tay_tren_R outHold 150" gives "tay_tren_R",
      // "outHold" and "150". For a line that doesn't match, `exec` returns null and the
      // destructuring throws while the module loads, so one mistyped line makes the whole table
      // unavailable, not just its motion.
      const [, part, kind, keys] = /^\s*(\S+) (\S+) (.+)$/.exec(line)!;
      // The tuple has the order that `MotionWriter.write` destructures. Names aren't checked here:
      // a part that the character lacks is skipped later, and an unknown kind is written as a
      // rotation. The kind also sets the unit of the values. "out" and "fw" are degrees, whose
      // sign is adapted to the side of the body or the direction of view, so both arms in `jump`
      // can say 150. "scaleY" is a fraction added to the scale (100 with .015 becomes 101.5), and
      // "posY" is a fraction of the height in `course`.
      return [part!, kind!, keysOf(keys!)];
    });
  // Spreading 0 adds nothing, so a motion without a transition has no `ramp` field at all, and
  // code that reads it must expect undefined instead of 0. For example, `wave` gets `ramp: 0.35`,
  // while `walk` has only a label, a period and tracks. In this table, the motions with an
  // "outHold" track are the ones with a ramp, which gives the arm time to rise to the held angle.
  return { label, period, ...(ramp && { ramp }), tracks };
}

/**
 * The ready-made motions: displayed name, duration of one cycle and of the transition from the pose at rest in
 * seconds, and one line for each movement of a body part.
 *
 * Example: "than scaleY 0:0 .5:.015 1:0" makes the torso ("than") 1.5 % taller until the middle of the cycle (.5),
 * and normal again until its end (1).
 */
export const MOTIONS: Record<string, MotionDef> = {
  idle: motion(
    "Đứng thở",
    3,
    0,
    `than scaleY 0:0 .5:.015 1:0
    dau rotation 0:0 .5:1.5 1:0
    tay_tren_R out 0:0 .5:2.5 1:0
    tay_tren_L out 0:0 .5:2.5 1:0
    toc_truoc rotation 0:0 .5:1 1:0
    toc_sau rotation 0:0 .5:-1 1:0
    hong posY 0:0 .5:.003 1:0`,
  ),
  wave: motion(
    "Vẫy tay",
    0.8,
    0.35,
    `tay_tren_R outHold 150
    tay_duoi_R out 0:15 .5:-30 1:15
    ban_tay_R out 0:10 .5:-12 1:10
    dau rotation 0:0 .5:-3 1:0
    than rotation 0:0 .5:-1 1:0`,
  ),
  walk: motion(
    "Đi bộ tại chỗ",
    1,
    0,
    `dui_L fw 0:25 .5:-25 1:25
    dui_R fw 0:-25 .5:25 1:-25
    ong_chan_L fw 0:0 .5:0 .75:-40 1:0
    ong_chan_R fw 0:0 .25:-40 .5:0 1:0
    ban_chan_L fw 0:0 .5:10 .75:0 1:0
    ban_chan_R fw 0:10 .25:0 .5:0 1:10
    tay_tren_L fw 0:-18 .5:18 1:-18
    tay_tren_R fw 0:18 .5:-18 1:18
    tay_duoi_L fw 0:5 .5:15 1:5
    tay_duoi_R fw 0:15 .5:5 1:15
    hong posY 0:0 .25:-.012 .5:0 .75:-.012 1:0
    than fw 0:2 .25:3 .5:2 .75:3 1:2
    dau fw 0:-1 .25:0 .5:-1 .75:0 1:-1`,
  ),
  run: motion(
    "Chạy",
    0.6,
    0,
    `dui_L fw 0:45 .5:-40 1:45
    dui_R fw 0:-40 .5:45 1:-40
    ong_chan_L fw 0:-15 .35:-10 .75:-85 1:-15
    ong_chan_R fw 0:-38 .25:-85 .5:-15 .85:-10 1:-38
    tay_tren_L fw 0:-40 .5:40 1:-40
    tay_tren_R fw 0:40 .5:-40 1:40
    tay_duoi_L fw 0:60 .5:70 1:60
    tay_duoi_R fw 0:70 .5:60 1:70
    hong posY 0:0 .25:-.035 .5:0 .75:-.035 1:0
    than fw 0:9 .25:11 .5:9 .75:11 1:9
    dau fw 0:-4 1:-4`,
  ),
  jump: motion(
    "Nhảy",
    1.2,
    0,
    `hong posY 0:0 .2:.06 .45:-.28 .7:0 .8:.045 1:0
    tay_tren_R out 0:0 .2:-15 .45:150 .7:30 .8:5 1:0
    tay_tren_L out 0:0 .2:-15 .45:150 .7:30 .8:5 1:0
    tay_duoi_R out 0:0 .45:20 .7:10 1:0
    tay_duoi_L out 0:0 .45:20 .7:10 1:0
    dui_R out 0:0 .2:4 .45:10 .7:4 1:0
    dui_L out 0:0 .2:4 .45:10 .7:4 1:0
    ong_chan_R out 0:0 .45:-8 1:0
    ong_chan_L out 0:0 .45:-8 1:0
    than scaleY 0:0 .2:-.04 .45:.03 .7:0 .8:-.03 1:0
    dau rotation 0:0 .45:-3 .8:2 1:0`,
  ),
  nod: motion(
    "Gật đầu",
    0.8,
    0,
    `dau scaleY 0:0 .3:-.06 .65:.01 1:0
    dau posY 0:0 .3:.006 .65:0 1:0
    dau rotation 0:0 .3:3 .65:-1 1:0`,
  ),
  talk: motion(
    "Nói chuyện múa tay",
    1.6,
    0,
    `tay_tren_R out 0:8 .25:42 .5:20 .75:36 1:8
    tay_duoi_R out 0:8 .25:40 .5:18 .75:34 1:8
    ban_tay_R out 0:-8 .25:18 .5:0 .75:12 1:-8
    tay_tren_L out 0:6 .4:28 .7:12 1:6
    tay_duoi_L out 0:6 .4:32 .7:14 1:6
    dau rotation 0:0 .25:4 .6:-2 1:0
    dau posY 0:0 .25:.004 .5:0 .75:.004 1:0
    than rotation 0:0 .3:2 .7:-2 1:0
    than scaleY 0:0 .5:.012 1:0
    hong posY 0:0 .5:.004 1:0`,
  ),
  point: motion(
    "Chỉ tay",
    1.5,
    0.28,
    `tay_tren_R outHold 115
    tay_duoi_R out 0:4 .2:18 .45:8 .65:16 1:4
    ban_tay_R out 0:5 .2:12 .6:7 1:5
    tay_tren_L out 0:0 .4:-8 1:0
    than rotation 0:0 .3:8 .7:6 1:0
    dau rotation 0:0 .3:6 .7:4 1:0
    hong posY 0:0 .5:.006 1:0`,
  ),
  shrug: motion(
    "Nhún vai (bó tay)",
    1.4,
    0.3,
    `tay_tren_R outHold 70
    tay_tren_L outHold 70
    tay_duoi_R out 0:25 .4:40 .7:36 1:25
    tay_duoi_L out 0:25 .4:40 .7:36 1:25
    ban_tay_R out 0:15 .4:25 .7:22 1:15
    ban_tay_L out 0:15 .4:25 .7:22 1:15
    dau rotation 0:0 .4:8 .7:7 1:0
    than scaleY 0:0 .35:-.03 .7:-.02 1:0
    hong posY 0:0 .4:.01 1:0`,
  ),
  shakeHead: motion(
    "Lắc đầu",
    0.7,
    0,
    `dau rotation 0:0 .25:18 .75:-18 1:0
    than rotation 0:0 .3:-2 .8:2 1:0
    toc_truoc rotation 0:0 .35:-6 .85:6 1:0
    toc_sau rotation 0:0 .4:-4 .9:4 1:0`,
  ),
  scratchHead: motion(
    "Gãi đầu bối rối",
    1.2,
    0.3,
    `tay_tren_R outHold 145
    tay_duoi_R out 0:28 .25:6 .5:28 .75:8 1:28
    ban_tay_R out 0:-14 .25:12 .5:-12 .75:10 1:-14
    dau rotation 0:0 .3:7 .8:5 1:0
    than rotation 0:0 .5:2 1:0
    tay_tren_L out 0:0 .5:4 1:0`,
  ),
  startle: motion(
    "Giật mình bật lùi",
    1,
    0,
    `hong posY 0:0 .12:.04 .3:-.08 .5:.02 .65:0 1:0
    tay_tren_R out 0:0 .12:20 .3:130 .6:90 1:0
    tay_tren_L out 0:0 .12:20 .3:130 .6:90 1:0
    tay_duoi_R out 0:0 .3:25 .6:15 1:0
    tay_duoi_L out 0:0 .3:25 .6:15 1:0
    than rotation 0:0 .12:0 .3:-12 .6:-8 1:0
    dau rotation 0:0 .12:6 .3:-8 .6:-4 1:0
    dui_L out 0:0 .3:8 .6:4 1:0
    dui_R out 0:0 .3:8 .6:4 1:0`,
  ),
  laugh: motion(
    "Cười rung người",
    0.45,
    0,
    `than scaleY 0:-.02 .5:.06 1:-.02
    than rotation 0:-2 .5:3 1:-2
    hong posY 0:.02 .5:-.008 1:.02
    dau rotation 0:-14 .5:-8 1:-14
    dau posY 0:.004 .5:-.008 1:.004
    tay_tren_R out 0:15 .5:28 1:15
    tay_tren_L out 0:15 .5:28 1:15
    tay_duoi_R out 0:8 .5:20 1:8
    tay_duoi_L out 0:8 .5:22 1:8`,
  ),
  angry: motion(
    "Tức giận vung tay",
    0.65,
    0,
    `tay_tren_R fw 0:40 .5:-50 1:40
    tay_tren_L fw 0:-35 .5:45 1:-35
    tay_duoi_R fw 0:50 .5:20 1:50
    tay_duoi_L fw 0:20 .5:50 1:20
    than fw 0:6 .25:14 .5:6 .75:14 1:6
    dau fw 0:2 .25:8 .5:2 .75:8 1:2
    hong posY 0:.01 .25:-.018 .5:.01 .75:-.018 1:.01
    dui_L fw 0:0 .5:10 1:0
    dui_R fw 0:12 .5:0 1:12
    ong_chan_L fw 0:0 .5:-8 1:0
    ong_chan_R fw 0:-6 .5:0 1:-6`,
  ),
  sad: motion(
    "Buồn rũ vai",
    2.4,
    0,
    `than rotation 0:8 .5:11 1:8
    than scaleY 0:-.04 .5:-.055 1:-.04
    dau rotation 0:10 .55:16 1:10
    dau posY 0:.012 .55:.016 1:.012
    tay_tren_R out 0:-25 .5:-30 1:-25
    tay_tren_L out 0:-25 .5:-30 1:-25
    tay_duoi_R out 0:15 .5:20 1:15
    tay_duoi_L out 0:15 .5:20 1:15
    hong posY 0:.012 .5:.016 1:.012`,
  ),
  celebrate: motion(
    "Vỗ tay / ăn mừng",
    0.55,
    0,
    `tay_tren_R out 0:105 .5:125 1:105
    tay_tren_L out 0:100 .5:125 1:100
    tay_duoi_R out 0:25 .5:-15 1:25
    tay_duoi_L out 0:25 .5:-15 1:25
    ban_tay_R out 0:10 .5:-20 1:10
    ban_tay_L out 0:10 .5:-20 1:10
    hong posY 0:.008 .5:-.04 1:.008
    than scaleY 0:-.01 .5:.03 1:-.01
    dau rotation 0:-4 .5:4 1:-4`,
  ),
  bow: motion(
    "Cúi chào",
    1.8,
    0,
    `than rotation 0:0 .35:42 .65:42 1:0
    dau rotation 0:0 .4:28 .65:28 1:0
    tay_tren_R out 0:0 .4:-12 .65:-12 1:0
    tay_tren_L out 0:0 .4:-12 .65:-12 1:0
    hong posY 0:0 .4:.02 .65:.02 1:0
    dui_L out 0:0 .4:4 .65:4 1:0
    dui_R out 0:0 .4:4 .65:4 1:0`,
  ),
  slam: motion(
    "Nhấn mạnh / đập tay",
    0.9,
    0,
    `tay_tren_R out 0:0 .35:140 .5:30 .65:12 1:0
    tay_duoi_R out 0:0 .35:50 .5:5 1:0
    ban_tay_R out 0:0 .35:25 .5:0 1:0
    than rotation 0:0 .3:-6 .5:10 .7:6 1:0
    dau rotation 0:0 .3:-4 .5:6 1:0
    hong posY 0:0 .3:-.01 .5:.035 .7:.015 1:0
    tay_tren_L out 0:0 .5:-8 1:0`,
  ),
  sneak: motion(
    "Rón rén đi lén",
    1.4,
    0,
    `than fw 0:16 .25:18 .5:16 .75:18 1:16
    than scaleY 0:-.05 .25:-.06 .5:-.05 .75:-.06 1:-.05
    hong posY 0:.035 .25:.028 .5:.035 .75:.028 1:.035
    dui_L fw 0:16 .5:-10 1:16
    dui_R fw 0:-10 .5:16 1:-10
    ong_chan_L fw 0:0 .5:-4 .75:-22 1:0
    ong_chan_R fw 0:-4 .25:-22 .5:0 1:-4
    ban_chan_L fw 0:0 .5:8 .75:0 1:0
    ban_chan_R fw 0:8 .25:0 .5:0 1:8
    tay_tren_L fw 0:-8 .5:10 1:-8
    tay_tren_R fw 0:10 .5:-8 1:10
    dau rotation 0:-12 .35:-10 .5:10 .85:8 1:-12`,
  ),
  facepalm: motion(
    "Ôm mặt bất lực",
    1.6,
    0.3,
    `tay_tren_R outHold 125
    tay_duoi_R out 0:25 .3:45 .75:42 1:25
    ban_tay_R out 0:8 .3:18 .75:16 1:8
    dau rotation 0:0 .35:16 .8:12 1:0
    than rotation 0:0 .35:6 .8:5 1:0
    tay_tren_L out 0:0 .5:-6 1:0`,
  ),
  think: motion(
    "Suy nghĩ / chống cằm",
    2,
    0.32,
    `tay_tren_R outHold 95
    tay_duoi_R out 0:30 .3:48 .7:46 1:30
    ban_tay_R out 0:10 .25:16 .5:10 .75:16 1:10
    dau rotation 0:0 .4:-12 .8:-8 1:0
    than rotation 0:0 .5:3 1:0
    tay_tren_L out 0:0 .5:5 1:0`,
  ),
  wipeSweat: motion(
    "Lau mồ hôi",
    1.3,
    0.26,
    `tay_tren_R outHold 140
    tay_duoi_R out 0:8 .5:28 1:8
    ban_tay_R out 0:-16 .5:14 1:-16
    dau rotation 0:0 .5:8 1:0
    than rotation 0:0 .5:3 1:0
    tay_tren_L out 0:0 .5:4 1:0`,
  ),
  dizzy: motion(
    "Choáng váng",
    1.1,
    0,
    `dau rotation 0:0 .25:22 .75:-22 1:0
    than rotation 0:0 .3:-6 .8:6 1:0
    tay_tren_R out 0:0 .3:35 .7:10 1:0
    tay_tren_L out 0:0 .35:10 .75:35 1:0
    tay_duoi_R out 0:0 .3:18 .7:5 1:0
    tay_duoi_L out 0:0 .35:5 .75:18 1:0
    hong posY 0:0 .25:.01 .5:-.006 .75:.01 1:0
    toc_truoc rotation 0:0 .35:-10 .85:10 1:0`,
  ),
  cheerJump: motion(
    "Nhảy reo vui",
    0.75,
    0,
    `tay_tren_R out 0:0 .45:160 .75:60 1:0
    tay_tren_L out 0:0 .45:155 .75:60 1:0
    tay_duoi_R out 0:0 .45:25 1:0
    tay_duoi_L out 0:0 .45:25 1:0
    hong posY 0:0 .15:.03 .45:-.22 .75:0 .85:.03 1:0
    than scaleY 0:0 .15:-.03 .45:.04 .75:0 .85:-.02 1:0
    dau rotation 0:0 .15:2 .45:-8 1:0`,
  ),
  runAway: motion(
    "Hoảng chạy / giật lùi",
    0.7,
    0,
    `hong posX 0:0 .25:-.04 .5:0 .75:-.04 1:0
    hong posY 0:0 .25:-.03 .5:0 .75:-.03 1:0
    dui_L fw 0:35 .5:-30 1:35
    dui_R fw 0:-30 .5:35 1:-30
    ong_chan_L fw 0:-15 .5:-20 .75:-70 1:-15
    ong_chan_R fw 0:-20 .25:-70 .5:-15 1:-20
    tay_tren_L fw 0:-35 .5:35 1:-35
    tay_tren_R fw 0:35 .5:-35 1:35
    than fw 0:-6 .25:-9 .5:-6 .75:-9 1:-6
    dau fw 0:-8 .5:-4 1:-8`,
  ),
};

/**
 * The keys are split at single spaces, so "bow slam sneak" becomes three entries. They are plain
 * strings to the type checker, which therefore doesn't report a key that is missing from
 * `MOTIONS`.
 */
const group = (id: string, label: string, keys: string) => ({ id, label, keys: keys.split(" ") });

/**
 * Each motion of the table belongs to exactly one group. The groups aren't derived from `MOTIONS`,
 * so a new motion must be added here by hand as well.
 */
export const MOTION_GROUPS = [
  group("basic", "Cơ bản", "idle wave walk run jump nod"),
  group("talk", "Nói chuyện & phản ứng", "talk point shrug shakeHead scratchHead"),
  group("emotion", "Cảm xúc mạnh", "startle laugh angry sad celebrate"),
  group("action", "Hành động", "bow slam sneak"),
  group("story", "Kể chuyện / hài", "facepalm think wipeSweat dizzy cheerJump runAway"),
];

/**
 * Motions in which one arm leads, written for the right arm. `mapArmPart` can give them to the
 * left arm by swapping the suffixes "_R" and "_L": in `wave`, "tay_tren_R" becomes "tay_tren_L",
 * and for a character seen from the front that isn't mirrored, the held angle of 150° becomes
 * −150°. Tracks of the other arm are swapped too, so in `talk` the smaller movements go to the
 * right arm. Motions such as `shrug`, where both arms do the same, would gain nothing from the
 * swap.
 */
export const ARM_GESTURE = "wave point scratchHead slam talk facepalm think wipeSweat".split(" ");
