/** Lets the user edit a nested composition while the viewer goes on showing the outer composition. */

import { plugins } from "../../../core/registry";
import { playSteps } from "../../../engine/playback/api";
import { Inplace } from "../../../model/inplace/api";
import { pressSteps, type TimelineView } from "../../../panels/timeline/api";
import { Viewer } from "../../../panels/viewer/api";
import { exportSteps } from "../../../shell/export/api";

/**
 * When the user presses a row of the timeline, opens the row's composition for editing, before the row itself handles
 * the press. A press on a row of the open composition ends the editing of a nested one.
 */
function openPressedComposition({ rows, ruler, corner }: TimelineView, target: Element): void {
  if (![rows, ruler, corner].some((area) => area.contains(target))) return;
  const { iphost, ipchain } = target.closest<HTMLElement>(".tl-row")?.dataset ?? {};
  if (iphost && ipchain) Inplace.enter(iphost, ipchain.split(","));
  else Inplace.exit();
}

pressSteps.add({
  id: "in-place",
  order: 30,
  press(tl, event) {
    openPressedComposition(tl, event.target as Element);
    return false;
  },
});

playSteps.add({
  id: "in-place",
  order: 10,
  run() {
    // Playback ends the editing of a nested composition, but not while the user records a movement by dragging a
    // layer.
    if (!Viewer.toolActive()) Inplace.exit();
  },
});

exportSteps.add({ id: "in-place", order: 10, run: () => void Inplace.exit() });

plugins.add({
  id: "precomp-expand",
  name: "Xổ bố cục con trên timeline",
  description:
    "Nút ▸ trên hàng pre-comp: xổ lớp con ngay trên timeline, chỉnh xương / keyframe lớp con ngay trên khung hình bố cục cha.",
});
