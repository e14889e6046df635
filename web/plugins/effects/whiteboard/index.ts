/** A hand draws the lines of a picture, colours it and leaves. */
import { App } from "../../../core/app";
import { type CustomHandApi, Whiteboard, type WhiteboardApi } from "./api";
import { pictures } from "./drawing";
import { editing } from "./edits";
import { handPictures } from "./hands/pictures";
import { planning } from "./plan/build";
import { plans } from "./plans";
import { progress } from "./progress";
import "./refs";
import { settings } from "./settings";
import { replaying } from "./sources";
import { tracing } from "./trace";

const customHand = { ...handPictures } as unknown as CustomHandApi;
const members = {
  ...settings,
  ...replaying,
  ...tracing,
  ...planning,
  ...plans,
  ...pictures,
  ...progress,
  ...editing,
  customHand,
};
Object.assign(Whiteboard, members as unknown as WhiteboardApi);

App.registerPlugin({
  id: "whiteboard",
  name: "Vẽ tay bảng trắng",
  description:
    "Bàn tay cầm bút tự vẽ lại nét của ảnh / lớp vẽ / lớp hình rồi tô màu, hoặc quét cho video hiện dần, chọn kiểu bằng ô xem trước động; bàn tay có sẵn hoặc của bạn.",
});
