import { App } from "../../../core/app";

/** A heading with its instructions. */
export type Section = readonly [title: string, ...instructions: string[]];

/** What the texts take from the running program, as it is when the guide opens. */
export interface Live {
  /** The first key of a command. */
  key(id: string): string;
  /** Seconds that a new freeze frame lasts. */
  freeze: number;
}

export type Chapter = (live: Live) => Section[];

export const live = (): Live => ({
  key: (id) => App.Keyboard?.label(id) || "(chưa gán)",
  freeze: (App.FreezeFrame as typeof App.FreezeFrame | undefined)?.getDuration() ?? 5,
});
