import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Inplace } from "../../inplace/api";
import {
  documentSections,
  Project,
  type ProjectApi,
  type ProjectJSON,
  type SavedComp,
  type SavedLayer,
} from "../api";
import { compsInReach } from "../nesting";
import { withAside } from "./aside";

/** The composition as files hold it. */
export function savedComp({ comp, layers }: CompData): SavedComp {
  const { aside, ...settings } = comp;
  const saved = layers.map((layer) => Project._ser(layer));
  return { comp: util.clone(settings), layers: withAside(saved, aside) };
}

/** A section that fails must not keep the user from saving the rest. */
function savedSections(): Record<string, unknown> {
  const saved: Record<string, unknown> = {};
  documentSections.each((section) => {
    const value = section.save();
    if (value !== undefined) saved[section.id] = value;
  });
  return saved;
}

/** The keys stand in the order in which every reader so far has met them. */
function written(): ProjectJSON {
  const { rootId, nextLayerId, nextCompId, nav } = App.project;
  const root = savedComp(Project.getCompData(rootId) as CompData);
  const kept = compsInReach();
  return {
    format: "Selvaro",
    version: 3,
    savedAt: new Date().toISOString(),
    comp: root.comp,
    media: App.Media.toJSON(),
    nextLayerId,
    nextCompId,
    rootId,
    layers: root.layers,
    ...savedSections(),
    comps: Project.allComps()
      .filter(({ id }) => id !== rootId && kept.has(id))
      .map(savedComp),
    openPath: [...nav],
  };
}

export const saving = {
  _ser(layer: Layer): SavedLayer {
    const settled = layer.rt?.settled ?? layer;
    const { rt: _, ...record } = settled;
    const serialize = App.layerType(layer)?.serialize;
    const saved = util.clone({ ...record, data: serialize ? {} : (record.data ?? {}) });
    if (serialize) saved.data = serialize(settled);
    return saved;
  },

  toJSON: (): ProjectJSON => Inplace.asHost(written),
} satisfies Partial<ProjectApi>;
