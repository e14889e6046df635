import type { Layer } from "../../../core/records";
import type { LipSyncApi, MouthShape, MouthShapeMap } from "../lip-sync-api";
import { picturesOf } from "./mouths";

const SHAPES: readonly { id: MouthShape; label: string; names: RegExp }[] = [
  { id: "rest", label: "Nghỉ / im lặng", names: /rest|nghỉ|nghi|clos|đóng|dong|idle|neutral|^x$/ },
  { id: "mbp", label: "M / B / P (khép môi)", names: /^m$|mbp|bmp|ngậm|ngam|^m[\s_-]/ },
  { id: "a", label: "A (mở to)", names: /^ai?$|^a[\s_-]|open|mở|\bmo\b/ },
  { id: "e", label: "E / I (bè)", names: /^(e|i|ee|ei)$|^[ei][\s_-]/ },
  { id: "o", label: "O / U (tròn)", names: /^(o|u|oo|w|ou)$|^[ou][\s_-]/ },
];

export const shapes = {
  VIS: SHAPES,

  guessMap(layer: Layer | null | undefined): MouthShapeMap {
    // Systems write accents in two ways.
    const names = picturesOf(layer).map(({ name }) => name.normalize("NFC").trim().toLowerCase());
    const found = Object.fromEntries(
      SHAPES.map((shape) => [shape.id, names.findIndex((name) => shape.names.test(name))]),
    ) as MouthShapeMap;
    const or = (index: number, other: number) => (index < 0 ? other : index);
    const rest = or(found.rest, 0);
    const a = or(found.a, Math.max(0, names.length - 1));
    return { rest, mbp: or(found.mbp, rest), a, e: or(found.e, a), o: or(found.o, a) };
  },
} satisfies Partial<LipSyncApi>;
