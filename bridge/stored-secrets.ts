/** A secret at rest under the vault's key; it can be carried to another computer. */
export const PORTABLE_PREFIX = "portable:v1:";
/** A secret at rest under the secure storage of this computer's user. */
export const SAFE_PREFIX = "safe:";

/** The form that was written where neither vault nor secure storage could be used: three hexadecimal parts. */
export const isLegacyFormat = (text: string): boolean => /^[0-9a-f]+:[0-9a-f]+:[0-9a-f]+$/i.test(text);

/**
 * Whether a text is a stored secret and not what the user typed. A page gets secrets only in this form: it shows that
 * there is one, and gives it back unchanged unless the user types another.
 */
export const isStoredSecret = (text: string): boolean =>
  text.startsWith(PORTABLE_PREFIX) || text.startsWith(SAFE_PREFIX) || isLegacyFormat(text);
