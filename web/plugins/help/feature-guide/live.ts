import { App } from "../../../core/app";
import { LAYER_MENU } from "../../../core/defs";
import { commands, menus } from "../../../core/registry";

/** A section of the guide: its title, followed by paragraphs. */
export type Section = readonly [title: string, ...instructions: string[]];

/**
 * Values that the texts of the feature guide take from the running program, such as the present keyboard shortcuts.
 */
export interface GuideValues {
  /** Returns the first shortcut of a command. */
  key(id: string): string;
  /** Returns the place of a command in the menus, with its label. */
  menu(id: string): string;
  /** Duration of new freeze frames in seconds. */
  freeze: number;
}

export type Chapter = (live: GuideValues) => Section[];

function menu(id: string): string {
  const command = commands.get(id);
  if (!command?.menu) return id;
  const { menu: places, layerMenu, label } = command;
  const [place] = typeof places[0] === "string" ? [places[0]] : places[0]!;
  const part = place === "layer" && layerMenu ? LAYER_MENU[layerMenu[0]] : "";
  // A command's name may end with an explanation in brackets, which the guide leaves out.
  const name = label.replace(/\.\.\.$/, "").replace(/ \([^()]*\)$/, "");
  return [menus.get(place)?.label, part, name].filter(Boolean).join(" → ");
}

/** Returns the values in the guide's texts that depend on the user's settings, such as keyboard shortcuts. */
export const live = (): GuideValues => ({
  key: (id) => App.Keyboard?.label(id) || "(chưa gán)",
  menu,
  freeze: (App.FreezeFrame as typeof App.FreezeFrame | undefined)?.getDuration() ?? 5,
});
