/**
 * Types the browser search: findBrowser may return undefined, while needBrowser ends the process
 * instead.
 */
export function findBrowsers(): string[];
export function findBrowser(): string | undefined;
export function installDebianPackages(...names: string[]): boolean;
export function needBrowser(): string;
export function needScreen(): void;
