import url from "./media/picture.png?url";

/** A picture from another server. It marks every canvas that it is drawn into. */
export async function foreignPicture(): Promise<HTMLImageElement> {
  const image = new Image();
  const host = location.hostname === "localhost" ? "127.0.0.1" : "localhost";
  image.src = url.replace(/^(https?:..)?[^/]*/, `http://${host}:${location.port}`);
  await image.decode();
  return image;
}
