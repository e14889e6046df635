import { expect, test } from "vitest";
import type { Layer } from "../../../../core/records";
import { exprPlan } from "./expressions";

const planOf = (prop: string, text: string, parent?: string) =>
  exprPlan({ parent, expr: { [prop]: { on: true, text } } } as unknown as Layer, prop);

test.each<[string, string, string | null, string?]>([
  ["rotation", "value + time * 90", "as it is"],
  ["rotation", "function f(a, b) { return a * b } f(time, 2)", "as it is"],
  ["opacity", '/* parent */ // position\nvalue + "anchor it\'s \\" pos".length', "as it is"],
  ["scale", "thisComp.layer(1).transform.opacity", "as it is"],
  ["pos", "[time, value[1]]", "as it is"],
  ["pos", "[time, value[1]]", "baked", "L1"],
  ["anchor", "value", "baked"],
  ["scale", 'thisComp.layer("a").transform.Position', "baked"],
  ["rotation", "Pos[0]", "baked"],
  ["rotation", "EFFECT ('x')", "baked"],
  ["rotation", "amplitude(1)", "baked"],
  ["rotation", "positive", "baked"],
  ["rotation", " \n ", null],
])("%s with %j comes along %s", (prop, text, how, parent) => {
  const plan = planOf(prop, text, parent);
  expect(plan && (plan.bake ? "baked" : "as it is")).toBe(how);
});
