import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { FrameStep } from "../../../engine/frame-step/api";
import { UI } from "../../../ui/api";
import type { CompRig, RigPlan, RigTarget, SkeletonKind } from "../auto-rig-api";
import { type Captured, CharLib, type CharLibApi, type LibraryItem, type SaveSource } from "../library-api";
import { packPictures } from "./capture";
import { isSkeleton, layersOf } from "./source";
import { commitItem, newItemId } from "./store";
import { thumbnail } from "./thumbnail";

/** Minimum number of recognised body parts for rigging a character without asking the user. */
const MIN_PARTS_TO_RIG = 4;
const MAX_SHOWN_WARNINGS = 3;

export const NOTHING_SELECTED = "Chọn nhân vật / lớp / nhóm lớp cần lưu vào thư viện";

export const skeletonsIn = (source: SaveSource): Layer[] => layersOf(source).filter(isSkeleton);

/** Waits until the pictures that are needed for rigging are loaded and analysed. */
export async function untilAnalysed(source: SaveSource): Promise<void> {
  await FrameStep.whenReady(layersOf(source));
  if (!source.ch) await App.CharRig?.study(layersOf(source));
}

/**
 * Before layers are saved in the library, they are rigged if they look like a character. Returns the plan for rigging
 * them. Returns null if they don't look like a character, contain a skeleton or are rigged already (`source.ch`).
 */
export function rigPlan(source: SaveSource): { plan: RigPlan; target: RigTarget } | null {
  const { CharRig } = App;
  if (!CharRig || source.ch || skeletonsIn(source).length) return null;
  const compId = source.compId ?? App.project.openId;
  const layers = [...layersOf(source)];
  const plan = CharRig.withComp(compId, () => CharRig.plan(layers, 0));
  return plan.usable ? { plan, target: { compId, cl: source.cl ?? null, layers, name: source.name } } : null;
}

export const isComplete = ({ count }: RigPlan): boolean => count >= MIN_PARTS_TO_RIG;

/**
 * Rigs the layers that are going to be saved, if they are named like the body parts of a person. Returns what is to
 * be saved after the rigging.
 */
function rigged(source: SaveSource, skeleton?: SkeletonKind | null): SaveSource {
  const found = rigPlan(source);
  if (!found || !isComplete(found.plan)) return source;
  const report = App.CharRig!.rig({ target: found.target, skeleton: skeleton ?? found.plan.suggest });
  if (!report.ok) return source;
  UI.toast(App.CharRig!.reportText(report));
  return CharLib.source() ?? source;
}

/** Sets the character kind that the user has chosen, both in the saved item and in the project. */
function setKind({ payload, root }: Captured, skeleton: SkeletonKind): void {
  if (!root?.rig || root.rig.skeleton === skeleton) return;
  root.rig.skeleton = skeleton;
  const saved: CompRig | undefined = payload.comps[payload.main]!.comp.rig;
  if (saved) saved.skeleton = skeleton;
  const live = App.findLayer(root.id);
  if (!live?.rig) return;
  live.rig.skeleton = skeleton;
  App.markDirty(true);
}

export const saving = {
  async save(options = {}) {
    const { category, autoRig = true, fav = false } = options;
    const requestedSource = options.src ?? CharLib.source();
    if (!requestedSource) {
      UI.toast(NOTHING_SELECTED, "warn");
      return null;
    }
    await untilAnalysed(requestedSource);
    const person = (category ?? "nguoi") === "nguoi";
    const source = autoRig && person ? rigged(requestedSource, options.skeleton) : requestedSource;
    const skel = skeletonsIn(source).length > 0;
    const picture = thumbnail(source);
    const captured = CharLib.capture(source, { anim: options.anim ?? !skel });
    const { payload, blobs, warn, root } = captured;
    const skeleton = root ? (options.skeleton ?? root.rig!.skeleton ?? "real") : null;
    if (skeleton) setKind(captured, skeleton);
    if (warn.length) UI.toast(warn.slice(0, MAX_SHOWN_WARNINGS).join(" • "), "warn");
    await packPictures(payload);
    const now = Date.now();
    const item: LibraryItem = {
      id: options.id ?? newItemId(),
      kind: "char",
      fav,
      name: options.name || source.name || "Nhân vật",
      category: category ?? (root || skel ? "nguoi" : "dovat"),
      skeleton,
      rigged: Boolean(root),
      skel,
      parts: Object.keys(root?.rig?.parts ?? {}) as LibraryItem["parts"],
      thumb: await picture,
      created: now,
      updated: now,
      payload,
      blobs,
      appVersion: App.version,
    };
    return commitItem(item, `Đã lưu “${item.name}”`);
  },
} satisfies Partial<CharLibApi>;
