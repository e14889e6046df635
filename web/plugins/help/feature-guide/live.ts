import { App } from "../../../core/app";
import { LAYER_MENU } from "../../../core/defs";
import { commands, menus } from "../../../core/registry";

/** A heading with its instructions. */
export type Section = readonly [title: string, ...instructions: string[]];

/** What the texts take from the running program, as it is when the guide opens. */
export interface Live {
  /** The first key of a command. */
  key(id: string): string;
  /** Where a command stands in the menus, and what it is called there. */
  menu(id: string): string;
  /** Seconds that a new freeze frame lasts. */
  freeze: number;
}

export type Chapter = (live: Live) => Section[];

function menu(id: string): string {
  const command = commands.get(id);
  if (!command?.menu) return id;
  const { menu: places, layerMenu, label } = command;
  const [place] = typeof places[0] === "string" ? [places[0]] : places[0]!;
  const part = place === "layer" && layerMenu ? LAYER_MENU[layerMenu[0]] : "";
  // What stands behind the name in brackets explains it in the menu.
  const name = label.replace(/\.\.\.$/, "").replace(/ \([^()]*\)$/, "");
  return [menus.get(place)?.label, part, name].filter(Boolean).join(" → ");
}

export const live = (): Live => ({
  key: (id) => App.Keyboard?.label(id) || "(chưa gán)",
  menu,
  freeze: (App.FreezeFrame as typeof App.FreezeFrame | undefined)?.getDuration() ?? 5,
});
