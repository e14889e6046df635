/*
 * Fills the shared `VideoReverse` object in place, because the modules that supply its functions
 * already refer to it.
 */
import { VideoReverse, type VideoReverseApi } from "./api";
import { caches } from "./caches";
import { captures } from "./capture";
import { pictures } from "./pictures";
import { preparation } from "./prepare";

const members: VideoReverseApi = {
  caches: new Map(),
  maxW: 1920,
  ...caches,
  ...captures,
  ...pictures,
  ...preparation,
};

Object.assign(VideoReverse, members);
