/**
 * Returns the instructions that lie beside the script in the package. Lines end as on Windows, so that every editor
 * there shows them correctly.
 */
export function readMe(version: string, folder: string, script: string): string {
  const lines = [
    `Selvaro ${version} - Xuất sang After Effects`,
    "=".repeat(42),
    "",
    "1. Giải nén TOÀN BỘ file zip ra một thư mục (đừng chạy script ngay bên trong file zip).",
    `   Phải thấy thư mục "${folder}", trong đó có tệp "${script}".`,
    "2. Mở After Effects (CC 2018 trở lên).",
    `3. Chọn File > Scripts > Run Script File... rồi chọn tệp "${script}".`,
    '4. Nếu được hỏi, hãy chọn thư mục "media" nằm cạnh tệp script.',
    "5. Khi xong, đọc bảng tổng kết: tệp nào thiếu và điều gì khác với bản gốc đều được ghi ở đó.",
    "6. Muốn bỏ tất cả những gì vừa nhập: nhấn Ctrl+Z một lần.",
    "",
    "Ghi chú:",
    "- After Effects không nhập được .webm, .ogg, .oga, .ogv, .opus, .mkv: hãy chuyển sang .mp4, .mov, .wav hoặc .mp3.",
    "- Tên tệp trong thư mục media đã được đổi sang dạng an toàn (không dấu, không khoảng trắng).",
  ];
  return `\uFEFF${lines.join("\r\n")}\r\n`;
}
