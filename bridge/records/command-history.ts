import { z } from "zod";
import { MAX_HISTORY_COMMAND_LENGTH } from "../limits.ts";
import { text } from "./rules.ts";

export const commandHistorySchema = z.object({
  cmd: text(MAX_HISTORY_COMMAND_LENGTH),
  sessionId: text(256),
  sessionName: text(256),
  time: z.number(),
});

export type CommandHistoryEntry = z.infer<typeof commandHistorySchema>;
