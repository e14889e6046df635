/**
 * Loads the package that reads and writes PSD files. The package is large, so it loads at first use. Without a
 * connection this may fail.
 */
export async function psdLibrary(): Promise<typeof import("ag-psd")> {
  try {
    return await import("ag-psd");
  } catch (cause) {
    throw new Error("thiếu thư viện đọc và ghi PSD, hãy tải lại trang khi có mạng", { cause });
  }
}
