import { extensionOf } from "../../core/formats";
import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { whyRefused } from "./advice";
import { Media } from "./api";
import { tellDamaged } from "./damage";
import { filmFacts } from "./film-facts";
import { soundAlone } from "./sound-alone";

/** Tells why the file is not taken. */
export async function refuse(item: MediaItem): Promise<false> {
  const { why, facts } = await whyRefused(item);
  UI.toast(`Không đọc được tệp: ${item.name} (${why})`, "error");
  if (item.kind === "video" && item.file && facts?.pictures && facts.sound?.decodable) soundAlone.push(item);
  return false;
}

const MOVING = ["gif", "webp", "png", "avif"];

async function isMoving({ name, file }: MediaItem): Promise<boolean> {
  const extension = extensionOf(name).toLowerCase();
  if (!file || !MOVING.includes(extension) || !("ImageDecoder" in globalThis)) return false;
  const decoder = new ImageDecoder({ type: file.type || Media.mimeOf(name), data: file.stream() });
  try {
    // Until all is read, some still pictures pass for moving ones.
    await decoder.completed;
    return (decoder.tracks.selectedTrack?.frameCount ?? 1) > 1;
  } finally {
    decoder.close();
  }
}

async function understandPicture(item: MediaItem): Promise<boolean> {
  // Whatever draws such a file can't be read any more, and a film could not be made.
  if (!item.thumb && extensionOf(item.name).toLowerCase() === "svg") {
    UI.toast(`Không đọc được tệp: ${item.name} (SVG có lồng trang web: hãy xuất nó thành PNG)`, "error");
    return false;
  }
  if (await isMoving(item).catch(() => false)) {
    const advice = "Muốn hình chuyển động, hãy chuyển tệp sang MP4 hoặc WebM.";
    UI.toast(`"${item.name}" là ảnh động: chỉ hình đầu tiên được dùng. ${advice}`, "warn");
  }
  return true;
}

/**
 * Completes what an element has told of a medium with what its file says, and names what will be missing. False when
 * the file is refused after all: of films whose pictures they don't know, browsers play the sound alone.
 */
export async function understand(item: MediaItem): Promise<boolean> {
  if (item.kind === "image") return understandPicture(item);
  if (item.kind === "video" && !item.width) return refuse(item);
  const facts = item.file && (await filmFacts(item.file, item.duration).catch(() => null));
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
  if (end < item.duration) tellDamaged(item);
  item.duration = end;
  return true;
}
