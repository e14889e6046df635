/*
 * Fills `VideoDecodeSource` with its opening and sound members when imported.
 */
import { VideoDecodeSource, type VideoDecodeSourceApi } from "./api";
import { opening } from "./open";
import { sound } from "./sound";

const members: VideoDecodeSourceApi = { ...opening, ...sound };

Object.assign(VideoDecodeSource, members);
