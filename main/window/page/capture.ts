import type {
  CaptureBridge,
  DisplayInfo,
  RegionBridge,
  RegionOverlayInit,
  RegionOverlayOptions,
} from "../../capture-types";
import { call } from "./link";

interface Details extends Screen {
  left: number;
  top: number;
  availLeft: number;
  availTop: number;
  isPrimary: boolean;
  devicePixelRatio: number;
}

interface ScreenDetails {
  screens: Details[];
  currentScreen: Details;
}

declare global {
  interface Window {
    getScreenDetails?(): Promise<ScreenDetails>;
  }
}

/**
 * Returns the details of all displays. If the browser can't list them, the result contains only the display with the
 * editor.
 */
async function details(): Promise<ScreenDetails> {
  const found = await window.getScreenDetails?.().catch(() => null);
  if (found?.screens.length) return found;
  const { width, height, availWidth, availHeight } = screen;
  const only = { width, height, availWidth, availHeight, left: 0, top: 0, availLeft: 0, availTop: 0 };
  const one = { ...only, isPrimary: true, devicePixelRatio } as Details;
  return { screens: [one], currentScreen: one };
}

const infoOf = (one: Details, index: number): DisplayInfo => ({
  id: String(index),
  bounds: { x: one.left, y: one.top, width: one.width, height: one.height },
  workArea: { x: one.availLeft, y: one.availTop, width: one.availWidth, height: one.availHeight },
  scaleFactor: one.devicePixelRatio,
  primary: one.isPrimary,
});

/** Returns the requested display, or the one with the editor if that display doesn't exist. */
async function displayFor({ displayId }: RegionOverlayOptions): Promise<DisplayInfo> {
  const { screens, currentScreen } = await details();
  const all = screens.map(infoOf);
  return all.find(({ id }) => id === displayId) ?? infoOf(currentScreen, screens.indexOf(currentScreen));
}

let opening: (() => Promise<unknown>) | undefined;

/**
 * Opens the window for which `openBarWindow` was called. The host calls this function in such a way that the browser
 * treats it as a click of the user and allows the window.
 */
export async function openOwnWindow(): Promise<void> {
  await opening?.();
}

export const captureBridge: CaptureBridge = {
  listDisplays: async () => (await details()).screens.map(infoOf),
  hideMainForCapture: () => call("svl:hide-for-capture"),
  restoreMainAfterCapture: () => call("svl:restore-after-capture"),
  openRegionOverlay: async (options) => call("svl:region-overlay", options, await displayFor(options)),
  closeRegionOverlay: () => call("svl:region-overlay-close"),
  openBarWindow(open, place) {
    opening = open;
    return call("svl:bar-window", place);
  },
};

export const regionBridge: RegionBridge = {
  onRegionOverlayInit: (callback) => void call<RegionOverlayInit>("svl:region-overlay-init").then(callback),
  sendRegionResult: (result) => void call("svl:region-overlay-result", result),
};
