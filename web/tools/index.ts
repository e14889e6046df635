/** The tools, in load order. */
export {};
