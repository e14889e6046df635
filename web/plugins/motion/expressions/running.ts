/** Property and layer as one name: for the errors, and to see an expression that asks for itself. */
export const keyOf = (layerId: string, prop: string): string => `${layerId}|${prop}`;

/** The expressions that are being evaluated, the innermost last. */
export const running: string[] = [];

export const isRunning = (layerId: string, prop: string): boolean => running.includes(keyOf(layerId, prop));
