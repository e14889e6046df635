import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { Mp4Info } from "../mp4/api";
import { writePcm } from "../pcm";
import { Engine } from "../playback/api";
import { forTwoLoudspeakers } from "../stereo";
import { Media, type MediaApi } from "./api";

const HEADER = 44;

/**
 * Saves the sound of a video as a separate WAV file in the project's media library, because every device can play
 * WAV. Resolves to the name of the WAV file.
 */
async function splitSound(item: MediaItem, file: Blob): Promise<string> {
  const decoded = await Engine.getAudioCtx().decodeAudioData(await file.arrayBuffer());
  const name = `${item.name.replace(/\.[^.]+$/, "")} (tiếng).wav`;
  await Media.importFiles([new File([Media._wav(decoded)], name, { type: "audio/wav" })]);
  return name;
}

export const deviceSound = {
  async _checkAudio(item) {
    if (!item.file || !Media._isIOS()) return undefined;
    try {
      const info = await Mp4Info.audioInfo(item.file);
      if (!info.audio || info.iosOk) return info;
      const problem = `Tiếng trong "${item.name}" là ${info.codec} — `;
      try {
        const name = await splitSound(item, item.file);
        item.audioFix = name;
        info.fixed = name;
        const advice = "trong thư viện: kéo vào timeline cùng clip (và tắt tiếng clip video).";
        UI.toast(`${problem}iPad không phát được trực tiếp. Đã tách thành "${name}" ${advice}`, "warn");
      } catch {
        const advice = "Hãy xuất lại bằng Kivrel (MP4 H.264 + AAC) hoặc chuyển tiếng sang AAC.";
        UI.toast(`${problem}iPad / iPhone không phát được. ${advice}`, "warn");
      }
      return info;
    } catch {
      return undefined;
    }
  },

  /** Returns a mono or stereo WAV file with 16-bit samples. */
  _wav(decoded) {
    const { numberOfChannels, length, sampleRate } = decoded;
    const sound = forTwoLoudspeakers(
      Array.from({ length: numberOfChannels }, (_, i) => decoded.getChannelData(i)),
    );
    const channels = sound.length;
    const frame = channels * 2;
    const view = new DataView(new ArrayBuffer(HEADER + length * frame));
    const text = (at: number, letters: string) => {
      for (let i = 0; i < letters.length; i++) view.setUint8(at + i, letters.charCodeAt(i));
    };
    text(0, "RIFF");
    view.setUint32(4, HEADER - 8 + length * frame, true);
    text(8, "WAVEfmt ");
    view.setUint32(16, 16, true);
    view.setUint16(20, 1, true);
    view.setUint16(22, channels, true);
    view.setUint32(24, sampleRate, true);
    view.setUint32(28, sampleRate * frame, true);
    view.setUint16(32, frame, true);
    view.setUint16(34, 16, true);
    text(36, "data");
    view.setUint32(40, length * frame, true);
    for (const [i, samples] of sound.entries()) writePcm(view, HEADER + i * 2, frame, samples);
    return view.buffer;
  },
} satisfies Partial<MediaApi>;
