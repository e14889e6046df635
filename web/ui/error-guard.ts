/** The bar that appears when an error escapes every handler. */
export {};
