import { extensionOf } from "../../core/formats";
import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { trueLength } from "../indexed-sound/length";
import { limited } from "../time-limit";
import { whyRefused } from "./advice";
import { mayBeAnimated } from "./animated";
import { Media } from "./api";
import { tellDamaged } from "./damage";
import { filmFacts } from "./film-facts";
import { tellRefused } from "./running-import";
import { filmsWithSoundOnly } from "./sound-alone";

/**
 * Tells the user why a file isn't imported. `isLate`: whether the browser reported no error, but made no progress
 * either. Always resolves to false.
 */
export async function refuse(item: MediaItem, isLate = false): Promise<false> {
  const { why, facts } = await whyRefused(item, isLate);
  tellRefused("unreadable", item.name, why);
  if (item.kind === "video" && item.file && facts?.pictures && facts.sound?.decodable)
    filmsWithSoundOnly.push(item);
  return false;
}

const ANIMATED_FORMATS = ["gif", "webp", "png", "avif"];

async function isAnimated({ name, file }: MediaItem): Promise<boolean> {
  const extension = extensionOf(name).toLowerCase();
  if (!file || !ANIMATED_FORMATS.includes(extension) || !("ImageDecoder" in globalThis)) return false;
  if (!(await mayBeAnimated(file))) return false;
  const decoder = new ImageDecoder({ type: file.type || Media.mimeOf(name), data: file.stream() });
  try {
    // Until the file is read completely, some still pictures seem to be animated.
    await decoder.completed;
    return (decoder.tracks.selectedTrack?.frameCount ?? 1) > 1;
  } finally {
    decoder.close();
  }
}

async function checkPicture(item: MediaItem): Promise<boolean> {
  // An SVG file with embedded web content taints every canvas into which it is drawn. A tainted canvas can't be read,
  // so no film could be exported.
  if (!item.thumb && extensionOf(item.name).toLowerCase() === "svg") {
    tellRefused("unreadable", item.name, "SVG có lồng trang web: hãy xuất nó thành PNG");
    return false;
  }
  if (await isAnimated(item).catch(() => false)) {
    const advice = "Muốn hình chuyển động, hãy chuyển tệp sang MP4 hoặc WebM.";
    UI.toast(`"${item.name}" là ảnh động: chỉ hình đầu tiên được dùng. ${advice}`, "warn");
  }
  return true;
}

/**
 * Media whose files don't tell how long they are. The browser has read them to their end, so their length is right, and
 * these large files needn't be read again.
 */
export const readToEnd = new WeakSet<MediaItem>();

/**
 * Milliseconds to wait for the true length of a sound. If reading the file takes longer, the length is corrected later.
 */
const LENGTH_TIMEOUT_MS = 5000;

/**
 * Corrects the length of a sound if browsers can only guess it. Resolves to false if the length is exact already, or if
 * it can't be found.
 */
async function findLength(item: MediaItem): Promise<boolean> {
  if (item.kind !== "audio" || !item.file) return false;
  const length = await limited(trueLength(item.file, item.duration), LENGTH_TIMEOUT_MS, "").catch(() => null);
  if (!length) return false;
  item.duration = length.duration;
  if (length.marks) item.soundMarks = length.marks;
  if (length.isCut) tellDamaged(item);
  return true;
}

/**
 * Reads details of a new medium from its file, such as its exact duration and whether it has sound. Tells the user
 * what won't work. Resolves to false if the medium can't be used.
 *
 * For example, browsers open a film with an unknown video codec without an error, but play only its sound.
 */
export async function completeItem(item: MediaItem): Promise<boolean> {
  if (item.kind === "image") return checkPicture(item);
  if (item.kind === "video" && !item.width) return refuse(item);
  const hasTrueLength = readToEnd.has(item) || (await findLength(item));
  const facts =
    item.file && (await filmFacts(item.file, hasTrueLength ? 0 : item.duration).catch(() => null));
  if (!facts) return true;
  const { sound, begin, end } = facts;
  if (item.kind === "video") {
    item.audioTrack = sound !== null;
    if (begin) item.begin = begin;
  }
  if (sound && !sound.decodable) {
    const advice = "Phim vẫn có hình nhưng không có tiếng; hãy chuyển tiếng sang AAC.";
    UI.toast(`Tiếng của "${item.name}" dùng mã ${sound.codec}, không đọc được ở đây. ${advice}`, "warn");
  }
  if (hasTrueLength) return true;
  if (end < item.duration) tellDamaged(item);
  item.duration = end;
  return true;
}
