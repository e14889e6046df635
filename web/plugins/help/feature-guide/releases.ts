import type { Chapter } from "./live";

/** Sections 52 to 45 of the feature guide in descending order, followed by the news of each release from 1.0.0 on. */
export const releases: Chapter = ({ menu }) => [
  [
    "52. IK, ghim khớp, đổi hình và tự khớp khẩu hình",
    `IK 2 khúc: nối cha-con bắp tay → cẳng tay → bàn tay, chọn bàn tay rồi chọn ${menu("ik.create")}. Kéo Null đích, khuỷu tay tự gập. “Đảo hướng gập” nếu gập sai phía.`,
    "Ghim KHỚP của Puppet giữ hai đoạn thẳng như xương và chỉ uốn quanh khớp. Bật “Ghim mới là KHỚP” trong tùy chọn công cụ.",
    `Lớp đổi hình: chọn từ hai lớp ảnh, lớp vẽ hoặc lớp hình trở lên, rồi ${menu("switch.fromSelection")}. Bấm một hình trong bảng Thuộc tính để đổi sang hình đó từ đầu phát.`,
    `${menu("lipsync.auto")} nghe một lớp âm thanh và đặt keyframe cho các hình miệng. Sau đó bạn sửa tay từng chỗ.`,
  ],
  [
    "51. Nhập dự án, về màn hình dự án, gán cha cho nhiều lớp",
    "Nhập một tệp dự án thì nó vào thành một bố cục và không thay dự án đang mở.",
    "Nút “← Dự án” ở góc trên bên trái lưu dự án và quay về màn hình dự án.",
    "Chọn nhiều lớp rồi đặt lớp cha cho một lớp trong đó: tất cả nhận cùng lớp cha.",
    "Lật ngang hay lật dọc không làm hình nhảy chỗ, kể cả khi lớp có cha.",
    "Ctrl+Shift+I đảo vùng chọn điểm ảnh.",
  ],
  [
    "50. Xuất video trên iPad",
    "Nếu bộ mã hóa AAC của máy không dùng được, tiếng được ghi theo kiểu khác trong tệp .mov để iPad và iPhone vẫn phát được. Chương trình báo khi làm vậy.",
    "Ở chế độ iPad, gõ tên tệp trong hộp Xuất ra tệp trước khi bấm “Bắt đầu xuất”.",
  ],
  [
    "49. Màn hình dự án và tự lưu",
    "Khi mở chương trình, bạn thấy mọi dự án với hình thu nhỏ. Bấm một thẻ để làm tiếp.",
    "Mọi thay đổi được tự lưu ngay sau đó; không cần bấm gì.",
    "Tự lưu chỉ giữ dự án trên máy này. Hãy thỉnh thoảng nhấn Ctrl+S để có một tệp .kivrel cất ở nơi khác.",
  ],
  [
    "46. Xuất video đủ khung, đủ tiếng",
    "Ctrl+M mở hộp xuất. Từng khung hình được dựng xong rồi mới ghi, nên máy chậm chỉ xuất lâu hơn chứ không mất hình hay mất tiếng.",
    "Chọn chất lượng Thấp, Vừa, Cao hoặc Rất cao. Muốn tự đặt dung lượng, gõ số Mbps vào ô Bitrate; 0 là theo chất lượng.",
    "“Xuất không có tiếng” cho ra video câm.",
  ],
  [
    "45. Vẽ nhanh, tốc độ clip và chọn lớp",
    "Preset Phun mềm (Airbrush) tô bóng mịn.",
    "Khi đang cầm cọ: giữ Alt và bấm để lấy màu; giữ Alt+Ctrl rồi kéo ngang để đổi cỡ, kéo dọc để đổi độ cứng.",
    "Phím / khóa alpha: nét mới chỉ tô lên phần đã có, không tràn ra ngoài.",
    "Vẽ hoặc tẩy lên lớp ảnh thì ảnh tự thành lớp vẽ. Ctrl+Z trả lại ảnh gốc.",
    `Ctrl+R đổi tốc độ clip từ 0,25 đến 4 lần. ${menu("layer.reverse")} chạy từ cuối về đầu; khi đó clip không có tiếng.`,
    "Alt+Shift+H lật ngang, Alt+Shift+V lật dọc.",
    "Shift hoặc Ctrl+bấm trên khung xem để chọn thêm lớp. Khi chưa chọn lớp nào, kéo từ chỗ trống để quét chọn.",
    "Gõ nhanh Space để phát; giữ Space và kéo để dời khung xem.",
  ],
  [
    "86. Kivrel 1.0.0",
    "Kivrel chạy độc lập trên máy tính, không cần mạng.",
    "Tệp dự án có đuôi .kivrel, thư viện .kivlib, gói động tác .kivmotion, gói hiệu ứng .kivfx. Các tệp .svl, .vqlib, .svlmotion và .svlfx cũ vẫn mở được.",
    "Hộp chọn tệp mở lại thư mục bạn dùng lần trước.",
    "Nếu chương trình tắt đột ngột, lần mở sau nó hỏi có khôi phục bản đang làm dở không.",
  ],
  [
    "87. Kivrel 1.0.1",
    "Cường độ chuyển động: 0 % là đứng yên, 100 % như mẫu, 200 % gấp đôi biên độ; tốc độ không đổi. Chỉnh trong bảng Thuộc tính của lớp đã áp mẫu.",
    "Lớp đổi hình gom các hình của nó vào một hàng. Bấm ▸ để mở ra và sửa từng hình.",
    "Nút ＋ trên mỗi mục của bảng Dự án thêm mục đó vào timeline tại đầu phát.",
    "Khi lưu đè, nếu tệp đã bị chương trình khác thay đổi, Kivrel hỏi trước khi ghi.",
    "Mỗi loại hộp chọn tệp (mở, nhập, xuất) nhớ thư mục riêng.",
  ],
  [
    "88. Kivrel 1.0.2",
    "Mỗi mẫu cử động hiện thành một KHỐI trên timeline. Kéo khối để dời; chọn khối để đổi cường độ và tốc độ; Delete để xóa.",
    "Quét chọn keyframe được ngay, không cần chọn lớp trước.",
    "Lớp đang ẩn không vẽ và không tẩy được. Bật con mắt để sửa.",
  ],
  [
    "89. Kivrel 1.0.3",
    "Bấm mũi tên ▸ trên khối động tác để mở ra từng keyframe và chỉnh từng khớp; bấm ▾ để gom lại.",
  ],
  [
    "90. Kivrel 1.0.4",
    "Đầu phát và vết cắt luôn nằm đúng ranh giới khung hình, nên hai mảnh của một clip nối liền, không lặp và không mất khung.",
    "Khi đang xuất, bạn có thể chuyển sang cửa sổ khác; xuất xong chương trình sẽ báo.",
    "Video bị cắt thành nhiều đoạn xuất nhanh hơn trước.",
  ],
  [
    "91. Kivrel 1.0.5",
    `${menu("help.support")} mở cuộc trò chuyện với người hỗ trợ.`,
    `${menu("help.install")} có các bước cài, sao lưu và cập nhật, kèm nút để in ra giấy.`,
    "Bản máy tính giữ dự án và thiết lập trong thư mục dữ liệu riêng của Kivrel, tách khỏi trình duyệt của bạn.",
  ],
];
