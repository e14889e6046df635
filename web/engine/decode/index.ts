import { VideoDecodeSource, type VideoDecodeSourceApi } from "./api";
import { parse } from "./movie";
import { opening } from "./open";
import { sound } from "./sound";

const members: VideoDecodeSourceApi = { parse, ...opening, ...sound };

Object.assign(VideoDecodeSource, members);
