import { extensionOf } from "../../core/formats";
import { whyUnreadable } from "../../core/reasons";
import type { MediaItem } from "../../core/records";
import { ENDLESS_PICTURE, isEndlessPicture } from "../svg/check";
import { readable } from "./damage";
import { type FilmFacts, filmFacts } from "./film-facts";
import { MEDIA_TYPES } from "./kinds";
import { pictureSize } from "./picture-size";
import { recorderCodec } from "./wave-codec";

const TO_FILM = "hãy chuyển sang MP4 (H.264)";
const TO_PICTURE = "hãy chuyển sang JPG hoặc PNG";

/** Advice for files that browsers can't show, by extension. */
const CONVERT: [string[], string][] = [
  [["heic", "heif"], `ảnh HEIC của điện thoại: ${TO_PICTURE}`],
  [["tif", "tiff", "dng", "cr2", "nef", "arw"], `ảnh của máy ảnh / máy quét: ${TO_PICTURE}`],
  [["ts", "mts", "m2ts", "mpg", "mpeg", "vob", "mod"], `phim của máy quay: ${TO_FILM}`],
  [["avi", "wmv", "flv"], `định dạng phim cũ: ${TO_FILM}`],
  [["caf", "wma", "amr", "aiff", "aif"], "hãy chuyển tiếng sang MP3 hoặc WAV"],
];

/**
 * Returns advice on how to convert a file that browsers can't show, chosen by the file's extension. The text is empty
 * if there is no advice for the extension.
 */
export function adviceFor(name: string): string {
  const extension = extensionOf(name).toLowerCase();
  return CONVERT.find(([extensions]) => extensions.includes(extension))?.[1] ?? "";
}

const CUT_OFF = "tệp bị cắt cụt hoặc hỏng, hãy chép hoặc tải lại";
const UNREADABLE = whyUnreadable(new DOMException("", "NotReadableError"));
const STUCK = "máy đọc mãi không xong, hãy thử nhập lại hoặc chép tệp vào máy";
const UNKNOWN = "có thể codec không được hỗ trợ";

/** Name of mediabunny's error for files of an unknown format. */
const OTHER_FORMAT = "UnsupportedInputFormatError";

/**
 * Why a file can't be imported. `why` is the text for the user, `facts` is what the program knows about the file's
 * pictures and sound.
 */
export interface Refusal {
  why: string;
  facts?: FilmFacts;
}

/**
 * Returns why a film or sound file can't be played. `isLate`: whether the browser reported no error, but made no
 * progress either.
 */
function whyNotPlayable(facts: FilmFacts, isLate: boolean): string {
  const { pictures, sound } = facts;
  if (pictures && !pictures.decodable) return `hình dùng mã ${pictures.codec}: quay hoặc chuyển sang H.264`;
  if (!pictures && sound && !sound.decodable) return `tiếng dùng mã ${sound.codec}: hãy chuyển sang MP3`;
  return isLate ? STUCK : CUT_OFF;
}

/** Number of pixels up to which browsers show a picture. Its pixels must fit into 2 GB of memory. */
const MAX_PIXELS = 2 ** 29;

async function whyNoPicture(name: string, file: Blob): Promise<string> {
  if (await isEndlessPicture(file)) return ENDLESS_PICTURE;
  const [width, height] = (await pictureSize(file).catch(() => null)) ?? [0, 0];
  if (width * height > MAX_PIXELS) return `ảnh quá lớn, ${width} × ${height} điểm: hãy thu nhỏ ảnh`;
  // Browsers can show all complete pictures of these formats, so this file must be cut off or damaged.
  return Object.hasOwn(MEDIA_TYPES.image, extensionOf(name).toLowerCase()) ? CUT_OFF : UNKNOWN;
}

/**
 * Returns why a medium can't be shown, with advice for the user. `isLate`: whether the browser reported no error, but
 * made no progress either.
 */
export async function whyRefused({ name, kind, file }: MediaItem, isLate = false): Promise<Refusal> {
  if (!file?.size) return { why: "tệp rỗng, hãy chép hoặc tải lại" };
  if (!(await readable(file))) return { why: UNREADABLE };
  const advice = adviceFor(name);
  if (advice || kind === "image") return { why: advice || (isLate ? STUCK : await whyNoPicture(name, file)) };
  const recorder = await recorderCodec(file).catch(() => undefined);
  if (recorder)
    return { why: `tiếng dùng mã ${recorder} của máy ghi âm đời cũ: hãy chuyển sang MP3 hoặc WAV PCM` };
  try {
    const facts = await filmFacts(file);
    return { why: whyNotPlayable(facts, isLate), facts };
  } catch (error) {
    return { why: (error as Error).name === OTHER_FORMAT ? UNKNOWN : CUT_OFF };
  }
}
