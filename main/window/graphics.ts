import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { IMITATED_CARD } from "../../web/core/imitated-card";
import { readRecord, writeRecord } from "../settings";
import type { Pipe } from "./pipe";

/**
 * The browser draws on the graphics card, also where it doubts that card. Without any, it would imitate one: films
 * would play at a tenth of the pictures that plain drawing gives.
 */
const ON_CARD = ["--ignore-gpu-blocklist", "--enable-gpu-rasterization", "--enable-zero-copy"];

/** A browser tells about the machine as soon as it has begun to draw. */
const PATIENCE = 5000;

/** What the browser says when it has no graphics process to draw with. */
const NOTHING = "Disabled";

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

/** What an earlier start has found. */
interface Findings {
  imitated?: boolean;
  /** The machine as a browser sees it that doesn't draw on cards. */
  machine?: string;
}

const machineOf = ({ devices }: GpuInfo): string =>
  devices
    .map(({ vendorId, deviceId, driverVersion }) => `${vendorId}:${deviceId} ${driverVersion}`)
    .sort()
    .join();

/** Remembers whether this machine has a graphics card to draw on, until the machine changes. */
export class Graphics {
  readonly #file: string;
  #found: Findings;

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, "graphics.json");
    this.#found = readRecord(this.#file);
  }

  get switches(): readonly string[] {
    return this.#found.imitated ? [] : ON_CARD;
  }

  /** False when the browser, just started with these switches, runs better with others. */
  async suit(pipe: Pipe): Promise<boolean> {
    const late = pause(PATIENCE, undefined, { ref: false });
    const answer = pipe.send<{ gpu: GpuInfo }>("SystemInfo.getInfo").catch(() => undefined);
    const { gpu } = (await Promise.race([answer, late])) ?? {};
    if (!gpu) return true;
    const drawsWith = gpu.auxAttributes?.glRenderer || gpu.devices[0]?.deviceString || NOTHING;
    const imitated = IMITATED_CARD.test(drawsWith);
    if (!this.#found.imitated) {
      if (imitated) this.#note({ imitated });
      return !imitated;
    }
    const machine = machineOf(gpu);
    const { machine: before = machine } = this.#found;
    // A new card, a new driver, or a screen at the machine instead of a distant one: the next start tries the card.
    const card = !imitated && drawsWith !== NOTHING;
    if (card || machine !== before) this.#note({});
    else if (!this.#found.machine) this.#note({ imitated: true, machine });
    return true;
  }

  #note(found: Findings): void {
    this.#found = found;
    writeRecord(this.#file, found);
  }
}
