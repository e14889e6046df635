/**
 * Whether the value is a picture that is written out as text (a data URL). Documents may come from strangers: any other
 * address would contact a foreign server, and a drawing of shapes (SVG) could contain so many shapes that the page
 * would stay blocked.
 */
export const isPictureAddress = (value: unknown): value is string =>
  typeof value === "string" && /^data:image\/(?!svg)/i.test(value);
