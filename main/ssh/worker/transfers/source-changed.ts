import { errorOfKind } from "../../../../bridge/error-kinds.ts";

/** The caller can read the source's size again and retry. */
export const sourceChanged = (text: string): Error => errorOfKind("changed", text);
