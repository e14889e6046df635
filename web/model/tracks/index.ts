import { Tracks, type TracksApi } from "./api";
import { labels } from "./labels";
import { links } from "./links";
import { names } from "./names";
import { place } from "./place";
import { rows } from "./rows";
import { rules } from "./rules";

const members: TracksApi = { ...rows, ...links, ...place, ...rules, ...names, ...labels };
Object.assign(Tracks, members);
