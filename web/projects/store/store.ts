export const mediaKey = (projectId: string, mediaId: string): string => `${projectId}|${mediaId}`;

const random = () => Math.random().toString(36).slice(2, 6);

export const newProjectId = (): string => `p${Date.now().toString(36)}${random()}`;

export const newStamp = (): string => random() + random() + Date.now().toString(36);
