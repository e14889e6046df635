import type { Layer } from "../../../core/records";
import type { LipSyncApi, MouthShape, MouthShapeMap } from "../lip-sync-api";
import { picturesOf } from "./mouths";
import { distinctNames } from "./names";

interface ShapeNames {
  id: MouthShape;
  label: string;
  /**
   * Patterns that recognise the mouth shape in the name of its picture. `part` matches anywhere in the name, `word`
   * matches a single word.
   */
  part?: RegExp;
  word?: RegExp;
}

const SHAPES: readonly ShapeNames[] = [
  {
    id: "rest",
    label: "Nghỉ / im lặng",
    part: /rest|nghỉ|nghi|im lặng|clos|đóng|dong|idle|neutral|^x$/,
  },
  { id: "mbp", label: "M / B / P (khép môi)", part: /mbp|bmp|ngậm|ngam|khép|khep|mím/, word: /^[mbp]+$/ },
  { id: "a", label: "A (mở to)", part: /open|mở/, word: /^([aăâ]+h?|ai|mo|há|ha)$/ },
  { id: "e", label: "E / I (bè)", word: /^([eêi]+h?|bè)$/ },
  { id: "o", label: "O / U (tròn)", word: /^([oôu]+h?|w|tròn|tron)$/ },
];

const fits = ({ part, word }: ShapeNames, name: string): boolean =>
  Boolean(part?.test(name)) || name.split(" ").some((one) => word?.test(one));

export const shapes = {
  VIS: SHAPES,

  guessMap(layer: Layer | null | undefined): MouthShapeMap {
    const names = distinctNames(picturesOf(layer).map(({ name }) => name));
    const found = Object.fromEntries(
      SHAPES.map((shape) => [shape.id, names.findIndex((name) => fits(shape, name))]),
    ) as MouthShapeMap;
    const indexOr = (index: number, other: number) => (index < 0 ? other : index);
    // Closed lips look alike in silence and in M, B and P, so one picture can serve for both shapes.
    const rest = indexOr(found.rest, indexOr(found.mbp, 0));
    const mbp = indexOr(found.mbp, rest);
    const last = names.findLastIndex((_, i) => i !== rest && i !== mbp);
    const a = indexOr(found.a, indexOr(last, rest));
    return { rest, mbp, a, e: indexOr(found.e, a), o: indexOr(found.o, a) };
  },
} satisfies Partial<LipSyncApi>;
