import type { useConfirm } from "./use-confirm.tsx";

/** The workbench's own way to ask; its dialog is drawn by `App`. */
export type Confirm = ReturnType<typeof useConfirm>["confirm"];
