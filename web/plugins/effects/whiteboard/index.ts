/** An effect in which an animated hand with a pen seems to draw and colour a layer, and then leaves the picture. */
import { plugins, sections } from "../../../core/registry";
import "./whiteboard.css";
import { type CustomHandApi, Whiteboard, type WhiteboardApi } from "../whiteboard-api";
import "./command";
import { pictures } from "./drawing";
import { editing } from "./edits";
import { handDialog } from "./hands/dialog";
import { handLibrary } from "./hands/library";
import { handPictures } from "./hands/pictures";
import { buildSection } from "./panel/section";
import { tiles } from "./panel/tiles";
import { planning } from "./plan/build";
import { plans } from "./plans";
import { progress } from "./progress";
import "./refs";
import { settings } from "./settings";
import { replaying } from "./sources";
import { tracing } from "./trace";

const customHand: CustomHandApi = { ...handPictures, ...handLibrary, ...handDialog };
/**
 * The type lets the compiler check that the parts together supply what the interface requires. If
 * two parts had a member of the same name, the later one would win.
 */
const members: WhiteboardApi = {
  ...settings,
  ...replaying,
  ...tracing,
  ...planning,
  ...plans,
  ...pictures,
  ...progress,
  ...editing,
  ...tiles,
  customHand,
};
// Fills the shared object in place, so that files such as those of the panel can call these
// members through `whiteboard-api` without importing their implementations. The members are
// attached only when this line runs, so they must be looked up at the time of a call, not while
// modules load.
Object.assign(Whiteboard, members);

sections.add({
  id: "whiteboard",
  title: "Vẽ tay (bảng trắng)",
  order: 41,
  appliesTo: (layer) => Whiteboard.supports(layer),
  build: buildSection,
});

plugins.add({
  id: "whiteboard",
  name: "Vẽ tay bảng trắng",
  description:
    "Bàn tay cầm bút tự vẽ lại nét của ảnh / lớp vẽ / lớp hình rồi tô màu, hoặc quét cho video hiện dần, chọn kiểu bằng ô xem trước động; bàn tay có sẵn hoặc của bạn.",
});
