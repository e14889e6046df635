/** The panels, in load order. */
export {};
