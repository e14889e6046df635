/** The type of the application object `App`, through which modules call each other. `app.ts` declares its members. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface AppObject {}
