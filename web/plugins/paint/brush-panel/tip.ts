import { App } from "../../../core/app";
import { isPictureAddress } from "../../../core/picture-address";
import { util } from "../../../core/util";
import { ENDLESS_PICTURE, isEndlessPicture } from "../../../engine/svg/check";
import { Brush, type BrushKind } from "../../../tools/brush/api";

const MAX_TIP_SIDE_PX = 256;

declare module "../../../tools/brush/api" {
  interface BrushApi {
    /**
     * Uses a picture as the tip of the brush or the eraser. Resolves with the picture as a data URL once it is
     * loaded.
     */
    setTipFromDataURL?(kind: BrushKind, data: string): Promise<string>;
  }
}

async function reducedPicture(data: string): Promise<string> {
  // A file with too many nested shapes would block the page while the browser draws it.
  if (!isPictureAddress(data) && (await isEndlessPicture(await (await fetch(data)).blob())))
    throw new Error(`ảnh ${ENDLESS_PICTURE}`);
  const picture = new Image();
  picture.src = data;
  await picture.decode().catch(() => {
    throw new Error("ảnh lỗi");
  });
  const { naturalWidth, naturalHeight } = picture;
  const scale = Math.min(1, MAX_TIP_SIDE_PX / Math.max(naturalWidth, naturalHeight));
  const width = Math.max(1, Math.round(naturalWidth * scale));
  const height = Math.max(1, Math.round(naturalHeight * scale));
  const canvas = util.h("canvas", { width, height });
  const pen = canvas.getContext("2d")!;
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL("image/png");
}

Brush.setTipFromDataURL = async (kind, given) => {
  const data = await reducedPicture(given);
  Brush.tipImage(data);
  while (!Brush.tipReady(data))
    await new Promise<void>((resolve) => void App.once("brush:tipready", () => resolve()));
  Brush.set(kind, "tip", { type: "image", data });
  return data;
};

function read(file: File): Promise<string> {
  const reader = new FileReader();
  reader.readAsDataURL(file);
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
  });
}

export async function chooseTip(kind: BrushKind, showMessage: (text: string) => void): Promise<void> {
  const [file] = await App.pickFiles("file-brush-tip", "image/png,image/*", false);
  if (!file) return;
  try {
    await Brush.setTipFromDataURL!(kind, await read(file));
    showMessage("Đã đặt ảnh làm đầu cọ");
  } catch {
    showMessage("Không đọc được ảnh");
  }
}
