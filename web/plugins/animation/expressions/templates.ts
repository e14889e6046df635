/** A ready-made expression. `list` is used for properties with several components, `number` for single numbers. */
export interface Template {
  label: string;
  list: string;
  number: string;
}

const withSameText = (label: string, text: string): Template => ({ label, list: text, number: text });

export const TEMPLATES: readonly Template[] = [
  { label: "Lắc nhẹ (wiggle)", list: "wiggle(2, 30)", number: "wiggle(2, 10)" },
  withSameText("Lặp keyframe (loopOut)", 'loopOut("cycle")'),
  withSameText("Lặp qua lại (pingpong)", 'loopOut("pingpong")'),
  {
    label: "Theo sóng sin",
    list: "add(value, [Math.sin(time * 4) * 40, 0])",
    number: "value + Math.sin(time * 4) * 20",
  },
  {
    label: "Chậm dần (ease)",
    list: "ease(time, 0, 2, value, add(value, [200, 0]))",
    number: "ease(time, 0, 2, value, value + 90)",
  },
  {
    label: "Theo biên độ âm thanh",
    list: "a = amplitude();\nmul(value, 1 + a * 0.5)",
    number: "a = amplitude();\nvalue + a * 40",
  },
  {
    label: "Theo lớp khác",
    list: "thisComp.layer(1).transform.position",
    number: "thisComp.layer(1).transform.rotation * 0.5",
  },
  {
    label: "Ngẫu nhiên mỗi khung",
    list: "seedRandom(1);\nadd(value, [random(-20, 20), random(-20, 20)])",
    number: "random(0, 100)",
  },
  { label: "Nhấp nháy", list: "value", number: "Math.floor(time * 6) % 2 ? 100 : 0" },
];
