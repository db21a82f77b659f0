/** The id under which pages name a window, from the query of its address. Only the main window has none there. */
export const windowIdOf = (query: string): string => new URLSearchParams(query).get("wid") || "main";
