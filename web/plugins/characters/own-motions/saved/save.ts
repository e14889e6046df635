import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import { typeFirst } from "../../../../ui/dialog";
import type { CharLibApi, LibraryItem } from "../../library-api";
import type { CharMotion, OwnMotionsApi } from "../../own-motions-api";
import { orShowError } from "../failure";
import { currentSkeleton, motionsOf, selecting, unfolded } from "./state";
import { motionThumb, selectedKeys, selectedMotion } from "./take";

const { h } = util;
const library = (): CharLibApi => App.CharLib!;

const newId = () => `mo${Date.now().toString(36)}${Math.random().toString(36).slice(2, 5).padEnd(3, "0")}`;
const nextName = (item: LibraryItem) => `Chuyển động ${motionsOf(item).length + 1}`;
const seconds = (dur: number) => Math.round(dur * 100) / 100;

const store = ({ id }: LibraryItem, change: (motions: readonly CharMotion[]) => CharMotion[]) =>
  library()._change(id, (item) => ({ motions: change(motionsOf(item)) }));

export const saving = {
  async saveMotion({ skel, libId, name, link } = {}) {
    const skeleton = skel ?? currentSkeleton();
    const warn = (text: string) => void UI.toast(text, "warn");
    if (!skeleton) return warn("Chọn lớp Bộ xương (mở bố cục nhân vật) trước") ?? null;
    const taken = selectedMotion(skeleton);
    if (!taken?.n)
      return (
        warn('Quét chọn (kéo khung) các keyframe của Bộ xương trên timeline rồi bấm "Lưu chuyển động"') ??
        null
      );
    const item = library().get(libId) ?? selecting.libOfSkel(skeleton);
    if (!item) return warn("Chưa chọn nhân vật trong thư viện để lưu chuyển động") ?? null;
    const { n: keys, dur, tracks } = taken;
    const thumb = motionThumb(skeleton, selectedKeys(skeleton)!.t0, dur);
    const motion = {
      id: newId(),
      name: name || nextName(item),
      dur,
      tracks,
      keys,
      created: Date.now(),
      thumb,
    };
    unfolded.add(item.id);
    if (!(await store(item, (motions) => [...motions, motion])))
      return warn(`“${item.name}” không còn trong thư viện: chuyển động chưa được lưu`) ?? null;
    const skeletonNow = App.findLayer(skeleton.id);
    // Link the skeleton to the library item, unless it is already linked to another item that still exists.
    if (skeletonNow && !library().get(skeletonNow.libId) && link !== false) {
      skeletonNow.libId = item.id;
      App.markDirty();
    }
    UI.toast(
      `Đã lưu chuyển động “${motion.name}” (${keys} keyframe, ${seconds(dur)} giây) vào “${item.name}”`,
      "ok",
    );
    return motion;
  },

  saveMotionDialog(given) {
    const item = typeof given === "string" ? library().get(given) : given;
    if (!item) return;
    const skeleton = currentSkeleton();
    if (!skeleton) {
      UI.toast(
        "Mở bố cục nhân vật (nhấp đúp lớp comp) và chọn lớp Bộ xương, quét chọn keyframe rồi bấm ＋",
        "warn",
      );
      return;
    }
    const taken = selectedMotion(skeleton);
    if (!taken) {
      UI.toast("Quét chọn (kéo khung) các keyframe của Bộ xương trên timeline rồi bấm ＋", "warn");
      return;
    }
    const other = selecting.libOfSkel(skeleton);
    const foreign = other && other.id !== item.id ? ` Lưu ý: bộ xương đang chọn là của “${other.name}”.` : "";
    const input = h("input", { type: "text", class: "f-input wide", value: nextName(item) });
    const dialog = UI.dialog({
      title: `Lưu chuyển động cho “${item.name}”`,
      width: 420,
      content: [
        UI.row("Tên chuyển động: ", input),
        h(
          "p",
          { class: "hint" },
          `${taken.n} keyframe đã chọn, dài ${seconds(taken.dur)} giây (tính từ keyframe chọn đầu tiên).${foreign}`,
        ),
      ],
      buttons: [
        { label: "Hủy" },
        {
          label: "Lưu",
          primary: true,
          run(close) {
            close();
            void orShowError(saving.saveMotion({ libId: item.id, skel: skeleton, name: input.value.trim() }));
          },
        },
      ],
    });
    typeFirst(dialog, input);
  },

  async renameMotion(itemId, motionId, name) {
    const item = library().get(itemId);
    const motion = item && motionsOf(item).find(({ id }) => id === motionId);
    if (!item || !motion || !name) return null;
    const rename = (one: CharMotion) => (one.id === motionId ? { ...one, name } : one);
    return (await store(item, (motions) => motions.map(rename))) && { ...motion, name };
  },

  async removeMotion(itemId, motionId) {
    const item = library().get(itemId);
    if (!item) return null;
    await store(item, (motions) => motions.filter(({ id }) => id !== motionId));
  },
} satisfies Partial<OwnMotionsApi>;
