import { addMedia } from "./add-media";
import { Project, type ProjectApi } from "./api";
import { importing } from "./arrivals";
import { companions } from "./companions";
import { comps } from "./comps";
import { copies } from "./copies";
import { format } from "./format";
import { ids } from "./ids";
import { layers } from "./layers";
import { media } from "./media";
import { navigate } from "./navigate";
import { nesting } from "./nesting";
import { parenting } from "./parenting";
import { precomposing } from "./precompose";
import { splitting } from "./split";
import { timing } from "./timing";
import "./regrow";

const members: ProjectApi = {
  ...ids,
  ...comps,
  ...nesting,
  ...navigate,
  ...media,
  ...layers,
  ...copies,
  ...importing,
  ...splitting,
  ...timing,
  ...addMedia,
  ...parenting,
  ...companions,
  ...precomposing,
  ...format,
};
Object.assign(Project, members);
