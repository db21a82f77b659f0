/** A file of a folder has the folder's transfer id with ":" and a number. */
export const rootTransferId = (id: string): string => id.replace(/:\d+$/, "");
