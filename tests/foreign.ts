import url from "./media/picture.png?url";

/**
 * Returns a picture from another origin. Browsers forbid reading the pixels of every canvas into which such a picture
 * was drawn.
 */
export async function foreignPicture(): Promise<HTMLImageElement> {
  const image = new Image();
  const host = location.hostname === "localhost" ? "127.0.0.1" : "localhost";
  image.src = url.replace(/^(https?:..)?[^/]*/, `http://${host}:${location.port}`);
  await image.decode();
  return image;
}
