export interface Failure {
  name: string;
  message: string;
}

/**
 * Names and messages for errors of the file system, by the error's code. The names are those of the browser's own
 * file functions, so the page can handle both in the same way.
 */
const ERRORS_BY_CODE: Record<string, [name: string, message: string]> = {
  ENOENT: ["NotFoundError", "Tệp hoặc thư mục đã bị xoá hoặc di chuyển"],
  ENOTDIR: ["NotFoundError", "Không có thư mục này"],
  EACCES: ["NotAllowedError", "Không có quyền đọc hoặc ghi ở đây"],
  EPERM: ["NotAllowedError", "Không có quyền đọc hoặc ghi ở đây"],
  EROFS: ["NotAllowedError", "Ổ đĩa này chỉ cho đọc"],
  ENOSPC: ["QuotaExceededError", "Ổ đĩa đã đầy"],
  EDQUOT: ["QuotaExceededError", "Ổ đĩa đã đầy"],
  ENAMETOOLONG: ["TypeError", "Tên tệp quá dài"],
  EINVAL: ["TypeError", "Ổ đĩa này không nhận tên tệp như vậy"],
  EEXIST: ["InvalidModificationError", "Tên này đã có ở đây"],
  EISDIR: ["TypeMismatchError", "Đây là một thư mục"],
  EBUSY: ["NoModificationAllowedError", "Tệp này đang được dùng, ở một chương trình khác hoặc trong dự án"],
  EFBIG: ["QuotaExceededError", "Ổ đĩa này không chứa được tệp lớn như vậy"],
  EIO: ["NotReadableError", "Ổ đĩa báo lỗi khi đọc hoặc ghi"],
};

export function failure(error: unknown): Failure {
  const { code = "", message, name } = error as NodeJS.ErrnoException;
  const known = Object.hasOwn(ERRORS_BY_CODE, code) ? ERRORS_BY_CODE[code] : undefined;
  return known
    ? { name: known[0], message: known[1] }
    : { name: name || "Error", message: message || String(error) };
}
