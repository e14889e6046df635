import type { ItemKind, LibraryItem } from "../../library-api";
import { itemKind, kindOfCategory, kinds } from "../kinds";

/** Tab, category and search text of the panel. They are kept until the page closes. */
export const filter: { tab: ItemKind | ""; category: string; query: string } = {
  tab: "",
  category: "",
  query: "",
};

/** Selects a category, and the tab to which it belongs. */
export function chooseCategory(category: string): void {
  filter.category = category;
  if (category) filter.tab = kindOfCategory(category);
}

export const passes = (item: LibraryItem): boolean =>
  (!filter.tab || itemKind(item) === filter.tab) &&
  (!filter.category || item.category === filter.category) &&
  kinds.nameMatch(item.name, filter.query);
