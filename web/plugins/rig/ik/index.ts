import { isVisual } from "../../../model/layer";
/** Inverse kinematics for arms and legs with two segments. */

import { commands, sections, stateModifiers } from "../../../core/registry";
import { frameFollowers } from "../../../layers/drawing/api";
import { commitWorks } from "../../../model/history/api";
import "./ik.css";
import { moved } from "../../../layers/drawing/frame";
import { refs } from "../../../model/refs";
import { leaders } from "../../../tools/edited-layers";
import { IK } from "../ik-api";
import { edits } from "./edits";
import { endRole, segmentRole } from "./role";
import { buildSection } from "./section";
import { bend, repairChains, solving, usesInverseKinematics, wristsNow } from "./solve";
import { keepTargets } from "./target";

Object.assign(IK, solving, edits);

stateModifiers.add({
  id: "ik",
  order: 20,
  run: bend,
  changes: (layer) => (usesInverseKinematics(layer) ? ["rot"] : []),
  label: () => "IK 2 khúc",
});

frameFollowers.add({
  id: "ik",
  order: 45,
  saved: true,
  move({ ik }, { local }) {
    if (ik?.tip) ik.tip = moved(ik.tip, local);
  },
});

commitWorks.add({ id: "ik", order: 96, begin: () => wristsNow(), run: repairChains });

leaders.add({ id: "ik", order: 10, leaderOf: (layer) => IK.redirect(layer) });

refs.add({
  id: "ik",
  visit(layer, ref) {
    const { ik } = layer;
    if (ik) {
      for (const part of ["upper", "end"] as const)
        if (ik[part]) ik[part] = ref("layer", ik[part], "together");
      if (ik.target) ik.target = ref("layer", ik.target);
      if (!ik.upper) delete layer.ik;
    }
    if (layer.ikLower) layer.ikLower = ref("layer", layer.ikLower, "together") ?? undefined;
  },
  nest: keepTargets,
  role: segmentRole,
});
refs.add({ id: "ik-end", visit() {}, role: endRole });

commands.add({
  id: "ik.create",
  menu: ["layer", 67],
  label: "Tạo IK 2 khúc (cánh tay / chân)",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["rig", 40],
  run: () => IK.create(),
});
sections.add({
  id: "ik",
  title: "IK 2 khúc",
  order: 6,
  appliesTo: (layer) => Boolean(layer.ik || layer.ikLower || (layer.parent && isVisual(layer))),
  build: buildSection,
});
