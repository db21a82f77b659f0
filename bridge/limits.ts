/** Limits that the core enforces and a page has to know beforehand. */

/** In UTF-16 units. */
export const MIN_VAULT_PASSWORD_LENGTH = 8;
export const MAX_TRUSTED_DEVICES = 20;
/** The largest text file that a page can have the core read from this computer. */
export const MAX_TEXT_FILE_BYTES = 16 * 1024 * 1024;
/** Entries of the stored command history. */
export const MAX_STORED_COMMANDS = 1000;
/** In UTF-16 units. */
export const MAX_HISTORY_COMMAND_LENGTH = 4096;
/** In UTF-16 units. One longer name would keep the whole list of quick commands from being saved. */
export const MAX_QUICK_COMMAND_NAME_LENGTH = 256;
/** Connections that one request can save. */
export const MAX_SAVED_TOGETHER = 1000;
/** Remote paths that one request can name. */
export const MAX_REQUEST_PATHS = 1000;
/** The longest text that a page can keep in the core for its open dialogs, in UTF-16 units. */
export const MAX_KEPT_DIALOGS_LENGTH = 4 * 1024 * 1024;
/** For one connection. */
export const MAX_BOOKMARKS = 200;
/** For one connection. */
export const MAX_KNOWN_HOSTS = 64;

/** The highest speed limit of transfers, in bytes per second. */
export const MAX_TRANSFER_RATE_LIMIT = 100 * 1024 ** 3;

/** In UTF-16 units. No system takes longer paths; a server that names one wants to keep its reader busy. */
export const MAX_REMOTE_PATH_LENGTH = 8192;
/** How many prompts a server may show at once during the login. */
export const MAX_LOGIN_PROMPTS = 16;

/** A search goes so many levels down, and ends at so many results. */
export const MAX_SEARCH_DEPTH = 5;
export const MAX_SEARCH_RESULTS = 200;
