/*
 * Installs the functions for mixing, encoding and writing sound on the shared objects FrameStep,
 * ExportSound and MovPcm, so a plain import of this folder makes them available to callers of
 * those objects.
 */
import { FrameStep } from "../../engine/frame-step/api";
import { ExportSound, type ExportSoundApi } from "../video/api";
import { MovPcm, type SoundStepApi } from "./api";
import { aacConfig } from "./asc";
import { encoderChoice } from "./encoders";
import { mixing } from "./mix";
import { mov } from "./mov";
import { soundtracks } from "./soundtrack";
import { sources } from "./sources";

const steps: SoundStepApi = { ...sources, ...mixing, ...aacConfig };
const sound: ExportSoundApi = { ...encoderChoice, ...soundtracks };

Object.assign(FrameStep, steps);
Object.assign(ExportSound, sound);
Object.assign(MovPcm, mov);
