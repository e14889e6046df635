/**
 * Values that the project library keeps in `localStorage`, outside its database:
 *
 * - `off`: "1" if the library is switched off
 *
 * - `persist`: "1" once the browser has promised not to delete the library
 *
 * - `last`: id of the project that was open last
 *
 * - `migrated`: "1" once a project of an older version for tablets has been imported
 *
 * - `told`: time at which the user was advised to save projects to files too
 *
 * - `known`: names of the stored projects, in case the browser deletes the library
 */
type Name = "off" | "persist" | "last" | "migrated" | "told" | "known";

const PREFIX = "svl-pm-";
const RESUME = `${PREFIX}resume`;

function quietly<T>(work: () => T): T | null {
  try {
    return work();
  } catch {
    return null;
  }
}

export const keys = {
  get: (name: Name): string | null => quietly(() => localStorage.getItem(PREFIX + name)),
  set: (name: Name, value: string) => quietly(() => localStorage.setItem(PREFIX + name, value)),
  remove: (name: Name) => quietly(() => localStorage.removeItem(PREFIX + name)),
};

/** The project that this tab opens again after a reload. */
export const resume = {
  keep: (id: string | null) => quietly(() => sessionStorage.setItem(RESUME, id ?? "")),
  take: (): string | null =>
    quietly(() => {
      const id = sessionStorage.getItem(RESUME);
      sessionStorage.removeItem(RESUME);
      return id;
    }),
};
