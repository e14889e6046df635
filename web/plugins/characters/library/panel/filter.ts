import type { ItemKind, LibraryItem } from "../../library-api";
import { itemKind, kindOfCategory, kinds } from "../kinds";

/**
 * Tells which items the library panel shows: those in the selected tab and category whose names contain the search
 * text. Kept until the page closes.
 */
export const libraryFilter: { tab: ItemKind | ""; category: string; query: string } = {
  tab: "",
  category: "",
  query: "",
};

/** Selects a category, and the tab to which it belongs. */
export function chooseCategory(category: string): void {
  libraryFilter.category = category;
  if (category) libraryFilter.tab = kindOfCategory(category);
}

export const passesFilter = (item: LibraryItem): boolean =>
  (!libraryFilter.tab || itemKind(item) === libraryFilter.tab) &&
  (!libraryFilter.category || item.category === libraryFilter.category) &&
  kinds.nameMatch(item.name, libraryFilter.query);
