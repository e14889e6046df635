const DAMAGED = "nội dung tệp bị hỏng";

/** Translates browser errors, which are English. An error is recognised by its name or by a part of its message. */
const REASONS: [names: string[], part: string | null, reason: string][] = [
  [["NotFoundError"], "could not be found", "tệp hoặc thư mục đã bị xoá / di chuyển"],
  [["NotReadableError"], "could not be read", "không đọc được tệp (tệp đã bị đổi hoặc bị khoá)"],
  [["NotAllowedError", "SecurityError"], null, "trình duyệt không cho ghi vào tệp / thư mục này"],
  [["InvalidStateError"], null, "tệp đã bị thay đổi bên ngoài ứng dụng"],
  [["QuotaExceededError"], "full disk", "ổ đĩa đã đầy"],
  [["NoModificationAllowedError"], null, "tệp đang được dùng, ở một chương trình khác hoặc trong dự án"],
  [[], "name is not allowed", "tên tệp không dùng được (quá dài hoặc có ký tự lạ)"],
  [["UnknownError", "AbortError", "TransactionInactiveError"], null, "bộ nhớ của trình duyệt báo lỗi"],
  [["RangeError"], "allocation failed", "không đủ bộ nhớ"],
  [["SyntaxError"], null, DAMAGED],
  // A newer version of the program has converted the browser's database. It runs in another window, or the user has
  // gone back to an older version.
  [["VersionError"], null, "dữ liệu đã được chuyển sang bản Kivrel mới hơn, hãy mở bản mới nhất"],
  // A part of the program can't be loaded: the server only has the files of a newer version, or there is no network.
  [[], "dynamically imported module", "chưa tải được một phần của chương trình: hãy lưu rồi tải lại trang"],
  [[], "failed to fetch", "mất kết nối với cửa sổ Kivrel"],
];

/**
 * Whether the program wrote the message itself. Nearly every Vietnamese sentence contains accented letters. Browsers
 * write in English but may quote Vietnamese text, such as a part of a damaged document.
 */
const isOurs = (message: string): boolean => /[À-ỹ]/.test(message.replace(/["'`].*["'`]/s, ""));

/**
 * Number of entries at the beginning of `REASONS` that replace every matching error message, even a Vietnamese one. The
 * other entries only replace messages in other languages.
 */
const ALWAYS_TRANSLATED = 4;

/** Names of the errors that occur when a damaged file is read, because of impossible lengths or missing values. */
const DAMAGE_ERRORS = ["RangeError", "TypeError"];

/** Returns in Vietnamese why a project file could not be read. */
export function faultOf(error: unknown): string {
  return DAMAGE_ERRORS.includes((error as Partial<Error> | null)?.name ?? "") ? DAMAGED : reasonOf(error);
}

/** Returns in Vietnamese why something failed, or the original message if the reason is unknown. */
export function reasonOf(error: unknown): string {
  const message = (error as Error | null)?.message || String(error);
  const { name = "" } = (error ?? {}) as Partial<Error>;
  const fits = ([names, part]: (typeof REASONS)[number]) =>
    names.includes(name) || (part !== null && message.toLowerCase().includes(part));
  const candidates = isOurs(message) ? REASONS.slice(0, ALWAYS_TRANSLATED) : REASONS;
  return candidates.find(fits)?.[2] ?? message;
}

/**
 * Returns in Vietnamese why a file can't be read. The words "can't read the file" are left out, because the caller's
 * own message already contains them.
 */
export function whyUnreadable(error: unknown): string {
  if ((error as Partial<Error> | null)?.name === "NotAllowedError") return "không có quyền đọc tệp";
  return reasonOf(error).replace(/^không đọc được tệp \((.+)\)$/, "$1");
}
