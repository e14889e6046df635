import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { Amplitude, type AmplitudeApi } from "../amplitude-api";
import { LINK_PROPS } from "./targets";

export type Choice = [id: string, label: string];

/** Returns the properties of a layer that can follow a sound, including the positions of its puppet pins. */
export function targetChoices({ puppet }: Layer): Choice[] {
  const own = Object.entries(LINK_PROPS).map(([id, { label }]): Choice => [id, label]);
  const pins = (puppet?.pins ?? []).flatMap(({ id, n }): Choice[] => [
    [`pinX:${id}`, `Ghim ${n} - X (px)`],
    [`pinY:${id}`, `Ghim ${n} - Y (px, âm = lên)`],
  ]);
  return [...own, ...pins];
}

export const choosing = {
  choicesFor(layer, chosen) {
    const ownCompId = Project.compIdOf(layer);
    const all = Amplitude.list(true).map(({ id, name, compId, compName }): Choice => {
      return [id, compId === ownCompId ? name : `${name}  [${compName}]`];
    });
    const gone: Choice[] =
      chosen && !all.some(([id]) => id === chosen) ? [[chosen, "(lớp biên độ đã bị xóa)"]] : [];
    return [["", "(chọn lớp biên độ)"], ...all, ...gone];
  },
} satisfies Partial<AmplitudeApi>;

/**
 * Returns which amplitude layer (a layer that stores a sound's loudness) is preselected when a property shall follow
 * a sound: the one that was chosen last, otherwise the first one.
 */
export function likelyAmplitude(): string {
  const all = Amplitude.list(true);
  const { lastAmp } = Amplitude.linkPrefs.load();
  return (all.find(({ id }) => id === lastAmp) ?? all[0])?.id ?? "";
}
