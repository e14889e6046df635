/*
 * Gathers the functions of the sibling modules into the shared Shape object, while the bare
 * imports run modules for what they do on loading.
 */
import { Shape, type ShapeApi } from "../shape-layer-api";
import { GFIELDS } from "./accessor";
import { data } from "./data";
import { hitting } from "./draw";
import { edits } from "./edits";
import { evaluation } from "./evaluate";
import { mode } from "./mode";
import { toolStyle } from "./tool-style";
import "./attributes";
import "./type";
import "./section";
import "./widgets";

const members: ShapeApi = { GFIELDS, ...data, ...evaluation, ...hitting, ...edits, ...mode, ...toolStyle };
Object.assign(Shape, members);
