/**
 * The running instance's answer. "busy" means that an instance exists but can't accept the files, for example because
 * it is closing.
 */
export type Answer = "taken" | "busy" | "nobody";

export function dataFolder(): string;
export function instanceAddress(folder: string): string;
export function sendFiles(address: string, files: readonly string[]): Promise<Answer>;
