/*
 * Completes the shared `Engine` object when imported: initial values and the methods of five
 * modules are copied onto it. Watching the page comes last, when these members are in place.
 */
import { Engine, type EngineApi } from "./api";
import { audio, watchPage } from "./audio";
import { gains } from "./gains";
import { sync } from "./sync";
import { transport } from "./transport";
import { walk } from "./walk";

const members: Omit<EngineApi, "ctx"> = {
  canvas: document.createElement("canvas"),
  playing: false,
  loop: false,
  exporting: false,
  isAlwaysBrief: false,
  rate: 1,
  _scale: 1,
  _dirty: true,
  isWhole: false,
  _wall0: 0,
  _t0: 0,
  _started: false,
  _unlocked: false,
  ...transport,
  ...walk,
  ...sync,
  ...audio,
  ...gains,
};

Object.assign(Engine, members);
watchPage();
