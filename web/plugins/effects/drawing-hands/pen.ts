/*
 * Builds the shapes of a pen from its measurements and colours. Points are given along and across
 * the pen's axis, with the tip at 0, and the outline helpers turn them into the slanted picture.
 * The shapes are painted in array order, so each later one covers those before it, and the
 * highlight comes last.
 */
import type { HandPart } from "../drawing-hands-api";
import type { Pen } from "./looks";
import { type PenPoint, pathCommand, polygon } from "./outline";
import { area, line, linear } from "./paint";

const box = (from: number, until: number, half: number): string =>
  polygon([
    [from, -half],
    [until, -half],
    [until, half],
    [from, half],
  ]);

/**
 * With length 236, width 15, a cap length of 16 and a taper of 0.7, the cap narrows from 7.5 to
 * 5.25 on each side of the axis and ends at 252. The last 4 units are rounded.
 */
function capOutline({ length, width, cap }: Pen): string {
  const end = length + cap.length;
  const half = (width / 2) * cap.taper;
  return [
    pathCommand("M", [length, -width / 2]),
    pathCommand("L", [end - 4, -half]),
    pathCommand("Q", [end, -half], [end, 0]),
    pathCommand("Q", [end, half], [end - 4, half]),
    pathCommand("L", [length, width / 2]),
    "Z",
  ].join("");
}

/** Returns the metal clip with which a pen is fastened to a pocket. It is drawn on the side away from the hand. */
function pocketClip({ length, width }: Pen): HandPart {
  // Negative values lie on the side away from the hand. For a width of 15 the clip reaches from
  // -11 to -7, overlapping the body by 0.5 so that no gap shows.
  const [outer, inner] = [-width / 2 - 3.5, -width / 2 + 0.5];
  const corners: PenPoint[] = [
    [length - 72, outer],
    [length + 8, outer],
    [length + 8, inner],
    [length - 68, inner],
  ];
  return area(polygon(corners), linear([0, outer], [0, inner], [0, "#f7f7f7"], [1, "#8a8a8a"]), "#555", 0.8);
}

export function penParts(pen: Pen): HandPart[] {
  const { width, length, nib, cap, body, grip, lead } = pen;
  const half = width / 2;
  /** Gradient across the pen, which makes it look round. */
  const across = (...stops: [number, string][]) => linear([0, -half], [0, half], ...stops);
  const [middle, light, dark] = body;
  const parts = [
    area(
      box(nib.length, length, half),
      across([0, dark], [0.28, middle], [0.45, light], [1, dark]),
      pen.line,
      1.4,
    ),
  ];
  // The grip is half a unit wider than the body on each side, so it covers the body's edges. It
  // must come after the body in the list.
  if (grip) {
    const shades = across([0, grip[1]], [0.35, grip[0]], [1, grip[1]]);
    parts.push(area(box(nib.length, nib.length + 60, half + 0.5), shades, pen.line, 1.2));
  }
  const metal = across([0, "#7a7a7a"], [0.35, "#f2f2f2"], [1, "#6b6b6b"]);
  parts.push(
    area(box(length - 30, length - 18, half + 1), metal, pen.line, 1),
    area(
      capOutline(pen),
      across([0, cap.colors[1]], [0.35, cap.colors[0]], [1, cap.colors[1]]),
      pen.line,
      1.2,
    ),
  );
  if (pen.clip) parts.push(pocketClip(pen));
  const cone: PenPoint[] = [
    [0.5, -nib.width / 2],
    [nib.length, -half],
    [nib.length, half],
    [0.5, nib.width / 2],
  ];
  const shades = across([0, nib.colors[1]], [0.4, nib.colors[0]], [1, nib.colors[1]]);
  parts.push(area(polygon(cone), shades, pen.line, 1));
  if (lead) {
    // The triangle starts exactly at the origin, where the pen writes, and covers the front of the
    // cone. A nib length of 34 and a width of 15 make it 11.9 long and 4.8 wide.
    const point: PenPoint[] = [
      [0, 0],
      [0.35 * nib.length, -0.16 * width],
      [0.35 * nib.length, 0.16 * width],
    ];
    parts.push(area(polygon(point), lead));
  }
  const shine =
    pathCommand("M", [nib.length + 4, -0.28 * width]) + pathCommand("L", [length - 4, -0.28 * width]);
  return [...parts, line(shine, "rgba(255,255,255,0.55)", 2)];
}
