import { errorOfKind } from "../../../../bridge/error-kinds.ts";

/** Whoever reads the source's size anew can try again. */
export const sourceChanged = (text: string): Error => errorOfKind("changed", text);
