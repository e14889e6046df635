/*
 * Tests how the choice of graphics switches carries over from one start of the program to the
 * next. Each simulated start builds a new `Graphics` on the same temporary folder, so only the
 * stored file links the starts. Every test gets a fresh folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { Graphics } from "./graphics";
import type { Pipe } from "./pipe";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kivrel-graphics-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const machine = (glRenderer: string, deviceId = 1, driverVersion = "1") => ({
  gpu: {
    devices: [{ vendorId: 1, deviceId, driverVersion, deviceString: "" }],
    auxAttributes: { glRenderer },
  },
});
const REAL = machine("ANGLE (Intel, Intel(R) UHD Graphics 620 Direct3D11)");
const IMITATED = machine("ANGLE (Mesa, llvmpipe (LLVM 15.0.6 256 bits), OpenGL 4.5)");

/**
 * Simulates a start of the program on the machine that `info` describes. Returns one value for each started browser:
 * whether it was told to draw on the graphics card.
 */
async function start(info: unknown): Promise<boolean[]> {
  const graphics = new Graphics(folder);
  const pipe = { send: async () => info } as unknown as Pipe;
  const starts = [graphics.switches.length > 0];
  // Each false answer means another browser start, whose switches are recorded before the next
  // check. An emulated card gives [true, false]: the first check stores the finding, the second
  // accepts the start without switches.
  while (!(await graphics.checkSwitches(pipe))) starts.push(graphics.switches.length > 0);
  return starts;
}

it("draws on a graphics card at every start", async () => {
  expect([await start(REAL), await start(REAL)]).toEqual([[true], [true]]);
});

it("starts anew without a card to draw on, and remembers that", async () => {
  expect([await start(IMITATED), await start(IMITATED), await start(IMITATED)]).toEqual([
    [true, false],
    [false],
    [false],
  ]);
});

it.each([
  ["a new card", machine("llvmpipe", 2)],
  ["a new driver", machine("llvmpipe", 1, "2")],
  ["a card that is in use after all", REAL],
])("tries the card again after %s", async (_, changed) => {
  for (let i = 0; i < 2; i++) await start(IMITATED);
  // The changed machine still starts without switches, because the change is noticed only after
  // the browser runs. It clears the finding, so the next start uses the card.
  expect([await start(changed), await start(REAL)]).toEqual([[false], [true]]);
});

it("stays with the plain drawing while the browser tells nothing", async () => {
  await start(IMITATED);
  // The second start shows that the first left the finding in place.
  expect([await start(machine("Disabled")), await start(machine("Disabled"))]).toEqual([[false], [false]]);
});
