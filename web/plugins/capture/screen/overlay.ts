/** The page inside the window that the desktop app opens over a display, where the user chooses a region. */
import "../../../ui/style/index.css";
import type { RegionOverlayInit, RegionOverlayResult } from "../../../../main/bridge-types";
import type { RegionChoice } from "../screen-api";
import { RegionBoard } from "./region-board";
import { OVERLAY_HINTS } from "./texts";

const RESULTS: Record<RegionChoice["kind"], RegionOverlayResult> = {
  cancel: { canceled: true },
  full: { canceled: false, full: true, region: null },
  region: { canceled: false, full: false },
};

/** Returns the size of the captured picture, or of the display if there is no picture. */
const sizeOf = ({ videoSize, bounds }: RegionOverlayInit) => (videoSize?.width ? videoSize : bounds);

globalThis.svlNative?.onRegionOverlayInit?.(async (init) => {
  const picture = new Image();
  picture.draggable = false;
  if (init.frameDataUrl) {
    picture.src = init.frameDataUrl;
    await picture.decode().catch(() => {});
  }
  const { remembered, mode = "record" } = init;
  const board = new RegionBoard({ picture, size: sizeOf(init), remembered, hint: OVERLAY_HINTS[mode] });
  board.open(document.body);
  const { kind, region } = await board.choice;
  globalThis.svlNative?.sendRegionResult?.({ ...RESULTS[kind], ...(region && { region }) });
});
