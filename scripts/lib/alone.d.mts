/**
 * Types the file lock for TypeScript callers; `work` may return a value or a promise.
 */
export function acquireLock(file: string): boolean;
export function alone<T>(lock: string, work: () => T | Promise<T>): Promise<T>;
