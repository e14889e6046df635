const DAMAGED = "nội dung tệp bị hỏng";

/** The browser's own messages are English; each kind of failure by name or by a part of its message. */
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
  [[], "failed to fetch", "mất kết nối với cửa sổ Kivrel"],
];

/** Our own messages: hardly a Vietnamese sentence does without its marks. */
const isOurs = (message: string): boolean => /[À-ỹ]/.test(message);

/** The kinds that have one wording, whoever reports them. */
const FIXED = 4;

/** What reading a damaged file comes upon besides: numbers that make no sense, values that are missing. */
const DAMAGE = ["RangeError", "TypeError"];

/** Why a project file could not be read, in the user's language. */
export function faultOf(error: unknown): string {
  return DAMAGE.includes((error as Partial<Error> | null)?.name ?? "") ? DAMAGED : reasonOf(error);
}

/** Why something failed, in the user's language where the reason is a known one. */
export function reasonOf(error: unknown): string {
  const message = (error as Error | null)?.message || String(error);
  const { name = "" } = (error ?? {}) as Partial<Error>;
  const fits = ([names, part]: (typeof REASONS)[number]) =>
    names.includes(name) || (part !== null && message.toLowerCase().includes(part));
  const known = isOurs(message) ? REASONS.slice(0, FIXED) : REASONS;
  return known.find(fits)?.[2] ?? message;
}
