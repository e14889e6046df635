/**
 * Restores the alpha of painted pixels (alpha lock). Empty pixels stay empty. Pixels that became transparent get
 * their old colour back.
 */
export function keepAlpha(painted: Uint8ClampedArray, before: Uint8ClampedArray): void {
  for (let i = 3; i < painted.length; i += 4) {
    const alpha = before[i]!;
    if (alpha === 0) painted[i - 3] = painted[i - 2] = painted[i - 1] = 0;
    else if (painted[i] === 0) {
      painted[i - 3] = before[i - 3]!;
      painted[i - 2] = before[i - 2]!;
      painted[i - 1] = before[i - 1]!;
    }
    painted[i] = alpha;
  }
}
