export const mediaKey = (projectId: string, mediaId: string): string => `${projectId}|${mediaId}`;

/** Returns the second part of a media key: the medium's id, or the file name of a drawing's picture. */
export const mediaIdOf = (key: string): string => key.slice(key.indexOf("|") + 1);

const random = () => Math.random().toString(36).slice(2, 6);

export const newProjectId = (): string => `p${Date.now().toString(36)}${random()}`;

export const newStamp = (): string => random() + random() + Date.now().toString(36);
