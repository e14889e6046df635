import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { listOfLayers } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { moveAnchor } from "../../../model/anchor";
import { withoutAutoKey } from "../../../model/anim/auto-key";
import { isPiece, piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { freeFromParents } from "../../../model/project/leaving";
import { withoutParentsMovement } from "../../../model/project/parents-motion";
import type {
  CharRigApi,
  PartName,
  PlannedPart,
  Rigged,
  RigPlan,
  RigReport,
  SkeletonKind,
} from "../auto-rig-api";
import { finding } from "./find";
import { attachToPart, dropInheritedMoves } from "./hang";
import { naming } from "./names";
import { nearestParentPart, vocabulary } from "./parts";
import { planning } from "./plan";
import { chainScale } from "./scale";
import { isLoose } from "./worn";

/**
 * Minimum number of body parts for rigging a composition without the user asking for it. A few layers with matching
 * names may not be a character.
 */
const MIN_PARTS_UNASKED = 4;
/** Maximum number of layer names in a message to the user, which disappears after some seconds. */
const MAX_SHOWN_NAMES = 3;

const { PARTS } = vocabulary;

const round = (value: number, digits: number) => Math.round(value * 10 ** digits) / 10 ** digits;

/**
 * Runs `work` with the playhead moved to the time `t`. This is needed before a layer gets a new parent, because the
 * layer keeps its place only at the playhead.
 */
function atTime<T>(t: number, work: () => T): T {
  const { state } = App;
  const { time } = state;
  state.time = t;
  try {
    return work();
  } finally {
    state.time = time;
  }
}

const plannedIn = ({ parts }: RigPlan): [PartName, PlannedPart][] =>
  PARTS.flatMap((part) => (parts[part] ? [[part, parts[part]]] : []));

type PartClip = [PartName, Pick<PlannedPart, "layer" | "anchor">];

/**
 * Returns every layer that shows a body part, with the part's name and pivot. If the user has cut a body part's layer
 * into several clips, all clips are returned.
 */
const partClips = (plan: RigPlan): PartClip[] =>
  plannedIn(plan).flatMap(([part, { layer, anchor }]) =>
    piecesOf(layer).map((piece): PartClip => [part, { layer: piece, anchor }]),
  );

/**
 * Whether something other than a parent moves the layer, such as a bone. With a parent, the layer would stop
 * following the bone.
 */
const isMovedWithoutParent = (layer: Layer, t: number): boolean =>
  !Renderer.parentOf(layer, t) && Renderer.carriersOf(layer, t).length > 0;

/**
 * Returns the new parent of a body part. The root part gets none: it stays attached to whatever moves the character,
 * such as a bone.
 */
function parentFor(part: PartName, { parts, root }: RigPlan): Layer | null {
  const name = part === root ? null : (nearestParentPart(part, parts) ?? root);
  return name && parts[name]!.layer;
}

/**
 * Whether the body part `layer` is already attached to the parent that it needs. `wantedParent` is null for the
 * character's main body part, which mustn't be attached to any of the others.
 */
function hasRightParent(
  layer: Layer,
  wantedParent: Layer | null,
  parts: readonly Layer[],
  t: number,
): boolean {
  if (!wantedParent) return !Renderer.carriersOf(layer, t).some((one) => parts.includes(one));
  const now = Renderer.parentOf(layer, t);
  return now !== null && isPiece(now, wantedParent);
}

/**
 * Sets the pivots and parents of all body parts without changing the picture at the time `t`.
 *
 * Parts that were rigged before or have their own animation keep their movements. A new part without animation
 * follows its parent from now on.
 */
function linkParts(plan: RigPlan, t: number): void {
  const clips = partClips(plan);
  const parts = clips.map(([, { layer }]) => layer);
  const freeClips = clips.filter(([, { layer }]) => !isMovedWithoutParent(layer, t));
  for (const [, { layer, anchor }] of freeClips) moveAnchor(layer, anchor, t);
  const wronglyAttached = freeClips
    .map(([part, { layer }]) => ({ layer, parent: parentFor(part, plan) }))
    .filter(({ layer, parent }) => !hasRightParent(layer, parent, parts, t));
  const settle = wronglyAttached.map(({ layer }) =>
    withoutParentsMovement(layer, parts, t, { still: Boolean(layer.rig) }),
  );
  freeFromParents(wronglyAttached.map(({ layer }) => layer));
  for (const { layer, parent } of wronglyAttached) if (parent) Project.setParent(layer, parent);
  for (const { layer } of wronglyAttached) dropInheritedMoves(layer, t);
  for (const one of settle) one();
}

/** Attaches layers that belong to a body part, such as eyes and hats, to that part. */
function linkOthers({ others, parts, worn }: RigPlan, t: number): void {
  // Layer names without accents don't tell eyes («Mắt») from the face («Mặt»). The plan has already chosen one layer
  // as the face, so the others are eyes and get attached to it.
  const eyes = others.filter((layer) => isLoose(layer, t) && naming.partKey(layer.name) === "mat");
  for (const layer of eyes) attachToPart(layer, parts.mat!.layer, t);
  // `worn` contains layers that lie on a body part, such as a hat.
  for (const [layer, part] of worn) if (isLoose(layer, t)) attachToPart(layer, parts[part]!.layer, t);
}

/** Rigs the character according to the plan. Runs inside an edit, with the character's composition open. */
function applyPlan(plan: RigPlan, skeleton: SkeletonKind, t: number): Rigged {
  withoutAutoKey(() =>
    atTime(t, () => {
      linkParts(plan, t);
      linkOthers(plan, t);
    }),
  );
  for (const [part, guide] of Object.entries(plan.guides) as [PartName, Layer][]) {
    guide.visible = false;
    guide.rig = { guide: part };
  }
  for (const [part, { layer }] of partClips(plan)) layer.rig = { part };
  const root = plan.parts[plan.root!]!.layer;
  root.rig = {
    part: plan.root!,
    root: true,
    skeleton,
    parts: Object.fromEntries(plannedIn(plan).map(([part, { layer }]) => [part, layer.id])),
    height: round(plan.height, 2),
    headRatio: round(plan.headRatio, 3),
    scale: chainScale(root, App.project.layers),
    v: 1,
  };
  const loose = [...plan.others, ...plan.dup].filter((layer) => isLoose(layer, t));
  return { ok: true, plan, root, skeleton, loose };
}

/** Sorts visible layers before hidden ones, because the message to the user names only the first layers. */
const visibleFirst = (layers: readonly Layer[]): Layer[] =>
  layers.toSorted((a, b) => Number(b.visible) - Number(a.visible));

export const rigging = {
  rig({ target = finding.rigTarget(), skeleton, keepAnchors } = {}) {
    const { compId, cl: compLayer } = target;
    const t = finding.localTime(compLayer);
    const report = App.edit("Tự động rig nhân vật", () =>
      finding.withComp(compId, (): RigReport => {
        const { comp } = App.project;
        // Undo may have replaced the layer objects in `target`, so they are looked up again by their ids.
        const layers = target.layers.flatMap(({ id }) => App.getLayer(id) ?? []);
        const plan = planning.plan(layers, t, { keepAnchors });
        if (!plan.usable) return { ok: false, plan };
        const kind = skeleton ?? plan.suggest;
        const rigged = applyPlan(plan, kind, t);
        // The project's main composition isn't marked as a character, because it may contain a whole scene.
        if (compLayer || comp.id !== App.project.rootId)
          comp.rig = { skeleton: kind, rootId: rigged.root.id };
        return rigged;
      }),
    );
    Renderer.request();
    return report;
  },

  autoRigComp(compId) {
    return finding.withComp(compId, () => {
      const { comp, layers } = App.project;
      const plan = planning.plan(layers, 0);
      if (!plan.usable || plan.count < MIN_PARTS_UNASKED) return null;
      const rigged = applyPlan(plan, plan.suggest, 0);
      comp.rig = { skeleton: rigged.skeleton, rootId: rigged.root.id };
      return rigged;
    });
  },

  reportText({ plan, skeleton, loose }) {
    const guided = Object.values(plan.parts).filter(({ src }) => src === "guide").length;
    const facts = [
      `Đã rig ${plan.count}/${PARTS.length} bộ phận (${vocabulary.SKELETONS[skeleton]})`,
      guided && `${guided} điểm xoay từ lớp pivot`,
      plan.missing.length && `thiếu: ${plan.missing.join(", ")}`,
      loose.length && `chưa gắn vào nhân vật: ${listOfLayers(visibleFirst(loose), MAX_SHOWN_NAMES)}`,
    ];
    return facts.filter(Boolean).join(" • ");
  },
} satisfies Partial<CharRigApi>;
