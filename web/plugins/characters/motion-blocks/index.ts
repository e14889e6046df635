/**
 * Lets the user change motions that were applied to a layer, such as walking: their strength in the properties panel,
 * their start on the timeline.
 */
import "./refs";
import "./heirs";
import "./reframed";
import "./returned";
import "./lanes";
import "./sections";
import { plugins } from "../../../core/registry";
import { MotionBlocks, MotionStrength } from "../motion-blocks-api";
import { blocks } from "./blocks";
import { selection } from "./selection";
import { strength } from "./strength";

Object.assign(MotionStrength, strength);
Object.assign(MotionBlocks, blocks, selection);

plugins.add({
  id: "motion-strength",
  name: "Cường độ chuyển động + Khối động tác — v1.17.32",
  description:
    'Thanh Cường độ 0–200 % khi áp chuyển động từ Thư viện + mục "Cường độ chuyển động" trong Thuộc tính của lớp đã áp.',
});
