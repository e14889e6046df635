/** Mouse gestures on clips, tracks and the ruler. */
import "./bar-drag";
import "./marquee";
import "./scrub";
import { Gestures } from "../api";
import { snapTargets } from "../snap";

Gestures.snapTargets = (_tl, excludedIds) => snapTargets(excludedIds);
