/** The layer types, in load order. */
export {};
