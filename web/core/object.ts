/** The application object, as features receive it. `app.ts` declares its members. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface AppObject {}
