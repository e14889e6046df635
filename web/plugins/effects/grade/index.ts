/*
 * Puts the colour correction together: it merges the method groups of its modules into the shared
 * objects `Color` and `AdjLayer`, then adds two plugin entries. The imports without names are
 * there for their side effects, such as registering a layer type.
 */
import { plugins } from "../../../core/registry";
import type { ColorApi } from "../grade-api";
import { AdjLayer, Color } from "../grade-api";
import { afterEffects } from "./after-effects";
import { applying } from "./apply";
import { adjusting } from "./drawing";
import { layerGrades } from "./layer";
import { scopes } from "./scope";
import "./attributes";
import "./layer-type";
import "./sections";

/**
 * The type annotation makes the compiler check that the four groups together cover all of
 * `ColorApi`.
 */
const members: ColorApi = { ...layerGrades, ...applying, ...adjusting, ...afterEffects };
Object.assign(Color, members);
Object.assign(AdjLayer, scopes);

plugins.add({
  id: "color-correct",
  name: "Chỉnh màu",
  description:
    "Độ sáng, tương phản, phơi sáng, bão hòa, đổi tông, nhiệt độ màu, tint + lớp chỉnh màu (Adjustment Layer).",
});
plugins.add({
  id: "adjustment-layer",
  name: "Lớp điều chỉnh",
  description:
    "Áp hiệu ứng lên mọi lớp bên dưới hoặc chỉ các lớp đã chọn (như Adjustment Layer của After Effects).",
});
