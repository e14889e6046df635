/** The exporters, in load order. */
export {};
