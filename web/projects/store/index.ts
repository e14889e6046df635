/** The project library: stores every project of the user, and saves after each change. */
import type { ProjectsApi } from "../../core/ports";
import { Projects } from "./api";
import { browser } from "./browser";
import { copyingAll } from "./copying";
import { exchanging } from "./exchange";
import { lastFiles } from "./last-file";
import { managing } from "./manage";
import { media } from "./media";
import { migrating } from "./migrate";
import { reading } from "./package";
import { replacing } from "./replacing";
import { saving } from "./save";
import { thumb } from "./thumb";
import "./autosave";
import "./copying-notice";
import "./room";
import "./vanished";

type Home = "showHome" | "hideHome" | "homeOpen" | "refresh" | "back";

const members: Omit<ProjectsApi, Home> = {
  current: null,
  _warned: false,
  thumb,
  ...browser,
  ...reading,
  ...saving,
  ...exchanging,
  ...lastFiles,
  ...copyingAll,
  ...replacing,
  ...managing,
  ...media,
  ...migrating,
};
Object.assign(Projects, members);
