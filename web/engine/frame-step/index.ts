/*
 * Joins the parts, which call each other through the shared `FrameStep`.
 */
import { FrameStep, type PictureStepApi } from "./api";
import { limits } from "./limits";
import { pool } from "./pool";
import { prepare } from "./prepare";
import { ready } from "./ready";
import { seek } from "./seek";

const members: PictureStepApi = { ...limits, ...ready, ...pool, ...seek, ...prepare };

// Fills the object in place, because other modules already hold it.
Object.assign(FrameStep, members);
