import type { CaptureRegion, RegionOverlayResult } from "../../../../main/bridge-types";
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { stored } from "../../../core/stored";
import { UI } from "../../../ui/api";
import { pushModal } from "../../../ui/modal";
import type { FrameSource, RegionChoice } from "../screen-api";
import { type RecordApi, Recorder } from "../screen-api";
import { displayOf } from "./display";
import { clamp, sizeLabel } from "./geometry";
import { RegionBoard } from "./region-board";
import { REGION_HINT } from "./texts";

const REGION_KEY = "svl.recordRegion";
const MIN_SIDE = 0.001;

const inside = ({ x, y, w, h }: CaptureRegion): CaptureRegion => ({
  x: clamp(x, 0, 1),
  y: clamp(y, 0, 1),
  w: clamp(w, MIN_SIDE, 1),
  h: clamp(h, MIN_SIDE, 1),
});

function choiceOf(answer: RegionOverlayResult | null | undefined): RegionChoice {
  if (!answer || answer.canceled) return { kind: "cancel", region: null };
  const region = answer.full ? null : (answer.region ?? null);
  return { kind: region ? "region" : "full", region };
}

/** Returns a copy of the video's current frame. The copy stays empty if the browser refuses access to the pixels. */
export function frameCopy(video: FrameSource): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  const { w, h } = Recorder.sourceSize(video);
  canvas.width = w || 1;
  canvas.height = h || 1;
  try {
    canvas.getContext("2d")?.drawImage(video, 0, 0);
  } catch (error) {
    console.warn("[Quay màn hình]", error);
  }
  return canvas;
}

/**
 * Shows the dialog for selecting a region in full screen. There, the Escape key only ends full screen and isn't
 * reported to the page. So the end of full screen cancels the selection.
 */
async function fillScreen(board: RegionBoard): Promise<() => void> {
  const onFullscreenChange = () => {
    if (!document.fullscreenElement) board.cancel();
  };
  try {
    await board.el.requestFullscreen();
    document.addEventListener("fullscreenchange", onFullscreenChange);
  } catch {
    // If the browser refuses full screen, the region chooser fills only the editor's window, which is large enough
    // too.
  }
  return () => {
    document.removeEventListener("fullscreenchange", onFullscreenChange);
    if (document.fullscreenElement === board.el) document.exitFullscreen().catch(() => {});
  };
}

/** Lets the user choose the region to capture, and remembers it. */
export const regions = {
  sizeLabel,

  getRegion() {
    const found = stored.read(REGION_KEY) as CaptureRegion | null | undefined;
    const isValid = [found?.x, found?.y, found?.w, found?.h].every(Number.isFinite);
    return found && isValid && found.w > 0 && found.h > 0 ? inside(found) : null;
  },

  setRegion(region) {
    if (!region?.w || !region.h) {
      stored.remove(REGION_KEY);
      return null;
    }
    const { x, y, w, h } = inside(region);
    const kept = { x, y, w: Math.min(w, 1 - x), h: Math.min(h, 1 - y) };
    stored.write(REGION_KEY, kept);
    return kept;
  },

  async pickRegion(video, context) {
    if (App.env.kind !== "desktop" || !globalThis.svlNative?.openRegionOverlay)
      return Recorder.pickRegionFrozen(video, context);
    try {
      return await Recorder.pickRegionNative(video, context);
    } catch (error) {
      UI.toast(`Không mở được lớp chọn vùng: ${reasonOf(error)}`, "warn");
      // Show the editor's window, which is hidden during captures, because `pickRegionFrozen` displays its picture
      // there.
      await Recorder.restoreMain();
      const choice = await Recorder.pickRegionFrozen(video, context);
      await Recorder.hideMain();
      return choice;
    }
  },

  async pickRegionNative(video, { mode, pick }) {
    const { w, h } = Recorder.sourceSize(video);
    return choiceOf(
      await globalThis.svlNative!.openRegionOverlay!({
        displayId: pick?.display_id || (await displayOf(video))?.id || "",
        remembered: Recorder.getRegion(),
        mode: mode ?? Recorder._pendingMode ?? "record",
        videoSize: { width: w, height: h },
        // The window of the region chooser isn't transparent, so it shows a picture of the screen.
        frameDataUrl: Recorder.grabFrozenDataUrl(video),
      }),
    );
  },

  async pickRegionFrozen(video) {
    const picture = frameCopy(video);
    const board = new RegionBoard({
      picture,
      size: picture,
      remembered: Recorder.getRegion(),
      hint: REGION_HINT,
    });
    board.el.classList.add("dlg-overlay");
    const closeModal = pushModal({ el: board.el });
    board.open(document.body);
    const leave = fillScreen(board);
    const choice = await board.choice;
    closeModal();
    void leave.then((run) => run());
    return choice;
  },

  grabFrozenDataUrl(video, type = "image/jpeg", quality = 0.92) {
    try {
      return frameCopy(video).toDataURL(type, quality);
    } catch {
      return "";
    }
  },
} satisfies Partial<RecordApi>;
