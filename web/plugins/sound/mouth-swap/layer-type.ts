/*
 * Defines the layer type that draws one of up to three mouth pictures. For each drawing, `stateAt`
 * compares the sound level with the thresholds, and its result selects the slot whose picture is
 * painted. Document upgrades and reference updates keep one rule that the drawing builds on: a
 * slot is either null or has a media id.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { layerTypes } from "../../../core/registry";
import { Media } from "../../../engine/media/api";
import { imageOf, imageReady, isLoaded } from "../../../layers/images";
import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import { refs } from "../../../model/refs";
import { type MouthSlot, MouthSwap, type MouthSwapApi, type MouthSwapData } from "../mouth-swap-api";

/**
 * The order matters, because the result of `stateAt` is used as an index: 0 is closed, 1 is mid, 2
 * is open.
 */
export const SLOTS: readonly MouthSlot[] = ["closed", "mid", "open"];
const DEFAULT_SIDE_PX = 200;
const EMPTY: MouthSwapData = { closed: null, mid: null, open: null, amp: "", thr: 0.25, thr2: 0.6 };

export const isMouth = ({ type }: Layer): boolean => type === "mouthswap";

export const mouthData = ({ data }: Layer) => data as unknown as MouthSwapData;

const members: MouthSwapApi = {
  stateAt(layer, t) {
    const { amp, mid, thr, thr2 } = mouthData(layer);
    const level = App.Amplitude?.valueAt(amp, t, layer) ?? 0;
    // With thresholds of 0.25 and 0.6, levels of 0.1, 0.3 and 0.7 give 0, 1 and 2. Without a
    // half-open picture, 0.3 already gives 2. If `thr2` isn't above `thr`, the half-open picture
    // is never shown.
    if (mid && level < thr2) return level >= thr ? 1 : 0;
    return mid || level >= thr ? 2 : 0;
  },
};
Object.assign(MouthSwap, members);

layerTypes.add({
  id: "mouthswap",
  label: "Đổi miệng (theo biên độ)",
  icon: "image",
  color: "#c2578f",
  defaultDuration: 5,

  create(layer, { name, data }) {
    layer.name = String(name ?? "Đổi miệng");
    layer.data = { ...EMPTY, ...(data as object) };
  },

  whenReady: (layer) => Promise.all(SLOTS.map((slot) => imageReady(layer, mouthData(layer)[slot]?.mediaId))),

  getSize(layer) {
    const { closed, open } = mouthData(layer);
    // The closed mouth sets the size, because the other pictures are placed relative to it.
    const item = Media.get(closed?.mediaId) ?? Media.get(open?.mediaId);
    return { w: item?.width || DEFAULT_SIDE_PX, h: item?.height || DEFAULT_SIDE_PX };
  },

  paintsOnce: () => true,

  draw(ctx, layer, t, { w, h }) {
    const mouth = mouthData(layer)[SLOTS[MouthSwap.stateAt(layer, t)]!];
    const img = imageOf(layer, mouth?.mediaId);
    if (!mouth || !isLoaded(img)) {
      ctx.fillStyle = "#2a2a2a";
      ctx.fillRect(-w / 2, -h / 2, w, h);
      return;
    }
    const { width, height } = Media.get(mouth.mediaId)!;
    const { dx = 0, dy = 0 } = mouth;
    const [own, tall] = [width * (mouth.k || 1), height * (mouth.k || 1)];
    // `dx` and `dy` locate the picture's centre. A picture of 300 x 200 with `k` 0.5, `dx` 10 and
    // `dy` 20 is drawn 150 x 100 from (-65, -30).
    ctx.drawImage(img, dx - own / 2, dy - tall / 2, own, tall);
  },
});

documentUpgrades.add({
  id: "mouth-swap",
  run(comps) {
    for (const data of comps.flatMap(({ layers }) => layers.filter(isMouth)).map(mouthData)) {
      mend(data, { amp: "", thr: EMPTY.thr, thr2: EMPTY.thr2 });
      for (const slot of SLOTS)
        data[slot] = data[slot]?.mediaId ? mend(data[slot], { dx: 0, dy: 0, k: 1 }) : null;
    }
  },
});

refs.add({
  id: "mouth-swap",
  visit(layer, ref) {
    if (!isMouth(layer)) return;
    const data = mouthData(layer);
    if (data.amp) data.amp = ref("layer", data.amp, "namesake") ?? "";
    for (const slot of SLOTS) {
      const mouth = data[slot];
      const mediaId = mouth?.mediaId && ref("media", mouth.mediaId);
      // A picture whose media can't be found is dropped completely. If that is the half-open one,
      // the layer goes on with two states.
      data[slot] = mouth && mediaId ? { ...mouth, mediaId } : null;
    }
  },
});
