/*
 * Fills the shared `FrameStep` object from five modules; the type leaves out the sound members,
 * which aren't set here.
 */
import type { SoundStepApi } from "../../sound/api";
import { FrameStep, type FrameStepApi } from "./api";
import { limits } from "./limits";
import { pool } from "./pool";
import { prepare } from "./prepare";
import { ready } from "./ready";
import { seek } from "./seek";

const members: Omit<FrameStepApi, keyof SoundStepApi> = { ...limits, ...ready, ...pool, ...seek, ...prepare };

Object.assign(FrameStep, members);
