import { Media, type MediaApi } from "./api";
import { arriving } from "./arrivals";
import { deviceSound } from "./device-sound";
import { importing } from "./import";
import { kinds } from "./kinds";
import { library } from "./library";
import { probe } from "./probe";

const members: MediaApi = {
  items: new Map(),
  _n: 0,
  groupActions: [],
  ...kinds,
  ...library,
  ...probe,
  ...importing,
  ...arriving,
  ...deviceSound,
};

Object.assign(Media, members);
