import { Anim, type AnimApi } from "./api";
import { edits } from "./edits";
import { keys } from "./keys";
import { statics } from "./static";
import { values } from "./value";

const members: AnimApi = { ...statics, ...keys, ...values, ...edits };
Object.assign(Anim, members);
