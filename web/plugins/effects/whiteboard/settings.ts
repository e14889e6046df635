import type { Layer } from "../../../core/records";
import { isFilm } from "../../../model/layer";
import { Whiteboard, type WhiteboardApi, type WhiteboardStyle } from "../whiteboard-api";

const STYLES: WhiteboardStyle[] = [
  {
    id: "outline",
    label: "Nét → tô màu",
    hint: "Vẽ hết đường nét (bắt đầu trên-trái, nét gần nhất trước), rồi tô màu cả ảnh",
    fill: 27,
  },
  {
    id: "sweep",
    label: "Quét trái → phải",
    hint: "Vẽ nét lần lượt từ trái sang phải, rồi tô màu quét từ trái sang phải",
    fill: 27,
  },
  {
    id: "region",
    label: "Từng vùng",
    hint: "Vẽ xong một vùng thì tô màu ngay vùng đó, rồi sang vùng kế tiếp",
    fill: 35,
  },
  {
    id: "paint",
    label: "Tô màu ngay",
    hint: "Không vẽ nét: bàn tay tô màu dần cho ảnh hiện ra",
    fill: 100,
  },
];

/**
 * Styles in which an animated hand uncovers a video. The hand draws no lines, because the lines in a video change with
 * each frame.
 */
const VSTYLES: WhiteboardStyle[] = [
  {
    id: "vzig",
    label: "Quét zic-zắc ngang",
    hint: "Tay quét qua lại theo hàng ngang từ trên xuống, video hiện ra chỗ tay đã đi qua",
    fill: 100,
    video: true,
  },
  {
    id: "vdiag",
    label: "Quét chéo",
    hint: "Tay quét theo đường chéo từ góc trên-trái tới góc dưới-phải",
    fill: 100,
    video: true,
  },
  {
    id: "vspiral",
    label: "Xoắn ốc",
    hint: "Tay tô theo vòng xoắn ốc từ giữa ra ngoài",
    fill: 100,
    video: true,
  },
];

export const styleOf = (id: string | undefined): WhiteboardStyle =>
  [...STYLES, ...VSTYLES].find((style) => style.id === id) ?? STYLES[0]!;

/**
 * Returns the drawing style with this id if it suits the layer, and otherwise the default style for this kind of
 * layer.
 */
export function fitStyle(layer: Layer, id: string | undefined): WhiteboardStyle {
  const styles = Whiteboard.stylesFor(layer);
  const found = id === undefined ? styles[0]! : styleOf(id);
  return styles.includes(found) ? found : styles[0]!;
}

export const isOn = (layer: Layer): boolean =>
  Boolean(layer.wb) && layer.wb!.on !== false && Whiteboard.supports(layer);

export const settings = {
  DEF: {
    on: true,
    style: "outline",
    hand: "but-bi",
    handSize: 45,
    dur: 5.5,
    fillPct: 27,
    detail: 50,
    lineW: 0,
    color: "#1b1b1b",
    paper: "#ffffff",
  },
  STYLES,
  VSTYLES,
  stylesFor: (layer) => (isFilm(layer) ? VSTYLES : STYLES),
  cfg: ({ wb }) => ({ ...Whiteboard.DEF, ...wb }),
} satisfies Partial<WhiteboardApi>;
