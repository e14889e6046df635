import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import type { LibraryItem } from "../../library-api";
import type { CharMotion } from "../../own-motions-api";

/**
 * Settings with which the motions of a library item are applied: number of repetitions, speed factor and strength in
 * percent.
 */
export interface UseChoice {
  loops: number;
  speed: number;
  amp: number;
}

const choices = new Map<string, UseChoice>();
/** Ids of the items whose list of motions is expanded. */
export const unfolded = new Set<string>();

let chosen: { item: string; motion: string } | null = null;

export function choiceOf({ id }: LibraryItem): UseChoice {
  const choice = choices.get(id) ?? { loops: 1, speed: 1, amp: 100 };
  choices.set(id, choice);
  return choice;
}

export const motionsOf = ({ motions }: LibraryItem): CharMotion[] => (Array.isArray(motions) ? motions : []);

export const isChosen = (item: string, motion: string): boolean =>
  chosen?.item === item && chosen.motion === motion;

/** Moves the keyboard focus to the row of the selected motion, so that Enter applies the motion again. */
export function focusChosen(): void {
  if (!document.querySelector(".dlg-overlay")) document.querySelector<HTMLElement>(".cm-row.on")?.focus();
}

export const selecting = {
  selectMotion(item: string, motion: string | null): void {
    chosen = motion ? { item, motion } : null;
    App.CharLib?.repaint();
    focusChosen();
  },

  selMotion(): { item: LibraryItem; motion: CharMotion } | null {
    const item = App.CharLib?.get(chosen?.item);
    const motion = item && motionsOf(item).find(({ id }) => id === chosen?.motion);
    return item && motion ? { item, motion } : null;
  },

  libOfSkel(skeleton: Layer): LibraryItem | null {
    const { CharLib } = App;
    const item = CharLib?.get(skeleton.libId) ?? CharLib?.get(App.project.comp.libId);
    return item && !CharLib!.isMedia(item) ? item : null;
  },
};

export const isSkeleton = (layer: Layer): boolean => Boolean(App.Skeleton?.isSkeleton(layer));

/** Returns the selected skeleton, or else the one that the skeleton tools work on. */
export function currentSkeleton(): Layer | null {
  const selected = App.getSelectedLayer();
  return selected && isSkeleton(selected) ? selected : (App.Skeleton?.activeSkel() ?? null);
}
