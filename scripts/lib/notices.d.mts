/**
 * Types the licence text, which is returned directly and not as a promise.
 */
export function notices(): string;
