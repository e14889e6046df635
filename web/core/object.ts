/** The application object as features get it; `app.ts` says what it holds. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface AppObject {}
