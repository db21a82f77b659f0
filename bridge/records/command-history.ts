import { z } from "zod";
import { text } from "./rules.ts";

export const MAX_HISTORY_COMMAND_LENGTH = 4096;

export const commandHistorySchema = z.object({
  cmd: text(MAX_HISTORY_COMMAND_LENGTH),
  sessionId: text(256),
  sessionName: text(256),
  time: z.number(),
});

export type CommandHistoryEntry = z.infer<typeof commandHistorySchema>;
