/** The shapes of the icons on a grid of 24 × 24 units; `App.icon` draws the frame, stroke and colour. */
export const icons: Record<string, string> = {};
