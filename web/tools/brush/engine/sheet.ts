import { type Bitmap, discard, type Pen, penOf, settle } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import { spares } from "../../../core/spares";
import { TILE_SIDE_PX } from "./paint";

interface Tile {
  x: number;
  y: number;
  canvas: Bitmap;
}

/** Returns the part of a tile that lies inside the box, in whole pixels relative to the tile's corner. */
function partOfTile({ x, y }: Tile, box: Box) {
  const left = Math.max(0, Math.floor(box.x0) - x);
  const top = Math.max(0, Math.floor(box.y0) - y);
  return {
    left,
    top,
    width: Math.min(TILE_SIDE_PX, Math.ceil(box.x1) - x) - left,
    height: Math.min(TILE_SIDE_PX, Math.ceil(box.y1) - y) - top,
  };
}

/**
 * A transparent picture that covers a bitmap. The picture consists of square tiles. A tile is only created when
 * something is drawn on it, because a stroke rarely touches all of a large bitmap.
 *
 * Tiles also make drawing faster. After a canvas was drawn onto another canvas, the browser must copy the first
 * canvas before its next change. Copying a tile takes less time than copying a large canvas.
 *
 * Boxes are in pixels of the bitmap.
 */
export class TiledPicture {
  /** Bounding box of everything that was drawn. */
  box: Box | null = null;
  readonly #tiles = new Map<string, Tile>();

  #tilesIn({ x0, y0, x1, y1 }: Box, make = false): Tile[] {
    const found: Tile[] = [];
    for (let y = TILE_SIDE_PX * Math.floor(y0 / TILE_SIDE_PX); y < y1; y += TILE_SIDE_PX) {
      for (let x = TILE_SIDE_PX * Math.floor(x0 / TILE_SIDE_PX); x < x1; x += TILE_SIDE_PX) {
        const key = `${x} ${y}`;
        const tile =
          this.#tiles.get(key) ?? (make ? { x, y, canvas: spares.lend(TILE_SIDE_PX, TILE_SIDE_PX) } : null);
        if (!tile) continue;
        this.#tiles.set(key, tile);
        found.push(tile);
      }
    }
    return found;
  }

  /**
   * Calls `work` for every tile that touches the box, so that `work` can draw on the tile. The tile's corner is at
   * (x, y).
   */
  draw(box: Box, work: (pen: Pen, x: number, y: number) => void): void {
    this.box = union(this.box, box);
    for (const { canvas, x, y } of this.#tilesIn(box, true)) work(penOf(canvas), x, y);
  }

  /** Saves the present content of the box. Returns a function that restores this content. */
  keep(box: Box): () => void {
    const before = this.box;
    const kept = this.#tilesIn(box, true).map((tile) => {
      const { canvas } = tile;
      tile.canvas = spares.lend(TILE_SIDE_PX, TILE_SIDE_PX);
      penOf(tile.canvas).drawImage(canvas, 0, 0);
      settle(tile.canvas);
      return { tile, canvas };
    });
    return () => {
      for (const { tile, canvas } of kept) {
        spares.giveBack(tile.canvas);
        tile.canvas = canvas;
      }
      this.box = before;
    };
  }

  /**
   * Copies the pixels of a box into an image. The box must have whole coordinates. Returns false if no tile touches
   * it.
   */
  read(box: Box, image: ImageData): boolean {
    const tiles = this.#tilesIn(box);
    const all = new Int32Array(image.data.buffer);
    if (tiles.length) all.fill(0, 0, image.width * (box.y1 - box.y0));
    for (const tile of tiles) {
      const { left, top, width, height } = partOfTile(tile, box);
      const piece = penOf(tile.canvas).getImageData(left, top, width, height);
      const words = new Int32Array(piece.data.buffer);
      const at = (tile.y + top - box.y0) * image.width + tile.x + left - box.x0;
      for (let y = 0; y < height; y++)
        all.set(words.subarray(y * width, (y + 1) * width), at + y * image.width);
      discard(piece);
    }
    return tiles.length > 0;
  }

  /**
   * Draws the pixels of a box with the given context. The box must have whole coordinates. Returns false if no tile
   * touches it.
   */
  copyTo(pen: Pen, box: Box): boolean {
    const tiles = this.#tilesIn(box);
    for (const tile of tiles) {
      const { left, top, width, height } = partOfTile(tile, box);
      const [x, y] = [tile.x + left - box.x0, tile.y + top - box.y0];
      pen.drawImage(tile.canvas, left, top, width, height, x, y, width, height);
    }
    return tiles.length > 0;
  }

  release(): void {
    for (const { canvas } of this.#tiles.values()) spares.giveBack(canvas);
    this.#tiles.clear();
    this.box = null;
  }
}
