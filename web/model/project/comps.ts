import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { adoptComp, defaultComp, layersAside } from "../comp";
import { History } from "../history/api";
import { Inplace } from "../inplace/api";
import { copiesOf } from "../pieces";
import { passRefsOn } from "../refs";
import { Project, type ProjectApi } from "./api";
import { neededByCut } from "./cut-comps";
import { hostedComp } from "./nesting";
import { snapClips } from "./timing";

const IN_USE = "Bố cục đang được dùng trong một lớp, hãy xóa lớp đó trước.";

const whole = (value: number): number => Math.round(value) || 0;

/** Creates, changes and deletes compositions. */
export const comps = {
  defaultComp,
  adoptComp,

  minDuration(comp?: Composition): number {
    const fps = (comp ?? App.project.comp)?.fps ?? 30;
    return Math.max(0.1, 1 / Math.max(1, fps));
  },

  allLayers(): Layer[] {
    return Project.allComps().flatMap((data) => data.layers);
  },

  getCompData(id: string | null | undefined): CompData | null {
    return App.project.comps.get(id ?? "") ?? null;
  },

  allComps: () => Project.storedComps().filter(({ comp }) => !comp.hidden),

  storedComps() {
    const { comps, openId } = App.project;
    const all = [...comps].map(([id, data]) => ({ id, ...data }));
    const rank = ({ id, comp }: { id: string; comp: Composition }) =>
      id === openId ? 0 : comp.hidden ? 2 : 1;
    return all.sort((a, b) => rank(a) - rank(b));
  },

  storedLayers: () => Project.storedComps().flatMap(({ layers }) => layers),

  createComp(options: Partial<Composition> = {}): string {
    const { comps, comp: open } = App.project;
    const { width, height, fps, duration, bg, ownSize } = open;
    const inherited = {
      ...{ width, height, fps, duration, bg, autoFit: open.autoFit === true },
      ...(ownSize && { ownSize }),
    };
    const id = Project.allocCompId();
    const name = options.name || `Bố cục ${Project.allComps().length + 1}`;
    comps.set(id, { comp: { ...Project.defaultComp(), ...inherited, ...options, name, id }, layers: [] });
    App.emit("comps:changed");
    return id;
  },

  removeComp(id: string): boolean {
    const { comps, rootId, openId } = App.project;
    const data = comps.get(id);
    if (!data || id === rootId || id === openId || data.comp === Inplace.dispComp()) return false;
    const users = [
      ...Project.storedLayers().filter((layer) => hostedComp(layer) === id),
      ...layersAside().filter((layer) => layer.data?.compId === id),
    ];
    if (users.length) {
      UI.toast(neededByCut(users, "bố cục") ?? IN_USE, "error");
      return false;
    }
    data.layers.forEach((layer) => {
      Project._pauseLayer(layer);
    });
    comps.delete(id);
    // The composition may have belonged to a deleted part of a cut clip. What followed its layers then follows the copies in
    // another part.
    passRefsOn(copiesOf(data.layers, Project.allLayers()));
    App.emit("comps:changed");
    return true;
  },

  setComp(patch: Partial<Composition>): void {
    const { comp, layers } = App.project;
    const { fps } = comp;
    Object.assign(comp, patch);
    comp.width = Math.max(16, whole(comp.width));
    comp.height = Math.max(16, whole(comp.height));
    comp.fps = util.clamp(whole(comp.fps), 1, 120);
    comp.duration = Math.max(Project.minDuration(comp), comp.duration || 0);
    if ("autoFit" in patch) comp.autoFit = Boolean(patch.autoFit);
    // Round all clips to frames of the new frame rate. Otherwise, a clip that the user moves away would no longer fit
    // back between its neighbours.
    if (comp.fps !== fps) snapClips({ comp, layers });
    App.emit("comp:changed");
    History.announce({ comp: true });
  },
} satisfies Partial<ProjectApi>;
