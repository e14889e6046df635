/** The built-in brush presets. */
import { App } from "../../../core/app";
import type { BrushParams } from "../../../tools/brush/api";

type Row = [id: string, name: string, order: number, params: Partial<BrushParams>];

const BRUSHES: Row[] = [
  [
    "but-chi",
    "Bút chì",
    10,
    {
      size: 7,
      opacity: 72,
      flow: 70,
      hardness: 70,
      spacing: 7,
      grain: 70,
      grainScale: 1,
      jitterSize: 14,
      jitterAngle: 12,
      scatter: 4,
      taperIn: 8,
      taperOut: 18,
      smooth: 10,
    },
  ],
  ["but-muc", "Bút mực", 20, { size: 8, spacing: 4, taperIn: 20, taperOut: 40, velocity: 30, smooth: 35 }],
  [
    "but-long",
    "Bút lông",
    30,
    {
      size: 24,
      opacity: 95,
      flow: 85,
      hardness: 55,
      spacing: 5,
      roundness: 52,
      angle: 28,
      followDir: true,
      jitterSize: 6,
      taperIn: 45,
      taperOut: 100,
      velocity: 15,
      smooth: 45,
    },
  ],
  [
    "phun-mem",
    "Phun mềm (Airbrush)",
    39,
    { size: 90, flow: 7, hardness: 0, spacing: 4, smooth: 12, pressureFlow: 85, pressureSize: 30 },
  ],
  [
    "phun-son",
    "Phun sơn",
    40,
    {
      size: 40,
      flow: 12,
      hardness: 0,
      spacing: 3,
      scatter: 20,
      jitterSize: 45,
      grain: 60,
      grainScale: 1,
      smooth: 5,
    },
  ],
  ["co-vien", "Cọ viền hoạt hình", 50, { size: 9, spacing: 3, taperIn: 26, taperOut: 36, smooth: 72 }],
  ["tay-mem", "Tẩy mềm", 60, { size: 40, hardness: 15, smooth: 10, blend: "erase" }],
  [
    "phat-sang",
    "Phát sáng",
    160,
    { size: 60, flow: 30, hardness: 0, spacing: 5, core: 100, blend: "add", smooth: 25 },
  ],
  [
    "quang-sang-mem",
    "Quầng sáng mềm",
    320,
    { size: 220, opacity: 30, flow: 60, hardness: 0, spacing: 10, blend: "screen", smooth: 40 },
  ],
  [
    "tia-lap-lanh",
    "Tia lấp lánh",
    170,
    {
      size: 14,
      hardness: 30,
      spacing: 140,
      scatter: 220,
      jitterSize: 80,
      core: 80,
      blend: "add",
      smooth: 10,
    },
  ],
  [
    "vet-sang",
    "Vệt sáng",
    180,
    { size: 18, hardness: 20, spacing: 4, core: 70, taperIn: 120, taperOut: 260, blend: "add", smooth: 50 },
  ],
];

for (const [id, name, order, params] of BRUSHES) App.registerBrush({ id, name, order, params });
