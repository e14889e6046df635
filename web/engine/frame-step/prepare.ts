import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { runsFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import type { NestingStep } from "../../model/project/within";
import { findShowable } from "../../model/ref-users";
import { type FrameSource, VideoDecodeSource } from "../decode/api";
import { pictureAt } from "../decode/film-pictures";
import { SEEK_OFFSET_SECONDS } from "../exact-picture";
import { Media } from "../media/api";
import { tellDamaged } from "../media/damage";
import { findOccurrences } from "../playback/walk";
import { Renderer } from "../renderer/api";
import { VideoReverse } from "../reverse/api";
import { assignmentCount, assignPlayers } from "../stand-ins";
import type { LimitError } from "../time-limit";
import { type FramePlace, FrameStep, type FrameStepApi, type PrepareOptions } from "./api";
import { clearFrames } from "./pool";

/** Seconds that decoders add to each requested time. They are subtracted from the time beforehand. */
const DECODER_OFFSET_SECONDS = 0.0002;

/** Options and state of one frame's preparation. */
interface Preparation extends PrepareOptions {
  /**
   * Returns false when the preparation of another frame has begun. Pictures that arrive for the old frame are then
   * ignored.
   */
  isCurrent(): boolean;
  step(text: string): void;
}

/** A video clip that is visible in the frame to be drawn. */
interface Clip {
  layer: Layer;
  /** Time in the media file that the clip shows in this frame, in seconds. */
  mediaTime: number;
  /**
   * Times in the media file, in seconds, of the pictures that the clip will probably show in the next frames. The
   * decoder reads these pictures in advance.
   */
  next: number[];
  /** Name of the clip in messages to the user. */
  who: string;
}

/** Pictures are decoded in advance for the next three frames. Each number is the distance to the current frame. */
const READ_AHEAD_FRAMES = [1, 2, 3];

let latest = 0;

function begin(options: PrepareOptions): Preparation {
  const number = ++latest;
  const isCurrent = () => number === latest;
  const step = (text: string) => {
    if (!isCurrent()) return;
    FrameStep.stepText = text;
    options.onStep?.(text);
  };
  return { ...options, isCurrent, step };
}

/**
 * Returns the video clips that are visible in the frame. If a composition is nested several times, one of its clips may
 * have to show several pictures at once. The list then contains further copies of the clip's layer, each with a media
 * element of its own.
 *
 * While a film is exported, hidden clips are left out, because decoding them takes as long as decoding visible ones.
 * When single layers are exported, hidden clips are needed too.
 */
function shownClips(place?: FramePlace): Clip[] {
  const mayShow = FrameStep.dec ? findShowable(Project.allLayers()) : () => true;
  const isSeen = (above: NestingStep | null): boolean =>
    !above || (mayShow(above.layer) && isSeen(above.above));
  const found = findOccurrences(
    (layer, above) => runsFilm(layer) && Boolean(layer.rt) && mayShow(layer) && isSeen(above),
    place,
  );
  const shown = new Map([...found].map(([layer, { playing }]) => [layer, playing]));
  const frame = util.timeOfFrame(1);
  return assignPlayers(shown).map(([layer, { context }]) => {
    const { t } = context;
    const times = READ_AHEAD_FRAMES.map((i) => t + i * frame).filter((later) =>
      Renderer.isActive(layer, later),
    );
    const next = times.map((later) => App.mediaTimeAt(layer, later));
    return { layer, mediaTime: App.mediaTimeAt(layer, t), next, who: layer.name || layer.id };
  });
}

async function prepareReversed(
  { layer, mediaTime, who }: Clip,
  { signal, step }: Preparation,
): Promise<boolean> {
  step(`tua video «${who}» (phát ngược)...`);
  const picture = VideoReverse.frameExact(layer, mediaTime);
  try {
    return Boolean(await FrameStep.guard(picture, FrameStep.TIMEOUT.frameAt, `tua đảo «${who}»`, signal));
  } catch (error) {
    if ((error as LimitError).aborted) throw error;
    return false;
  }
}

/**
 * Number of seeks in a row that may hang in a clip. After that, an export doesn't wait for the clip's player until the
 * player responds again. Otherwise a long film would never be finished.
 */
const MAX_HANGS = 3;

/** Whether the player is still loading or seeking, although nobody waits for it any more. */
function hangs(video?: HTMLVideoElement | null): boolean {
  if (!video?.hasAttribute("src") || video.error) return false;
  return video.seeking || video.readyState < HTMLMediaElement.HAVE_METADATA;
}

async function prepareBySeeking(
  { layer, mediaTime, who }: Clip,
  { step }: Preparation,
  how = "tua video",
): Promise<boolean> {
  const { dec, decStats } = FrameStep;
  decStats.seek++;
  step(`${how} «${who}»...`);
  Project.ensureRt(layer);
  const { video } = layer.rt;
  const hung = dec?.hung.get(layer.id) ?? 0;
  if (hung >= MAX_HANGS && hangs(video)) return false;
  const there = await FrameStep.seekEl(video, mediaTime + SEEK_OFFSET_SECONDS);
  dec?.hung.set(layer.id, !there && hangs(video) ? hung + 1 : 0);
  await layer.rt.showRightPicture?.();
  return there;
}

async function prepareByDecoding(
  clip: Clip,
  source: FrameSource,
  preparation: Preparation,
): Promise<boolean> {
  const { layer, mediaTime, who } = clip;
  const { signal, step, isCurrent } = preparation;
  const { decStats, TIMEOUT } = FrameStep;
  decStats.hw ??= source.info.hw;
  step(`tua video «${who}»...`);
  try {
    const [time, ...next] = [mediaTime, ...clip.next].map(
      (one) => one + SEEK_OFFSET_SECONDS - DECODER_OFFSET_SECONDS,
    );
    const picture = pictureAt(source, time, next);
    const ready = await FrameStep.guard(picture, TIMEOUT.frameAt, `lấy khung «${who}»`, signal);
    if (!isCurrent()) return false;
    if (source.damaged) tellDamaged(Media.get(layer.data.mediaId));
    decStats.dec++;
    layer.rt.exportFrame = ready;
    return ready !== null;
  } catch (error) {
    if ((error as LimitError).aborted) throw error;
    if (!isCurrent()) return false;
    console.warn(`[Xuất] «${who}» tiếp tục bằng cách tua:`, error);
    FrameStep.dropDecoder(layer.id, source);
    return prepareBySeeking(clip, preparation, "tua dự phòng");
  }
}

async function prepareClip(clip: Clip, preparation: Preparation): Promise<boolean> {
  const { layer, mediaTime, who } = clip;
  if (preparation.forceSeek) return prepareBySeeking(clip, preparation);
  if (layer.reverse) {
    return VideoReverse.ready(layer)
      ? prepareReversed(clip, preparation)
      : prepareBySeeking(clip, preparation);
  }
  if (!FrameStep.dec || !VideoDecodeSource.supported()) return prepareBySeeking(clip, preparation);
  const source = await FrameStep._borrowDecoder(layer, mediaTime, who, preparation.signal);
  if (!preparation.isCurrent()) return false;
  return source ? prepareByDecoding(clip, source, preparation) : prepareBySeeking(clip, preparation);
}

/**
 * To prepare a frame away from the playhead, media elements go to the time of this frame. If the viewer draws a frame
 * meanwhile, it sends them back to the playhead. The frame is then prepared again, at most this many times in all.
 */
const MAX_TRIES = 3;

/**
 * Makes the clips show their pictures. Starts again if the viewer has meanwhile sent the same media elements to other
 * times, which changes `assignmentCount`. Returns the number of clips that may show a wrong picture.
 */
async function prepareClips(preparation: Preparation, tries = 1): Promise<number> {
  const { place, isCurrent } = preparation;
  const clips = shownClips(place);
  const assignmentsBefore = assignmentCount();
  const areRight = await Promise.all(clips.map((clip) => prepareClip(clip, preparation)));
  const isDisturbed = place && assignmentCount() !== assignmentsBefore && isCurrent();
  if (isDisturbed && tries < MAX_TRIES) return prepareClips(preparation, tries + 1);
  const late = clips.filter((_, i) => !areRight[i]);
  for (const { layer } of late) preparation.onLate?.(layer);
  return late.length;
}

export const prepare = {
  stepText: "",

  async prepareFrame(options = {}) {
    const preparation = begin(options);
    if (FrameStep.dec) clearFrames();
    try {
      return await prepareClips(preparation);
    } finally {
      if (preparation.isCurrent()) {
        FrameStep._tallyResets();
        FrameStep._releaseDecoders();
      }
    }
  },
} satisfies Partial<FrameStepApi>;
