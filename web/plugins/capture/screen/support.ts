/*
 * Decides before a capture whether the screen can be shared, and afterwards words the error if
 * sharing failed. The checks combine into one reason text, or null when nothing blocks capture.
 * They call one another through Recorder, so they work only once Recorder carries them.
 */
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { type RecordApi, Recorder } from "../screen-api";

const INSECURE =
  "Không quay/chụp được màn hình vì trang không ở ngữ cảnh bảo mật. Hãy dùng Chrome hoặc Edge, hoặc bản cài Windows.";
const TABLET =
  "iPad / Safari không hỗ trợ chia sẻ màn hình (getDisplayMedia). Hãy dùng ứng dụng trên máy tính (Chrome, Edge hoặc bản cài Windows).";
const MISSING =
  "Trình duyệt này không hỗ trợ chia sẻ màn hình (thiếu getDisplayMedia). Hãy dùng Chrome, Edge hoặc bản cài Windows.";

interface Told {
  name?: string;
  message?: string;
  cause?: { name?: string; message?: string };
}

/** Messages for microphone errors by error type. The general messages for these types speak of files. */
const MICROPHONE_FAULTS: Record<string, string> = {
  NotAllowedError: "trình duyệt hoặc hệ điều hành không cho phép dùng micro",
  NotFoundError: "không tìm thấy micro nào",
  NotReadableError: "micro không phản hồi hoặc đang được chương trình khác dùng",
};

/**
 * Accepts any thrown value, even null: without a name the lookup key is "", which has no entry, so
 * reasonOf words the message.
 */
export const microphoneFault = (error: unknown): string =>
  MICROPHONE_FAULTS[(error as Partial<Error> | null)?.name ?? ""] ?? reasonOf(error);

/** Tells whether this device can capture the screen, and explains failures. */
export const support = {
  supported: () => typeof navigator.mediaDevices?.getDisplayMedia === "function",

  isIos() {
    const { userAgent, maxTouchPoints } = navigator;
    // iPads can call themselves Macintosh, but Macs report no touch points, so more than one
    // reveals an iPad.
    return /ipad|iphone|ipod/i.test(userAgent) || (/macintosh/i.test(userAgent) && maxTouchPoints > 1);
  },

  insecureWeb: () => App.env.kind !== "desktop" && globalThis.isSecureContext === false,
  available: () => Recorder.supported() && !Recorder.isIos(),

  captureBlockReason() {
    // Tested first, so these devices get the tablet text even if getDisplayMedia exists.
    if (Recorder.isIos()) return TABLET;
    if (Recorder.supported()) return null;
    return Recorder.insecureWeb() ? INSECURE : MISSING;
  },

  explainGdmError(error) {
    if (!error) return Recorder.captureBlockReason() ?? "Không chia sẻ được màn hình.";
    const told = error as Told;
    const name = told.name || told.cause?.name || "";
    const message = told.message || told.cause?.message || String(error);
    // Cancelling is tested before refusal, so a NotAllowedError with the message "cancelled by
    // user" counts as cancelled.
    if (name === "AbortError" || /abort|cancel|hủy|huy/i.test(message))
      return "Đã hủy chọn màn hình / cửa sổ.";
    if (name === "NotAllowedError" || /denied|permission|not allowed/i.test(message)) {
      return `Không được phép chia sẻ màn hình${message ? ` (${name}: ${message})` : "."}`;
    }
    if (name === "NotFoundError") return `Không tìm thấy màn hình / cửa sổ để quay. (${message})`;
    return `Không chia sẻ được màn hình: ${name && `${name} — `}${message}`;
  },
} satisfies Partial<RecordApi>;
