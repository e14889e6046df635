import { App } from "../../../core/app";
import { hitSources, Renderer } from "../../../engine/renderer/api";
import { isInFrame } from "../../../engine/renderer/hit-test";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { timeAround } from "../../../model/project/within";
import { Switch } from "../switch-layer-api";

/**
 * A switch layer shows one of several pictures, which lie on top of each other in a composition of their own (marked by
 * `swOf`). While the user edits these pictures, only the visible one can be clicked.
 *
 * `hit` returns this picture, or null if the click misses it. It returns undefined if no such pictures are being
 * edited.
 */
hitSources.add({
  id: "switch",
  order: 10,
  hit(x, y, t) {
    const { st: editing } = Inplace;
    if (!editing || !Inplace.active() || !App.project.comp.swOf) return undefined;
    const link = Inplace.resolve(editing.hostId, editing.chain)?.links.at(-1);
    const holder = Project.getCompData(link?.compId);
    if (!link || !holder) return undefined;
    const picture = Switch.shownKid(link.layer, timeAround([link.layer], t, holder.comp.fps));
    if (!picture?.visible || picture.locked) return null;
    const { w, h } = Renderer.layerSize(picture, t);
    return w && h && isInFrame(picture, t, x, y) ? picture : null;
  },
});
