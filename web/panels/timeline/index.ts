/*
 * Registers the timeline panel, whose instances are keyed by composition id, and loads the modules
 * that add its gestures, keys and other parts when imported.
 */
import { panels } from "../../core/registry";
import { Project } from "../../model/project/api";
import "./arrivals";
import "./focus";
import "./gestures";
import "./keys";
import "./drops";
import "./snap-state";
import "./rows/cells";
import "./rows/nested";
import { createTimeline } from "./instance";
import { activeComp } from "./timeline";
import "./timeline.css";
import "./rows/rows.css";

panels.add({
  id: "timeline",
  title: "Timeline",
  dock: "bottom",
  order: 10,
  multi: true,
  defaultKey: activeComp,
  // A key without composition data counts as no longer alive.
  alive: (key) => Boolean(Project.getCompData(key)),
  instanceTitle: (key) => Project.getCompData(key)?.comp.name ?? key,
  create: (body, _, instance) => createTimeline(body, instance),
});
