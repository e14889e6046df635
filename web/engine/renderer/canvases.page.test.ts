/*
 * Checks the pool of offscreen canvases: who gets a canvas, when it comes back and how its size
 * changes. Contexts are compared by identity, so a canvas counts as reused only if the very same
 * context is returned.
 */
import { expect, test, vi } from "vitest";
import { Renderer } from "./api";
import "./test-kit";

const size = ({ canvas }: CanvasRenderingContext2D) => [canvas.width, canvas.height];

test("no two borrowers share a canvas, and all go back, also after a failure", () => {
  const outer = Renderer.borrowing(() => {
    const first = Renderer.canvas(30, 20);
    first.fillRect(0, 0, 30, 20);
    expect(() =>
      Renderer.borrowing(() => {
        expect(Renderer.canvas(30, 20)).not.toBe(first);
        throw new Error("broken");
      }),
    ).toThrow("broken");
    return first;
  });
  // The failed and the outer drawing have left two canvases of this size in the pool, so both
  // requests below need no new element.
  const create = vi.spyOn(document, "createElement");
  Renderer.borrowing(() => {
    const again = [Renderer.canvas(30, 20), Renderer.canvas(30, 20)];
    expect(again).toContain(outer);
    expect(outer.getImageData(5, 5, 1, 1).data[3]).toBe(0);
  });
  expect(create).not.toHaveBeenCalled();
  create.mockRestore();
});

test("one that is taken outside of drawing goes back by itself", async () => {
  const first = Renderer.canvas(33, 22);
  expect(Renderer.canvas(33, 22)).not.toBe(first);
  // The microtask queued by the first request runs before the test continues.
  await Promise.resolve();
  expect(Renderer.canvas(33, 22)).toBe(first);
});

test("canvases that may be larger serve a growing size, and grow again after the memory was freed", () => {
  const lend = (w: number, h: number) => Renderer.borrowing(() => Renderer.canvas(w, h, { larger: true }));
  const first = lend(500, 300);
  expect([lend(510, 10), lend(300, 310)]).toEqual([first, first]);
  Renderer.release();
  expect(size(first)).toEqual([1, 1]);
  expect(lend(500, 300)).toBe(first);
  // 500 and 300 are both rounded up to a multiple of 256, here 512.
  expect(size(first)).toEqual([512, 512]);
});
