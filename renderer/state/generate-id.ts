/** A new id for a record or request made in this page. */
export const generateId = (): string => crypto.randomUUID();
