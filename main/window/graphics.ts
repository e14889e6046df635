import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { IMITATED_CARD } from "../../web/core/imitated-card";
import { readRecord, writeRecord } from "../settings";
import type { Pipe } from "./pipe";

/**
 * Switches that make the browser draw on the graphics card even if it distrusts the card's driver. On a machine
 * without a card they make the browser emulate one, which plays videos at a tenth of the frame rate of plain software
 * drawing.
 */
const GRAPHICS_CARD_SWITCHES = ["--ignore-gpu-blocklist", "--enable-gpu-rasterization", "--enable-zero-copy"];

/** Milliseconds to wait for the browser's graphics information. The browser answers once it has begun to draw. */
const GPU_INFO_TIMEOUT_MS = 5000;

/** The browser reports this word in place of the graphics card's name if it draws without a graphics process. */
const NO_GRAPHICS_PROCESS = "Disabled";

interface Device {
  vendorId: number;
  deviceId: number;
  driverVersion: string;
  deviceString: string;
}

interface GpuInfo {
  devices: Device[];
  auxAttributes?: { glRenderer?: string };
}

/** What earlier starts of the program found out about the machine's graphics card. Stored in a file. */
interface Findings {
  /**
   * Set if the browser only emulated a graphics card, which is slow. The browser is then started without the switches
   * for drawing on the card.
   */
  imitated?: boolean;
  /**
   * Models and driver versions of the machine's graphics hardware. Only stored if `imitated` is set: when the
   * hardware changes, the next start tries to draw on the graphics card again.
   */
  machine?: string;
}

const machineOf = ({ devices }: GpuInfo): string =>
  devices
    .map(({ vendorId, deviceId, driverVersion }) => `${vendorId}:${deviceId} ${driverVersion}`)
    .sort()
    .join();

/**
 * Decides whether the browser gets the switches for drawing on the graphics card. The decision is stored and made
 * again when the machine's graphics hardware changes.
 */
export class Graphics {
  readonly #file: string;
  #found: Findings;

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, "graphics.json");
    this.#found = readRecord(this.#file);
  }

  get switches(): readonly string[] {
    return this.#found.imitated ? [] : GRAPHICS_CARD_SWITCHES;
  }

  /**
   * Checks after the start of the browser whether `switches` were right for the machine's graphics card. Returns false
   * if they were wrong. The browser must then be started again with the corrected `switches`.
   */
  async checkSwitches(pipe: Pipe): Promise<boolean> {
    const timeout = pause(GPU_INFO_TIMEOUT_MS, undefined, { ref: false });
    const answer = pipe.send<{ gpu: GpuInfo }>("SystemInfo.getInfo").catch(() => undefined);
    const { gpu } = (await Promise.race([answer, timeout])) ?? {};
    if (!gpu) return true;
    const drawsWith = gpu.auxAttributes?.glRenderer || gpu.devices[0]?.deviceString || NO_GRAPHICS_PROCESS;
    const imitated = IMITATED_CARD.test(drawsWith);
    if (!this.#found.imitated) {
      if (imitated) this.#note({ imitated });
      return !imitated;
    }
    const machine = machineOf(gpu);
    const { machine: before = machine } = this.#found;
    // The next start tries the graphics card again if the machine has a new card, a new driver, or a local screen
    // instead of a remote desktop.
    const card = !imitated && drawsWith !== NO_GRAPHICS_PROCESS;
    if (card || machine !== before) this.#note({});
    else if (!this.#found.machine) this.#note({ imitated: true, machine });
    return true;
  }

  #note(found: Findings): void {
    this.#found = found;
    writeRecord(this.#file, found);
  }
}
