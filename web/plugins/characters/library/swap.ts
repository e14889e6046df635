import { App } from "../../../core/app";
import { isPictureAddress } from "../../../core/picture-address";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import type { SavedLayer } from "../../../model/project/api";
import { Project } from "../../../model/project/api";
import { openableComp } from "../../../model/project/nesting";
import { UI } from "../../../ui/api";
import { checkLine } from "../../../ui/check-line";
import type { CharHandle, CharRigApi, PartName, SwapSource } from "../auto-rig-api";
import { CharLib, type CharLibApi, type CharPayload, type LibraryItem } from "../library-api";
import { addMediaToProject } from "./insert";
import { isSkeleton } from "./source";
import { orShowError } from "./store";

const { h } = util;

const NO_CHARACTER = "Chọn nhân vật đã rig trong bố cục trước";
const SKELETON_SELECTED =
  'Nhân vật dùng Bộ xương chưa hỗ trợ "Đổi bộ phận" — hãy thay hình từng bộ phận rồi gắn lại vào xương';
/** Message for a library character that uses a skeleton. */
const usesSkeletonText = (name: string) => `“${name}” trong Thư viện dùng Bộ xương — không lấy bộ phận được`;
const SELECT_FIRST = "Chọn nhân vật đã rig trong bố cục (lớp comp nhân vật) trước";
const HINT =
  "Bộ phận mới được đặt khớp điểm xoay của nhân vật đang chọn (tỉ lệ theo chiều cao nhân vật). Keyframe chuyển động " +
  "giữ nguyên. Ctrl+Z để hoàn tác.";
/**
 * Groups of body parts that are selected when the dialog for replacing body parts opens: head ("dau") and hair
 * ("toc").
 */
const DEFAULT_GROUPS: readonly string[] = ["dau", "toc"];

const layersOf = (item: LibraryItem): readonly SavedLayer[] => {
  const { comps, main } = item.payload as CharPayload;
  return comps?.[main]?.layers ?? [];
};

/** Adds the drawing of a body part to the project as a picture. Returns the id of the new medium. */
async function bringDrawing(item: LibraryItem, part: PartName, { data }: SavedLayer): Promise<string | null> {
  const png = data["png"];
  if (!isPictureAddress(png)) return null;
  const file = await (await fetch(png)).blob();
  const { w: width, h: height } = data as { w?: number; h?: number };
  const meta = {
    id: part,
    name: `${item.name} / ${part}`,
    fileName: `${part}.png`,
    kind: "image",
    width: width ?? 0,
    height: height ?? 0,
    duration: 0,
    size: file.size,
    srcKind: "lib",
  } as const;
  const { ids } = await Media.bringIn([{ meta, file }], { group: `Thư viện: ${item.name}` });
  return ids.get(part) ?? null;
}

async function pictureOf(item: LibraryItem, part: PartName): Promise<string | null> {
  const layer = layersOf(item).find(({ rig }) => rig?.part === part);
  const id = layer?.data.mediaId;
  if (layer?.type === "drawing") return bringDrawing(item, part, layer);
  if (layer?.type !== "image" || !id || !item.blobs[id]) return null;
  return (await addMediaToProject(item, [id])).get(id) ?? null;
}

/**
 * Repairs the layers of a library character in the same way as those of a loaded project. Items may come from older
 * versions or damaged files.
 */
function adoptedLayers(item: LibraryItem): Layer[] {
  const { comps, main } = item.payload as CharPayload;
  const comp = Project.adoptComp(comps[main]?.comp);
  const layers = Project.adoptLayers(util.clone([...layersOf(item)]));
  Project.upgrade([{ comp, layers }]);
  return layers;
}

/**
 * Prepares the library character that provides the new body parts. Adds the pictures of these parts to the project.
 */
async function swapSource(item: LibraryItem, parts: readonly PartName[]): Promise<SwapSource | null> {
  const layers = adoptedLayers(item);
  const root = layers.find(({ rig }) => rig?.root);
  if (!root) return null;
  const pictures = new Map<PartName, string>();
  for (const part of parts) {
    const mediaId = await pictureOf(item, part);
    if (mediaId) pictures.set(part, mediaId);
  }
  return {
    layers,
    root,
    skeleton: item.skeleton ?? root.rig!.skeleton ?? "real",
    image(part) {
      const mediaId = pictures.get(part);
      return mediaId ? { mediaId } : null;
    },
  };
}

/**
 * Whether the selection contains a skeleton. Pictures on a skeleton can't be replaced with those of another
 * character, because the bones determine their position.
 */
function hasSkeleton(): boolean {
  const selected = App.getSelectedLayers();
  const inside = selected.flatMap((layer) => Project.getCompData(openableComp(layer))?.layers ?? []);
  return [...Project.withCompanions(selected), ...inside].some(isSkeleton);
}

/** Whether a body part of the character is attached to a skeleton. */
function isAttachedToSkeleton({ parts, layers }: CharHandle): boolean {
  const ids = new Set(Object.values(parts).map(({ id }) => id));
  const partLayers = layers.filter(({ id }) => ids.has(id));
  return Project.withCompanions(partLayers, layers).some(isSkeleton);
}

const containsSkeleton = (item: LibraryItem): boolean => layersOf(item).some(isSkeleton);

interface Choice {
  item: string;
  groups: Set<string>;
}

function form(choice: Choice, items: readonly LibraryItem[], { SWAP_GROUPS }: CharRigApi): HTMLElement {
  const el = h("div");
  const options = items.map(({ id, name }) => [id, name] as const);
  UI.buildSchema(el, [{ type: "select", label: "Lấy từ: ", key: "item", options }], {
    get: () => choice.item,
    set: (_key, id) => {
      choice.item = id;
    },
  });
  const groups = SWAP_GROUPS.map(([id, label]) =>
    checkLine(label, choice.groups.has(id), (on) => {
      if (on) choice.groups.add(id);
      else choice.groups.delete(id);
    }),
  );
  el.append(h("div", { class: "cl-groups" }, groups));
  el.append(h("p", { class: "hint" }, HINT));
  return el;
}

export const swapping = {
  async swapFrom(itemId, groups) {
    const { CharRig } = App;
    const character = CharRig?.findChar();
    if (!CharRig || !character) {
      UI.toast(NO_CHARACTER, "warn");
      return null;
    }
    const item = CharLib.get(itemId);
    if (!item) return null;
    if (isAttachedToSkeleton(character) || containsSkeleton(item)) {
      UI.toast(isAttachedToSkeleton(character) ? SKELETON_SELECTED : usesSkeletonText(item.name), "warn");
      return null;
    }
    const wanted = CharRig.SWAP_GROUPS.flatMap(([id, , parts]) => (groups.includes(id) ? parts : []));
    const kind = item.skeleton ?? "real";
    // Body parts are only replaced if both characters have the same proportions. Otherwise the list of wanted parts
    // is empty, so that no unused pictures are added to the project.
    const source = await swapSource(item, kind === character.skeleton ? wanted : []);
    if (!source) {
      UI.toast(`“${item.name}” chưa rig — không lấy bộ phận được`, "warn");
      return null;
    }
    // The character may have changed while the pictures were read.
    const now = CharRig.findChar();
    const result = now && CharRig.swapParts(now, source, groups);
    if (!result) return null;
    const { swapped, skipped } = result;
    const rest = skipped.length ? ` (bỏ qua: ${skipped.join(", ")})` : "";
    UI.toast(`Đã đổi ${swapped.length} bộ phận từ “${item.name}”${rest}`, "ok");
    return result;
  },

  swapDialog() {
    const { CharRig } = App;
    const character = CharRig?.findChar();
    if (!CharRig || !character || isAttachedToSkeleton(character)) {
      UI.toast(character || hasSkeleton() ? SKELETON_SELECTED : SELECT_FIRST, "warn");
      return;
    }
    const kind = CharRig.SKELETONS[character.skeleton];
    const alike = CharLib.list().filter(
      ({ rigged, skeleton }) => rigged && (skeleton ?? "real") === character.skeleton,
    );
    const items = alike.filter((item) => !containsSkeleton(item));
    if (!items.length) {
      const none = `Thư viện chưa có nhân vật khác kiểu “${kind}” để lấy bộ phận`;
      const boned = `Nhân vật kiểu “${kind}” trong Thư viện đều dùng Bộ xương — không lấy bộ phận được`;
      UI.toast(alike.length ? boned : none, "warn");
      return;
    }
    const choice: Choice = { item: items[0]!.id, groups: new Set(DEFAULT_GROUPS) };
    const swap = () => CharLib.swapFrom(choice.item, [...choice.groups]);
    UI.dialog({
      title: `Đổi bộ phận — khung ${kind}`,
      width: 460,
      content: form(choice, items, CharRig),
      buttons: [
        { label: "Hủy" },
        {
          label: "Đổi",
          primary: true,
          run(close) {
            close();
            void orShowError(swap(), "Không đổi được bộ phận");
          },
        },
      ],
    });
  },
} satisfies Partial<CharLibApi>;
