import type { ItemKind, LibraryItem } from "../../library-api";
import { itemKind, kindOfCategory, kinds } from "../kinds";

/** What the panel shows of the library, for as long as the page is open. */
export const filter: { tab: ItemKind | ""; category: string; query: string } = {
  tab: "",
  category: "",
  query: "",
};

/** A category brings its tab along. */
export function chooseCategory(category: string): void {
  filter.category = category;
  if (category) filter.tab = kindOfCategory(category);
}

export const passes = (item: LibraryItem): boolean =>
  (!filter.tab || itemKind(item) === filter.tab) &&
  (!filter.category || item.category === filter.category) &&
  kinds.nameMatch(item.name, filter.query);
