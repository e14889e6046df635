/** The package that knows the format. It is large and loads when it is needed, which may fail without a connection. */
export async function psdLibrary(): Promise<typeof import("ag-psd")> {
  try {
    return await import("ag-psd");
  } catch (cause) {
    throw new Error("thiếu thư viện đọc và ghi PSD, hãy tải lại trang khi có mạng", { cause });
  }
}
