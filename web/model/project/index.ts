import { Project } from "../project-api";
import { addMedia } from "./add-media";
import { comps } from "./comps";
import { copies } from "./copies";
import { ids } from "./ids";
import { layers } from "./layers";
import { media } from "./media";
import { navigate } from "./navigate";
import { nesting } from "./nesting";
import { timing } from "./timing";

Object.assign(Project, ids, comps, nesting, navigate, media, layers, copies, timing, addMedia);
