import type { HandPart } from "../drawing-hands-api";
import type { HandLook, Skin } from "./looks";
import { closedCurve, finger, openCurve, type PenPoint } from "./outline";
import { area, line, linear, radial } from "./paint";
import { penParts } from "./pen";

const CLEAR_BLACK = "rgba(0,0,0,0)";
const CLEAR_WHITE = "rgba(255,255,255,0)";

const shadow = (): HandPart =>
  area(
    // biome-ignore format: points read better in a row
    closedCurve([[40, 30], [140, 10], [240, 40], [270, 180], [300, 460], [150, 480], [110, 260], [60, 110]]),
    radial([175, 170], 240, [0, "rgba(0,0,0,0.22)"], [0.55, "rgba(0,0,0,0.09)"], [1, CLEAR_BLACK]),
  );

/** Returns the three fingers below the pen, beginning with the little finger. */
function lowerFingers({ light, middle, dark, line: outline }: Skin): HandPart[] {
  const tube = (joints: PenPoint[], widths: number[], lineWidth: number) => {
    const { d, left, right } = finger(joints, widths);
    const shades: [number, string][] = [
      [0, dark],
      [0.28, middle],
      [0.55, light],
      [0.85, middle],
      [1, dark],
    ];
    return area(d, linear(left[1]!, right[1]!, ...shades), outline, lineWidth);
  };
  const crease = (...points: PenPoint[]) => line(openCurve(points), outline, 1.2, 0.45);
  // biome-ignore format: points read better in a row
  return [
    tube([[196, 70], [160, 82], [130, 76], [116, 62]], [26, 24, 22, 20], 1.5),
    tube([[180, 46], [140, 56], [110, 50], [96, 36]], [30, 28, 25, 22], 1.5),
    crease([118, 44], [114, 54], [116, 62]),
    tube([[160, 26], [118, 28], [82, 22], [52, 14]], [32, 30, 27, 23], 1.6),
    crease([86, 12], [84, 22], [86, 32]),
  ];
}

// biome-ignore format: points read better in a row
const BACK_OF_HAND = closedCurve([
  [128, 18], [146, 6], [166, 2], [190, 10], [212, 26], [226, 52], [230, 96], [226, 136], [222, 180],
  [228, 240], [246, 330], [130, 340], [138, 250], [140, 190], [130, 150], [120, 116], [116, 80], [118, 44],
]);

/** Returns the thumb and the index finger, which hold the pen. */
function holdingFingers({ light, middle, dark, line: outline }: Skin): HandPart[] {
  // biome-ignore format: points read better in a row
  const thumb = finger([[150, 136], [118, 104], [98, 70], [84, 42], [74, 20]], [52, 46, 39, 33, 28]);
  // biome-ignore format: points read better in a row
  const index = finger([[160, 30], [132, 12], [104, -6], [78, -10], [54, -6]], [36, 34, 30, 27, 23]);
  const thumbShades: [number, string][] = [
    [0, dark],
    [0.3, middle],
    [0.62, light],
    [1, middle],
  ];
  const indexShades: [number, string][] = [
    [0, dark],
    [0.22, middle],
    [0.5, light],
    [0.85, middle],
    [1, dark],
  ];
  return [
    area(thumb.d, linear(thumb.right[2]!, thumb.left[2]!, ...thumbShades), outline, 1.8),
    area(index.d, linear(index.left[2]!, index.right[2]!, ...indexShades), outline, 1.8),
  ];
}

/** Returns half-transparent shapes that look like light from above, with highlights on the knuckles. */
function light(): HandPart[] {
  const warmth = linear(
    [0, 0],
    [0, 300],
    [0, "rgba(255,255,255,0.16)"],
    [0.45, CLEAR_WHITE],
    [0.6, "rgba(90,40,20,0.10)"],
    [1, "rgba(90,40,20,0.05)"],
  );
  // biome-ignore format: points read better in a row
  const knuckles = [[152, 12, 15], [178, 10, 14], [202, 24, 13], [220, 46, 11]] as const;
  return [
    area(BACK_OF_HAND, warmth),
    area(BACK_OF_HAND, radial([176, 50], 80, [0, "rgba(255,255,255,0.30)"], [1, CLEAR_WHITE])),
    ...knuckles.map(([along, across, r]) =>
      area(
        // biome-ignore format: points read better in a row
        closedCurve([[along - r, across + 2], [along, across - 0.5 * r], [along + r, across + 2], [along, across + 0.7 * r]]),
        radial([along, across + 2], r, [0, "rgba(255,255,255,0.32)"], [1, CLEAR_WHITE]),
      ),
    ),
  ];
}

/**
 * Length of the drawn arm below the hand. It is long enough to reach the picture's lower edge even for a small hand
 * at the top.
 */
const ARM_LENGTH = 4000;

function sleeveParts({ sleeve, seam, button }: HandLook): HandPart[] {
  const [bright, middle, dark] = sleeve;
  const shades = linear([90, 0], [320, 0], [0, dark], [0.4, bright], [0.7, middle], [1, dark]);
  // biome-ignore format: points read better in a row
  const parts = [
    area(
      closedCurve([[104, 286], [180, 262], [262, 276], [300, 340], [330, 800], [360, ARM_LENGTH], [40, ARM_LENGTH], [70, 820], [80, 400]]),
      shades, seam, 2,
    ),
    line(openCurve([[108, 300], [180, 278], [262, 292], [296, 340]]), seam, 2.2, 0.75),
    line(openCurve([[140, 350], [150, 430], [146, 520]]), seam, 1.6, 0.4),
    line(openCurve([[236, 340], [252, 420], [270, 500]]), seam, 1.6, 0.4),
  ];
  if (!button) return parts;
  // biome-ignore format: points read better in a row
  const round = closedCurve([[214, 312], [224, 308], [228, 318], [218, 322]]);
  return [...parts, area(round, radial([221, 315], 6, [0, "#ffffff"], [1, button]), seam, 1)];
}

/** Returns fingernails and the folds at the joints of the fingers that hold the pen. */
function details({ middle, line: outline, nail }: Skin): HandPart[] {
  // biome-ignore format: points read better in a row
  return [
    area(
      closedCurve([[70, 12], [82, 8], [90, 16], [88, 28], [76, 30]]),
      linear([70, 10], [90, 30], [0, "#ffffff"], [0.3, nail], [1, middle]), outline, 1.1, 0.95,
    ),
    line(openCurve([[94, 60], [102, 54], [110, 54]]), outline, 1.4, 0.55),
    area(
      closedCurve([[50, -12], [63, -15], [70, -7], [64, 1], [50, 0]]),
      linear([48, -14], [70, 2], [0, "#ffffff"], [0.35, nail], [1, middle]), outline, 1.1, 0.95,
    ),
    line(openCurve([[106, -20], [110, -8], [108, 6]]), outline, 1.4, 0.5),
    line(openCurve([[82, -22], [84, -12], [82, -1]]), outline, 1.2, 0.45),
  ];
}

/** Returns all shapes of a hand's picture, the lowest first. */
export function handParts(look: HandLook): HandPart[] {
  const { skin, pen } = look;
  const { light: bright, middle, dark } = skin;
  const back = linear([120, 0], [236, 0], [0, middle], [0.3, bright], [0.62, middle], [1, dark]);
  // biome-ignore format: points read better in a row
  return [
    shadow(),
    ...lowerFingers(skin),
    ...penParts(pen),
    area(BACK_OF_HAND, back, skin.line, 2),
    line(openCurve([[178, 214], [184, 252], [186, 290]]), dark, 2, 0.3),
    ...holdingFingers(skin),
    // Paint the back of the hand again, to cover the outlines where the fingers join the hand.
    area(BACK_OF_HAND, back),
    ...light(),
    line(openCurve([[156, 30], [166, 80], [176, 140]]), dark, 2.4, 0.3),
    line(openCurve([[182, 28], [190, 80], [194, 140]]), dark, 2.2, 0.28),
    line(openCurve([[204, 40], [210, 84], [208, 130]]), dark, 2, 0.22),
    line(openCurve([[122, 92], [132, 104], [146, 110]]), skin.line, 1.3, 0.35),
    ...sleeveParts(look),
    ...details(skin),
  ];
}
