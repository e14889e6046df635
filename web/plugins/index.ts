/** The features, in load order. One line each. */
export {};
