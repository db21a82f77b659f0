/** Limits that the core enforces and a page has to know beforehand. */

/** In UTF-16 units. */
export const MIN_VAULT_PASSWORD_LENGTH = 8;
export const MAX_TRUSTED_DEVICES = 20;
/** Of a text file that a page has the core read from this computer. */
export const MAX_TEXT_FILE_BYTES = 16 * 1024 * 1024;
/** Entries of the stored command history. */
export const MAX_STORED_COMMANDS = 1000;
/** For one connection. */
export const MAX_BOOKMARKS = 200;

/** The highest speed limit of transfers, in bytes per second. */
export const MAX_TRANSFER_RATE_LIMIT = 100 * 1024 ** 3;

/** In UTF-16 units. No system takes longer paths; a server that names one wants to keep its reader busy. */
export const MAX_REMOTE_PATH_LENGTH = 8192;
