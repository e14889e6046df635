/**
 * Restores the alpha of painted pixels (alpha lock). Empty pixels stay empty. Pixels that became transparent get
 * their old colour back.
 */
export function keepAlpha(now: Uint8ClampedArray, before: Uint8ClampedArray): void {
  for (let i = 3; i < now.length; i += 4) {
    const alpha = before[i]!;
    if (alpha === 0) now[i - 3] = now[i - 2] = now[i - 1] = 0;
    else if (now[i] === 0) {
      now[i - 3] = before[i - 3]!;
      now[i - 2] = before[i - 2]!;
      now[i - 1] = before[i - 1]!;
    }
    now[i] = alpha;
  }
}
